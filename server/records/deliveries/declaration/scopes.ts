import { isBelow, isSameOrBelow } from '../paths.ts'
import { type DeliveryDeclaration, lastSegment } from './declaration.ts'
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
  stateSeq: number
  declaration: DeliveryDeclaration | null
}

export interface ScopeConflict {
  key: string
  deliveryId?: string | null
  source: 'active' | 'candidate'
}

export type ScopeResolution =
  | { kind: 'declaration'; declaration: DeliveryDeclaration; normalizedFrom?: string }
  | { kind: 'member_ref'; deliveryId: string; memberPath: string; scope: ActiveScope }

export interface DiscoveryCandidate extends Scope {
  reasons: string[]
}

export const scopeOf = (kind: Scope['kind'], path: string): Scope => ({ kind, path, key: `${kind}:${path}` })

export const scopeOfDeclaration = ({ source }: Pick<DeliveryDeclaration, 'source'>): Scope =>
  scopeOf(source.kind, source.kind === 'file' ? source.path : source.root)

/** A file of a folder that is delivered as a whole starts no delivery of its own; its entry stands for the folder. */
export function resolveDeclarationScope(
  declaration: DeliveryDeclaration,
  activeScopes: readonly ActiveScope[] = [],
): ScopeResolution {
  const { source } = declaration
  if (source.kind === 'directory') return { kind: 'declaration', declaration }
  const scope = activeScopes.find((each) => each.kind === 'directory' && isBelow(source.path, each.path))
  if (!scope) return { kind: 'declaration', declaration }
  const memberPath = source.path.slice(scope.path.length + 1)
  if (memberPath === scope.entry && scope.declaration) {
    return { kind: 'declaration', declaration: scope.declaration, normalizedFrom: source.path }
  }
  return { kind: 'member_ref', deliveryId: scope.deliveryId, memberPath, scope }
}

export function scopesOverlap(a: Scope, b: Scope): boolean {
  if (a.kind === 'file' && b.kind === 'file') return a.path === b.path
  return (
    (a.kind === 'directory' && isSameOrBelow(b.path, a.path)) ||
    (b.kind === 'directory' && isSameOrBelow(a.path, b.path))
  )
}

/** What stands in the way of each candidate; delivering the same scope again is no conflict. */
export function validateScopes(
  candidates: readonly Scope[] = [],
  activeScopes: readonly (Scope & { deliveryId?: string | null })[] = [],
): Map<string, { ok: boolean; conflicts: ScopeConflict[] }> {
  const unique = [...new Map(candidates.map((candidate) => [candidate.key, candidate])).values()]
  const collidesWith = (candidate: Scope) => (other: Scope) =>
    other.key !== candidate.key && scopesOverlap(candidate, other)
  return new Map(
    unique.map((candidate) => {
      const conflicts: ScopeConflict[] = [
        ...activeScopes
          .filter(collidesWith(candidate))
          .map(({ key, deliveryId = null }) => ({ key, deliveryId, source: 'active' as const })),
        ...unique.filter(collidesWith(candidate)).map(({ key }) => ({ key, source: 'candidate' as const })),
      ]
      conflicts.sort(byKey)
      return [candidate.key, { ok: conflicts.length === 0, conflicts }]
    }),
  )
}

/** What a run may have delivered, by what it has changed. Files alone never make a folder a delivery. */
export function discoverDeclarationCandidates({
  changedPaths = [],
  preparedScopes = [],
  activeScopes = [],
}: {
  changedPaths?: readonly string[]
  preparedScopes?: readonly Scope[]
  activeScopes?: readonly Scope[]
}): DiscoveryCandidate[] {
  const found = new Map<string, { scope: Scope; reasons: Set<string> }>()
  const add = ({ kind, path }: Scope, reason: string) => {
    const scope = scopeOf(kind, path)
    const known = found.get(scope.key) ?? { scope, reasons: new Set() }
    known.reasons.add(reason)
    found.set(scope.key, known)
  }
  for (const path of changedPaths) {
    const folder = path.slice(0, -DELIVERY_MANIFEST_NAME.length - 1)
    if (lastSegment(path) === DELIVERY_MANIFEST_NAME && folder !== '') {
      add(scopeOf('directory', folder), 'manifest_changed')
    }
  }
  for (const scope of preparedScopes) add(scope, 'prepared')
  for (const scope of activeScopes) {
    if (scope.kind === 'directory' && changedPaths.some((path) => isBelow(path, scope.path))) {
      add(scope, 'member_changed')
    }
  }
  return [...found.values()]
    .map(({ scope, reasons }) => ({ ...scope, reasons: [...reasons].sort() }))
    .sort(byKey)
}

/** By code units, the same in every locale. */
function byKey(a: { key: string }, b: { key: string }): number {
  return a.key < b.key ? -1 : a.key > b.key ? 1 : 0
}
