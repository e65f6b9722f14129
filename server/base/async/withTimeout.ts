import { AppError } from '../errors.ts'

/** Settles like the given promise, or fails after the limit with a code that tells it was the time. */
export async function withTimeout<T>(
  promise: Promise<T>,
  milliseconds: number,
  { code = 'TIMEOUT', message = 'timeout' }: { code?: string; message?: string } = {},
): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new AppError(code, message, { statusCode: 504 })), milliseconds)
  })
  try {
    return await Promise.race([promise, limit])
  } finally {
    clearTimeout(timer)
  }
}
