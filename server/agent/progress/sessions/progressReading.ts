/*
 * Answers what is known of a conversation's progress and lets its owner accept a completed step.
 * Ids are resolved before each lookup, so an alias reaches the same state as the conversation's
 * own id. Snapshots combine that state with what is held in memory, and accepting checks owner,
 * seq and step, in that order, before it records anything.
 */
import { foreignProgress, progressChanged, stepNotCompleted } from '../errors.ts'
import { activePlan } from '../state/plans.ts'
import { type Decision, entryOf, type ProgressState } from '../state/progressState.ts'
import { showCutOff } from '../state/projectProgress.ts'
import type { ProgressOwner, ProgressRecords } from '../store/progressRecords.ts'
import type { Conversations } from './conversations.ts'
import type { ProgressSession } from './progressSession.ts'
import type { ProgressSnapshot, SnapshotOf } from './progressSnapshot.ts'

/** Every id may be the conversation's own or one that leads to it. */
export interface ProgressReading {
  resolveProgressId(id: string): string
  /** Null for a conversation without progress. */
  readProgressOwner(id: string): ProgressOwner | null
  /** The turn that runs in this process. */
  liveProgressSession(id: string | null | undefined): ProgressSession | null
  /** Not to be altered: everybody gets the same one. */
  readProgressState(id: string): ProgressState
  readProgressSnapshot(id: string): ProgressSnapshot | null
  /** The newest first. */
  readProgressDecisions(
    id: string,
    page?: { cursor?: string | null; limit?: unknown },
  ): { items: Decision[]; cursor: string | null }
  /** Also by the id of a tool call that the decision is, or was, about. */
  readProgressDecisionRecord(id: string, decisionId: string): Decision | null
  /** The same with its whole request, however large. */
  readProgressDecision(id: string, decisionId: string): Decision | null
  /** The user vouches for a completed step of the progress that they see. */
  acceptProgressStep(
    id: string,
    stepId: string,
    userId: string | number,
    expectedSeq: number,
  ): ProgressSnapshot
}

interface Parts {
  conversations: Conversations
  records: ProgressRecords
  snapshotOf: SnapshotOf
}

const PAGE_LIMIT = 100

export function createProgressReading({ conversations, records, snapshotOf }: Parts): ProgressReading {
  const { resolve } = conversations
  const readProgressOwner = (id: string) => conversations.owner(resolve(id))
  const readProgressState = (id: string) => conversations.state(resolve(id))
  // Both sides are compared as strings, so the number 1 and the string '1' are the same user; a
  // conversation without an owner belongs to nobody.
  const isOwner = (id: string, userId: string | number) => readProgressOwner(id)?.user_id === String(userId)
  // Sessions are appended as they open, so the last one is the newest turn; an empty list or a
  // missing id ends in null.
  const liveProgressSession = (id: string | null | undefined) =>
    (id && conversations.held(resolve(id))?.sessions.at(-1)) || null

  function readProgressSnapshot(id: string): ProgressSnapshot | null {
    // The state can be read even for an unknown conversation, so the owner is what tells whether
    // there is progress.
    if (!readProgressOwner(id)) return null
    const state = readProgressState(id)
    const held = conversations.held(resolve(id))
    // A held conversation brings its unwritten events along, which is how the snapshot can become
    // "degraded"; a bare state counts as healthy.
    const snapshot = snapshotOf(held ?? { state })
    // Being held is not enough: with no session left, the snapshot goes through showCutOff just as
    // for a conversation that isn't in memory.
    return held?.sessions.length ? snapshot : showCutOff(snapshot)
  }

  function readProgressDecisionRecord(id: string, decisionId: string): Decision | null {
    const { decisions } = readProgressState(id)
    const isMeant = ({ toolUseId, aliases, inactiveAliases }: Decision) =>
      toolUseId === decisionId || aliases.includes(decisionId) || Object.hasOwn(inactiveAliases, decisionId)
    return entryOf(decisions, decisionId) ?? Object.values(decisions).find(isMeant) ?? null
  }

  return {
    resolveProgressId: resolve,
    readProgressOwner,
    readProgressState,
    liveProgressSession,
    readProgressDecisionRecord,

    readProgressSnapshot,

    readProgressDecisions(id, { cursor = null, limit } = {}) {
      // Equal times are ordered by id, so that the cursor finds the same place on the next call.
      const decisions = Object.values(readProgressState(id).decisions).sort(
        (one, other) => other.since - one.since || one.id.localeCompare(other.id),
      )
      // A null or unknown cursor gives -1 + 1 = 0, the first page.
      const start = decisions.findIndex((decision) => decision.id === cursor) + 1
      // A limit of 0 becomes 1, 500 becomes 100, and "abc" becomes NaN and so 50.
      const size = Math.min(Math.max(Math.trunc(Number(limit ?? 50)), 1), PAGE_LIMIT) || 50
      const items = decisions.slice(start, start + size)
      // With 120 decisions and a size of 50, pages start at 0, 50 and 100; the last has 150 < 120
      // false and returns null.
      return { items, cursor: start + size < decisions.length ? items.at(-1)!.id : null }
    },

    readProgressDecision(id, decisionId) {
      const decision = readProgressDecisionRecord(id, decisionId)
      // Looked up by the decision's own id, since decisionId may be that of a tool call.
      const request = decision?.request.requestRef && records.request(resolve(id), decision.id)
      return decision && request ? { ...decision, request } : decision
    },

    acceptProgressStep(id, stepId, userId, expectedSeq) {
      if (!isOwner(id, userId)) throw foreignProgress()
      const state = readProgressState(id)
      if (state.seq !== expectedSeq) throw progressChanged()
      const step = activePlan(state)?.steps.find((candidate) => candidate.id === stepId && !candidate.removed)
      if (step?.state !== 'completed') throw stepNotCompleted()
      const data = { stepId, userId: String(userId) }
      const session = liveProgressSession(id)
      // A running turn records it itself, so that its page is sent the new snapshot.
      if (session) return session.dispatch('step.accept', data)
      conversations.record(resolve(id), { type: 'step.accept', runId: state.runId!, data })
      return readProgressSnapshot(id)!
    },
  }
}
