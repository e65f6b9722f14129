import { createHash } from 'node:crypto'
import { isJsonObject, type JsonRecord } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import { ownEntry } from '../../assistant/organisation/registry.ts'

/** Something that becomes what the new release says. */
export interface PlaybookChange {
  /** Where it stands in the projection, as a JSON pointer. */
  path: string
  kind: 'add' | 'modify' | 'remove'
  before: unknown
  after: unknown
}

/** Changed by people and by the release: somebody has to choose. */
export interface PlaybookConflict {
  path: string
  base: unknown
  local: unknown
  target: unknown
}

/** Changed by people alone, and kept. */
export interface PlaybookOverride {
  path: string
  value: unknown
}

export interface MergedPlaybook {
  changes: PlaybookChange[]
  conflicts: PlaybookConflict[]
  overrides: PlaybookOverride[]
}

/** What somebody has chosen, by the place of what it is about. */
export type Resolutions = Readonly<Record<string, 'local' | 'target'>>

/** Stands for what isn't there, and is no JSON, so that nothing else equals it. */
const ABSENT = 'absent'

/** Two values are the same when this is; what is absent differs from null. */
export function stableJson(value: unknown): string {
  if (value === undefined) return ABSENT
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`
  if (!isJsonObject(value)) return JSON.stringify(value)
  const members = Object.keys(value)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${stableJson(value[name])}`)
  return `{${members.join(',')}}`
}

export const contentHashOf = (value: unknown): string =>
  createHash('sha256').update(stableJson(value)).digest('hex')

const isSame = (one: unknown, other: unknown) => stableJson(one) === stableJson(other)

/**
 * Brings together what a release was (`base`), what people have made of it (`local`) and what it is to become
 * (`target`). What only one side has changed counts; what both have changed is a conflict until somebody has chosen.
 */
export function mergePlaybook(
  base: unknown,
  local: unknown,
  target: unknown,
  resolutions: Resolutions = {},
  path = '',
): MergedPlaybook {
  const merged: MergedPlaybook = { changes: [], conflicts: [], overrides: [] }
  if (isSame(local, target)) return merged
  if (isJsonObject(base) && isJsonObject(local) && isJsonObject(target)) {
    for (const name of new Set(Object.keys({ ...base, ...local, ...target }).sort())) {
      const sides = [base, local, target].map((side) => ownEntry(side, name))
      const child = mergePlaybook(sides[0], sides[1], sides[2], resolutions, `${path}/${escapeKey(name)}`)
      merged.changes.push(...child.changes)
      merged.conflicts.push(...child.conflicts)
      merged.overrides.push(...child.overrides)
    }
    return merged
  }

  const choice = Object.hasOwn(resolutions, path) ? resolutions[path] : undefined
  if (choice === 'target' || isSame(base, local)) {
    const kind = target === undefined ? 'remove' : local === undefined ? 'add' : 'modify'
    merged.changes.push({ path, kind, before: local ?? null, after: target ?? null })
  } else if (choice === 'local' || isSame(base, target)) {
    merged.overrides.push({ path, value: local ?? null })
  } else {
    merged.conflicts.push({ path, base: base ?? null, local: local ?? null, target: target ?? null })
  }
  return merged
}

const escapeKey = (key: string) => key.replaceAll('~', '~0').replaceAll('/', '~1')

/** Of names, as the projection has them. */
export const pointerTo = (...keys: readonly string[]): string =>
  keys.map((key) => `/${escapeKey(key)}`).join('')

const UNSAFE_KEYS = new Set(['__proto__', 'prototype', 'constructor'])

/** The names of which a pointer consists. */
export function pathParts(pointer: string): string[] {
  if (!pointer.startsWith('/')) throw invalidPath('Invalid configuration path')
  const parts = pointer
    .slice(1)
    .split('/')
    .map((part) => part.replaceAll('~1', '/').replaceAll('~0', '~'))
  if (parts.some((part) => UNSAFE_KEYS.has(part))) throw invalidPath('Invalid configuration key')
  return parts
}

const invalidPath = (message: string) =>
  new AppError('INVALID_CONFIGURATION_PATH', message, { statusCode: 400 })

/** A copy of the tree in which the change has happened. */
export function applyProjectedChange<Tree extends object>(snapshot: Tree, change: PlaybookChange): Tree {
  const changed = structuredClone(snapshot)
  const parts = pathParts(change.path)
  const last = parts.pop()!
  let node = changed as JsonRecord
  for (const part of parts) {
    if (!isJsonObject(ownEntry(node, part))) node[part] = {}
    node = node[part] as JsonRecord
  }
  if (change.kind === 'remove') delete node[last]
  else node[last] = structuredClone(change.after)
  return changed
}
