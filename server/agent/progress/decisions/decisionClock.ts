/*
 * Moves the deadline of an open decision between a held and a running state and tells whoever
 * watches it. Both moves go through `change`, which finds the live session, asks a callback for
 * the move, dispatches it as `wait.deadline` and reads the decision again to see whether the state
 * took it. Watchers live in memory under the resolved conversation and the decision, and hear only
 * of moves that took effect. A failure comes back as a result and is not thrown.
 */
import { DECISION_TIMEOUT_MAX } from '../../../../contracts/decisions/decisionTimeouts.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ProgressReading } from '../sessions/progressReading.ts'
import { type Decision, entryOf } from '../state/progressState.ts'

/**
 * `ok` with `changed: false` means that the clock stayed as it was; `clock` is null as long as it
 * was never held.
 */
export type ClockResult =
  | { ok: true; changed: boolean; deadlineAt: number; clock: Decision['clock'] | null }
  | { ok: false; reason: 'not_running' | 'not_waiting' | 'failed' }

interface DecisionName {
  conversationId: string
  decisionId: string
}

/** A decision's time begins to run when the question has reached its user, who may be away from the screen. */
export interface DecisionClock {
  /** Stops the clock; with `revert` only one that was started and whose delivery then failed. */
  holdDecisionClock(decision: DecisionName & { revert?: boolean }): ClockResult
  startDecisionClock(decision: DecisionName & { reachedAt?: unknown }): ClockResult
  /** Tells every new deadline, until the function that it answers is called. */
  watchDecisionDeadline(
    conversationId: string,
    decisionId: string,
    onChange: (deadlineAt: number) => void,
  ): () => void
}

interface Move {
  deadlineAt: number
  clock: 'held' | 'running'
  reason: string
}

type Reading = Pick<ProgressReading, 'liveProgressSession' | 'resolveProgressId'>

export function createDecisionClock(reading: Reading, log: Log, now: () => number): DecisionClock {
  const watchers = new Map<string, Set<(deadlineAt: number) => void>>()

  // Resolving the id lets a watcher and a change meet even if they name the conversation
  // differently. If the lookup fails, the id counts as given.
  function keyOf(conversationId: string, decisionId: string): string {
    let id = conversationId
    try {
      id = reading.resolveProgressId(conversationId)
    } catch (error) {
      log.warn('[Decision] conversation could not be looked up:', messageOf(error))
    }
    return JSON.stringify([id, decisionId])
  }

  /** `moveOf` says where the clock goes from here, or null when it stays. */
  function change(name: DecisionName, moveOf: (decision: Decision) => Move | null): ClockResult {
    try {
      const session = reading.liveProgressSession(name.conversationId)
      if (!session || session.disposed) return { ok: false, reason: 'not_running' }
      // A function, because the decision must be looked up afresh after the dispatch.
      const find = () => entryOf(session.state.decisions, name.decisionId)
      const decision = find()
      if (!decision || decision.resolution) return { ok: false, reason: 'not_waiting' }
      const move = moveOf(decision)
      if (move) {
        const { runId } = decision.owner
        session.dispatch('wait.deadline', { id: decision.id, ...move }, { runId })
      }
      const { deadlineAt, clock = null } = find()!
      // The state may turn a move down, so the dispatch alone proves nothing; watchers are told
      // only if both values arrived.
      const changed = move !== null && deadlineAt === move.deadlineAt && clock === move.clock
      if (changed) tell(keyOf(name.conversationId, name.decisionId), deadlineAt)
      return { ok: true, changed, deadlineAt, clock }
    } catch (error) {
      log.warn('[Decision] deadline change failed:', messageOf(error))
      return { ok: false, reason: 'failed' }
    }
  }

  function tell(key: string, deadlineAt: number): void {
    for (const watcher of [...(watchers.get(key) ?? [])]) {
      try {
        watcher(deadlineAt)
      } catch (error) {
        log.warn('[Decision] deadline watcher failed:', messageOf(error))
      }
    }
  }

  return {
    holdDecisionClock: ({ revert = false, ...name }) =>
      change(name, ({ clock, since }) => {
        // Without `revert`, a clock that already runs is not held again.
        const applies = revert ? clock === 'running' : clock === undefined
        if (!applies) return null
        const reason = revert ? 'delivery_failed' : 'owner_away'
        // Counted from the start of the wait, so that holding repeatedly never adds time.
        return { deadlineAt: since + DECISION_TIMEOUT_MAX, clock: 'held', reason }
      }),

    startDecisionClock: ({ reachedAt, ...name }) =>
      change(name, ({ clock, since, timeoutPolicy }) => {
        if (clock !== 'held') return null
        const reached = typeof reachedAt === 'number' && Number.isFinite(reachedAt) ? reachedAt : now()
        // With a policy of 1 hour and a maximum of 24, a question that arrives after 3 hours runs
        // out at hour 4; one that arrives after 30 hours is cut from 31 to 24. An arrival before
        // `since` counts as `since`.
        const deadlineAt = Math.min(Math.max(reached, since) + timeoutPolicy.ms, since + DECISION_TIMEOUT_MAX)
        return { deadlineAt, clock: 'running', reason: 'reached_owner' }
      }),

    watchDecisionDeadline(conversationId, decisionId, onChange) {
      if (!conversationId || !decisionId || typeof onChange !== 'function') return () => {}
      const key = keyOf(conversationId, decisionId)
      const set = watchers.get(key) ?? new Set()
      watchers.set(key, set)
      set.add(onChange)
      return () => {
        set.delete(onChange)
        // The comparison keeps a stop function that is called twice from removing a newer set
        // under the same key.
        if (set.size === 0 && watchers.get(key) === set) watchers.delete(key)
      }
    },
  }
}
