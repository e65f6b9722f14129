import type { WorkStore } from '../store/index.ts'
import { WORKSPACE_AWAY, type Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import { buildAwayBlocker, isAway, waitExpiresAt } from './blockers.ts'
import type { NextAttempts } from './nextAttempts.ts'

/**
 * Works whose workspace is off the list: somebody has archived it, or its disk is away. Their user is told, and they go
 * on where they were as soon as it is back.
 */
export interface AwayWorkspaces {
  /** For a work of which nothing runs. Null when its user knows already. */
  hold(work: Work): Promise<'held' | 'skip' | null>
  /** Null for a work that waits for something else. */
  release(work: Work): Promise<'released' | 'queued' | 'skip' | null>
}

export function createAwayWorkspaces({
  store,
  ends,
  nextAttempts,
}: {
  store: WorkStore
  ends: AttemptEnds
  nextAttempts: NextAttempts
}): AwayWorkspaces {
  return {
    async hold(work) {
      const { workId } = work
      const open = store.getOpenBlocker(workId)
      if (open?.reason.code === WORKSPACE_AWAY) return null
      const previous = store.listBlockers(workId).at(-1) ?? null
      const blocker = buildAwayBlocker({ previous, instead: open })
      const wait = { blocker, expiresAt: waitExpiresAt() }
      const isWaiting = work.phase === 'waiting_input'
      const isHeld = await (isWaiting ? ends.waitInstead(work, wait) : ends.waitAgain(work, wait))
      return isHeld ? 'held' : 'skip'
    },

    async release(work) {
      const { workId } = work
      const open = store.getOpenBlocker(workId)
      if (!open || !isAway(open)) return null
      const { instead } = open.reason
      const before = store.listBlockers(workId).find(({ blockerId }) => blockerId === instead)
      if (!before) return nextAttempts.beginOwed(workId)
      const isBack = await ends.waitInstead(work, { blocker: before, expiresAt: waitExpiresAt() })
      return isBack ? 'released' : 'skip'
    },
  }
}
