/**
 * An error that a person or a caller can act on: a stable code, the HTTP status that fits it and a
 * message in the words of whoever reads it. Only the HTTP and socket edge turns it into an answer.
 */
export class AppError extends Error {
  readonly code: string
  readonly statusCode: number
  readonly details: Record<string, unknown> | undefined

  constructor(
    code: string,
    message: string,
    options: { statusCode?: number; details?: Record<string, unknown>; cause?: unknown } = {},
  ) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.name = 'AppError'
    this.code = code
    this.statusCode = options.statusCode ?? 500
    this.details = options.details
  }
}
