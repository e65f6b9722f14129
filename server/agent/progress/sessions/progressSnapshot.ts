import type { ProgressState } from '../state/progressState.ts'
import { type ProgressProjection, projectProgress } from '../state/projectProgress.ts'

export interface ProgressSnapshot extends ProgressProjection {
  /** "degraded" while the file doesn't have all of it. */
  persistence: 'healthy' | 'degraded'
}

/** What the page gets of a conversation, whether or not it is held in memory. */
export type SnapshotOf = (conversation: {
  state: ProgressState
  unwritten?: { events: readonly unknown[] }
}) => ProgressSnapshot

export const createSnapshotOf =
  (executor: string): SnapshotOf =>
  ({ state, unwritten }) => ({
    ...projectProgress(state, { executor }),
    persistence: unwritten?.events.length ? 'degraded' : 'healthy',
  })
