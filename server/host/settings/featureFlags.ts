import { contentHash } from '../../base/data/canonicalJson.ts'

/** The configuration that a run ran under. Equal hashes mean the same flags and the same context. */
export interface RuntimeFlagSnapshot {
  readonly version: 1
  readonly runtimeMode: '3.0'
  readonly values: Readonly<Record<string, unknown>>
  /** Where each value came from. */
  readonly sources: Readonly<Record<string, string>>
  readonly context: Readonly<{ workspaceId: string | null; userId: string | null; channel: string }>
  readonly resolvedAt: string
  readonly snapshotId: string
  readonly hash: string
}

export interface FlagContext {
  workspaceId?: unknown
  /** Stands in for a missing workspace id. */
  projectName?: unknown
  userId?: unknown
  channel?: unknown
  /** Stands in for a missing channel. */
  triggerType?: unknown
}

/** Taken once for each run. */
export function getRuntime30FlagSnapshot(context: FlagContext = {}): RuntimeFlagSnapshot {
  const content = {
    version: 1,
    runtimeMode: '3.0',
    values: Object.freeze({}),
    sources: Object.freeze({}),
    context: Object.freeze({
      workspaceId: keyOf(context.workspaceId) || keyOf(context.projectName) || null,
      userId: keyOf(context.userId) || null,
      channel: keyOf(context.channel) || keyOf(context.triggerType) || 'interactive',
    }),
  } as const
  const hash = contentHash(content)
  return Object.freeze({
    ...content,
    resolvedAt: new Date().toISOString(),
    snapshotId: hash.slice(0, 16),
    hash,
  })
}

const keyOf = (value: unknown) => String(value ?? '').trim()
