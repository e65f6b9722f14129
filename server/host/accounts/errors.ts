/*
 * Makes the errors that accounts answer with, so that a code, its HTTP status and its text are
 * paired in one place.
 */
import { AppError } from '../../base/errors.ts'

/**
 * The const assertion keeps the keys and pairs literal, so a misspelt code passed to refusal
 * doesn't compile.
 */
const REFUSALS = {
  CREDENTIALS_REQUIRED: [400, 'Username and password are required'],
  CREDENTIALS_TOO_SHORT: [400, 'Username must be at least 3 characters, password at least 6 characters'],
  ACCOUNT_EXISTS: [403, 'User already exists. This is a single-user system.'],
  USERNAME_TAKEN: [409, 'Username already exists'],
  CREDENTIALS_WRONG: [401, 'Invalid username or password'],
  PASSWORDS_REQUIRED: [400, 'Current and new password are required'],
  PASSWORD_TOO_SHORT: [400, 'Password must be at least 6 characters'],
  ACCOUNT_GONE: [401, 'User not found'],
  PASSWORD_WRONG: [401, 'Current password is incorrect'],
  PASSWORD_UNCHANGED: [400, 'New password must be different'],
} as const

/**
 * Returns the error without throwing it; 'USERNAME_TAKEN', for instance, gives status 409.
 */
export function refusal(code: keyof typeof REFUSALS): AppError {
  const [statusCode, message] = REFUSALS[code]
  return new AppError(code, message, { statusCode })
}

/** A secret that must not sign sessions in production. */
export function tokenSecretRefused(reason: string): AppError {
  return new AppError('TOKEN_SECRET_REFUSED', `[FATAL] ${reason}`)
}
