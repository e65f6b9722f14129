import { AppError, messageOf } from '../../base/errors.ts'

const BAD_REQUEST = 'GIT_BAD_REQUEST'

/** The request itself can't be carried out: told with status 400, however the route tells other failures. */
export const badRequest = (message: string) => new AppError(BAD_REQUEST, message, { statusCode: 400 })

export const isBadRequest = (error: AppError) => error.code === BAD_REQUEST

/** A value that must not reach a command line or the disk. */
export const invalid = (label: string) => new AppError('GIT_INPUT_REFUSED', `Invalid ${label}`)

export const projectNotFound = () => new AppError('PROJECT_NOT_FOUND', 'Project not found')

export const folderNotFound = (path: string) =>
  new AppError('REPOSITORY_FOLDER_NOT_FOUND', `Project path not found: ${path}`)

export const notARepository = () =>
  new AppError(
    'NOT_A_REPOSITORY',
    'Not a git repository. This project directory does not contain a .git file or folder. Initialize a git repository with "git init" to use source control features.',
  )

export const notProtected = (path: string) =>
  new AppError('NOT_PROTECTED', `${path} could not be put into a protection point, and stays as it is`)

/** Git has said why; the page shows the words above its message. */
export const gitFailed = (message: string, details: string, cause?: unknown) =>
  new AppError('GIT_OPERATION_FAILED', message, { details: { details }, cause })

export const entriesInTheWay = (names: string[]) =>
  new AppError('ENTRIES_IN_THE_WAY', `The workspace already has ${names.join(', ')}`)

/** Which words of git's own message tell what the user can do about it. */
export type KnownFailure = readonly [phrase: RegExp, message: string, details: string]

export function describeFailure(error: unknown, known: readonly KnownFailure[], otherwise: string): AppError {
  const said = messageOf(error)
  const [, message, details] = known.find(([phrase]) => phrase.test(said)) ?? [null, otherwise, said]
  return gitFailed(message, details, error)
}
