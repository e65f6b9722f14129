import { AppError } from '../errors.ts'

const commitId = /^[0-9a-f]{7,64}$/i
/** No option, and none of the characters that git allows in no name or that would reach into a tree. */
const safeRef = /^(?!-)[^\0- \x7f:?*[\\]{1,1024}$/

/** True for a whole or shortened commit id, which no request can turn into an option or an expression. */
export function isCommitId(value: unknown): value is string {
  return typeof value === 'string' && commitId.test(value)
}

/** The branch, remote, commit or revision as it may become an argument of its own. */
export function assertSafeRef(value: unknown, label = 'ref'): string {
  if (typeof value === 'string' && safeRef.test(value)) return value
  throw new AppError('INVALID_REF', `Invalid ${label}`, { statusCode: 400 })
}
