import { AppError } from '../errors.ts'

type ZipErrorCode = 'BAD_BUNDLE' | 'BUNDLE_TOO_LARGE' | 'UNSUPPORTED_ARCHIVE' | 'ZIP_SLIP_DETECTED'

/** Why an archive was refused; the message names the entry. */
export class ZipError extends AppError {
  constructor(message: string, code: ZipErrorCode = 'BAD_BUNDLE', cause?: unknown) {
    super(code, message, { statusCode: 400, cause })
    this.name = 'ZipError'
  }
}
