import { AppError } from '../../base/errors.ts'

/** The cloud says no: to this person, this installation or this code. */
const REFUSALS = [401, 403, 404, 409]

/**
 * A request that the cloud didn't answer as it should. The message never quotes the answer, since gateways
 * echo credentials in it.
 */
export class CloudRequestError extends AppError {
  /** Null when no answer came. */
  readonly status: number | null
  /** For callers that act on a code in it; not to be logged. */
  readonly responseText: string

  constructor(
    message: string,
    {
      status = null,
      responseText = '',
      cause,
    }: { status?: number | null; responseText?: string; cause?: unknown } = {},
  ) {
    const isRefusal = status !== null && REFUSALS.includes(status)
    const code = isRefusal ? 'KAVRO_CLOUD_REFUSED' : 'KAVRO_CLOUD_UNAVAILABLE'
    super(code, message, { statusCode: isRefusal ? 401 : 503, cause })
    this.status = status
    this.responseText = responseText
  }
}

/** Whether the cloud doesn't take the credentials any more, which only somebody who signs in can mend. */
export const wantsSignIn = (error: unknown): boolean =>
  error instanceof CloudRequestError && [401, 403, 409].includes(error.status ?? 0)

export const identityMismatch = () =>
  new AppError('KAVRO_IDENTITY_MISMATCH', 'Kavro Cloud answered for somebody else', { statusCode: 401 })

/** Somebody else was bound while the cloud was being asked: its answer must not replace theirs. */
export const bindingChanged = () =>
  new AppError('KAVRO_BINDING_CHANGED', 'This installation has been bound anew meanwhile', {
    statusCode: 409,
  })

/** Another member has this installation; they may be asked to leave it. */
export const belongsToAnother = () =>
  new AppError('KAVRO_INSTANCE_TAKEN', 'This installation belongs to another member', { statusCode: 409 })

/** The cloud has renewed this installation's credentials since: an older backup was restored, for instance. */
export const instanceOutdated = () =>
  new AppError('KAVRO_INSTANCE_OUTDATED', "The cloud takes this installation's credentials no more", {
    statusCode: 409,
  })

/** People have worked here, and nobody has it now. */
export const leftBehind = () =>
  new AppError('KAVRO_INSTANCE_LEFT', 'This installation can be taken over only at its own computer', {
    statusCode: 403,
  })

export const bindingNotStored = (cause: unknown) =>
  new AppError('BINDING_PERSIST_FAILED', 'BINDING_PERSIST_FAILED', { statusCode: 503, cause })

export const secretUnreadable = (cause?: unknown) =>
  new AppError('KAVRO_SECRET_UNREADABLE', 'The secret was sealed with another key or for another use', {
    cause,
  })

export const secretStoreDamaged = () =>
  new AppError('STATE_FILE_DAMAGED', 'The file of the stored secrets is damaged and was left untouched')

export const keyMissing = () =>
  new AppError('KAVRO_ENC_KEY_MISSING', 'KAVRO_ENC_KEY is required when Kavro Cloud OAuth is configured')

export const keyInvalid = () =>
  new AppError('KAVRO_ENC_KEY_INVALID', 'KAVRO_ENC_KEY must be 32 bytes or 64 hex characters')
