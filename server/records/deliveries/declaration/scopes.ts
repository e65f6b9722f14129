import { isBelow, isSameOrBelow } from '../paths.ts'
import { type DeliveryDeclaration, scopePathOf } from './declaration.ts'
import { DELIVERY_MANIFEST_NAME } from './manifest.ts'

/** What identifies an output for as long as the workspace lives: one file, or one folder. */
export interface Scope {
  kind: 'file' | 'directory'
  path: string
  key: string
}

/** The scope of a delivery that is to be had. */
export interface ActiveScope extends Scope {
  deliveryId: string
  entry: string | null
  declaration: DeliveryDeclaration | null
}

export interface ScopeConflict {
  key: string
  /** Null for an output that is only prepared. */
  deliveryId: string | null
  source: 'active'
}

export type ScopeResolution =
  | { kind: 'declaration'; declaration: DeliveryDeclaration }
  | { kind: 'member_ref'; deliveryId: string; memberPath: string }

export const scopeOf = (kind: Scope['kind'], path: string): Scope => ({ kind, path, key: `${kind}:${path}` })

export const scopeOfDeclaration = ({ source }: Pick<DeliveryDeclaration, 'source'>): Scope =>
  scopeOf(source.kind, scopePathOf(source))

/** A file of a folder that is delivered as a whole starts no delivery of its own; its entry stands for the folder. */
export function resolveDeclarationScope(
  declaration: DeliveryDeclaration,
  activeScopes: readonly ActiveScope[],
): ScopeResolution {
  const { source } = declaration
  if (source.kind === 'directory') return { kind: 'declaration', declaration }
  const scope = activeScopes.find((each) => each.kind === 'directory' && isBelow(source.path, each.path))
  if (!scope) return { kind: 'declaration', declaration }
  const memberPath = source.path.slice(scope.path.length + 1)
  if (memberPath === scope.entry && scope.declaration) {
    return { kind: 'declaration', declaration: scope.declaration }
  }
  return { kind: 'member_ref', deliveryId: scope.deliveryId, memberPath }
}

function overlap(a: Scope, b: Scope): boolean {
  if (a.kind === 'file' && b.kind === 'file') return a.path === b.path
  return (
    (a.kind === 'directory' && isSameOrBelow(b.path, a.path)) ||
    (b.kind === 'directory' && isSameOrBelow(a.path, b.path))
  )
}

/** What stands in the way of a scope; delivering the same one again is no conflict. */
export function findScopeConflicts(
  scope: Scope,
  others: readonly (Scope & { deliveryId?: string })[],
): ScopeConflict[] {
  return others
    .filter((other) => other.key !== scope.key && overlap(scope, other))
    .map(({ key, deliveryId = null }) => ({ key, deliveryId, source: 'active' as const }))
    .sort(byKey)
}

/** The folders that a run may have delivered, by what it has changed. Files alone never make a folder a delivery. */
export function discoverDeclarationCandidates({
  changedPaths,
  preparedScopes,
  activeScopes,
}: {
  changedPaths: readonly string[]
  preparedScopes: readonly Scope[]
  activeScopes: readonly Scope[]
}): Scope[] {
  const declared = changedPaths
    .filter((path) => path.endsWith(`/${DELIVERY_MANIFEST_NAME}`))
    .map((path) => scopeOf('directory', path.slice(0, -DELIVERY_MANIFEST_NAME.length - 1)))
  const changed = activeScopes.filter((scope) => changedPaths.some((path) => isBelow(path, scope.path)))
  const folders = [...declared, ...preparedScopes, ...changed].filter(({ kind }) => kind === 'directory')
  return [...new Map(folders.map((scope) => [scope.key, scope])).values()].sort(byKey)
}

/** By code units, the same in every locale. */
function byKey(a: { key: string }, b: { key: string }): number {
  return a.key < b.key ? -1 : a.key > b.key ? 1 : 0
}
