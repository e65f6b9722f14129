import { AppError, codeOf } from '../../../base/errors.ts'

interface Facts {
  code?: string
  /** Of the answer; none where there was no answer. */
  status?: number | null
  details?: Record<string, unknown>
  retryable?: boolean
  cause?: unknown
}

/** The memory service has refused a request, or could not be reached. */
export class OpenVikingError extends AppError {
  readonly status: number | null
  /** Whether a second try may help. */
  readonly retryable: boolean

  constructor(message: string, facts: Facts = {}) {
    const { code = 'OPENVIKING_ERROR', status = null, details, retryable = false, cause } = facts
    // Pages hear what the service has answered, and that it was the service.
    super(code, message, {
      statusCode: status !== null && status >= 400 ? status : 502,
      ...(details && { details }),
      ...(cause !== undefined && { cause }),
    })
    this.status = status
    this.retryable = retryable
  }
}

export const NOT_CONFIGURED = 'OpenViking 未启用或缺少 baseUrl / apiKey 配置'

export const unavailable = (message: string, facts: Facts = {}) =>
  new OpenVikingError(message, { code: 'OPENVIKING_UNAVAILABLE', retryable: true, ...facts })

/** The key is good for nothing until somebody stores another one. */
export const isOpenVikingAuthError = (error: unknown) => codeOf(error) === 'OPENVIKING_AUTH_REJECTED'
export const isOpenVikingNotFoundError = (error: unknown) => codeOf(error) === 'OPENVIKING_NOT_FOUND'
export const isOpenVikingTimeout = (error: unknown) => codeOf(error) === 'OPENVIKING_TIMEOUT'
