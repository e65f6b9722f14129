import type { DeliveryContract } from './deliveryShape.ts'
import { ANY_DEPTH, matchesSegment } from './pathPattern.ts'

/** A file that a run changed, by its path in the workspace. */
export interface Change {
  /** "D" for a deletion. */
  status: string
  path: string
}

/** What was published: a folder or a file. */
export interface PublishedScope {
  kind?: string | null
  path?: string | null
}

/** The folders or files of the declared shape that a run has left behind, in a fixed order. */
export function matchDeliveryScopes(contract: DeliveryContract, changes: readonly Change[]): string[] {
  const scopes = changes.flatMap(({ status, path }) =>
    status === 'D' ? [] : (scopeOf(contract, path) ?? []),
  )
  return [...new Set(scopes)].sort()
}

/** Whether something published fulfils the contract. */
export function scopeMatchesContract(contract: DeliveryContract, { kind, path }: PublishedScope): boolean {
  if (!contract.path || !path || (kind && kind !== contract.kind)) return false
  return scopeOf(contract, contract.kind === 'directory' ? `${path}/member` : path) === path
}

function scopeOf(contract: DeliveryContract, path: string): string | null {
  const [first, ...rest] = contract.path.split('/')
  const atAnyDepth = first === ANY_DEPTH
  const patterns = atAnyDepth ? rest : [first!, ...rest]
  const segments = path.split('/')
  const matches = (part: readonly string[]) =>
    part.length === patterns.length &&
    patterns.every((pattern, index) => matchesSegment(pattern, part[index]!))

  if (atAnyDepth) return matches(segments.slice(-patterns.length)) ? path : null
  if (contract.kind === 'file') return matches(segments) ? path : null
  const folder = segments.slice(0, patterns.length)
  return segments.length > patterns.length && matches(folder) ? folder.join('/') : null
}
