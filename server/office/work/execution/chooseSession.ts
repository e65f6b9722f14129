import { markHostTurn } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { stringOf } from '../../../base/data/jsonValues.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { wordsOfUser } from '../../../workspaces/sessions/transcriptEntry.ts'
import type { WorkStore } from '../store/index.ts'
import type { Attempt, DeliveryEntry, DeliveryRef, Outcome, Work } from '../store/records.ts'
import {
  buildClaimHandoverPrompt,
  buildContinuationPrompt,
  buildDelegatedWorkPrompt,
  continuationTurnOf,
  isWorkPrompt,
  type RevisionContext,
  wrapContinuationTurn,
} from './workPrompt.ts'
import type { WorkRuns } from './workRuns.ts'

export interface ChooseSessionNeeds {
  runs: Pick<Runs, 'isBarred' | 'projectOwnsSession'>
  sessions: Pick<Sessions, 'getRecentSessionMessages'>
}

/** Where an attempt works, and what it is told there. */
export interface ChosenSession {
  /** The session in which it goes on; null for a new one. */
  resumed: string | null
  prompt: string
  /** The user's own conversation, which keeps its name and its origin. */
  isClaimed: boolean
}

export type ChooseSession = (
  work: Work,
  attempt: Attempt,
  options: { userId: string; workspaceName: string | null },
) => Promise<ChosenSession>

/** An attempt goes on where the one before has worked, as long as that session is there and free. */
export function createChooseSession(
  needs: ChooseSessionNeeds,
  { store, runs }: { store: WorkStore; runs: WorkRuns },
): ChooseSession {
  async function firstResumable(
    { workId, target: { projectName } }: Work,
    candidates: readonly (string | null | undefined)[],
    userId: string,
    isFree = (sessionId: string) => !runs.isSessionActive(projectName, sessionId),
  ): Promise<string | null> {
    for (const sessionId of new Set(candidates)) {
      if (!sessionId || store.isExecutionSessionHeldByOther(workId, sessionId) || !isFree(sessionId)) continue
      // Whoever deletes a conversation was promised that its work goes on.
      if (needs.runs.isBarred(projectName, sessionId)) continue
      const isKept = await needs.runs.projectOwnsSession(projectName, sessionId, userId).catch(() => false)
      if (isKept) return sessionId
    }
    return null
  }

  /**
   * The last attempt whose prompt the session has kept. That there is a transcript proves nothing: of an agent that was
   * stopped as soon as it was told something, it says that it was stopped, and not what it was told.
   */
  async function lastHeard(
    { target: { projectName } }: Work,
    attempts: readonly Attempt[],
    sessionId: string,
    userId: string,
  ): Promise<Attempt | null> {
    const tail = await needs.sessions
      .getRecentSessionMessages(projectName, sessionId, userId)
      .catch(() => ({ entries: [], truncated: false }))
    // What the system adds about failed turns has no session: the agent doesn't know it.
    const kept = tail.entries.filter((entry) => entry.sessionId)
    const prompts = kept.filter((entry) => isWorkPrompt(wordsOfUser(entry) ?? ''))
    // Of a long attempt only the end is read, and whatever stands there follows its prompt.
    const proofs = tail.truncated ? [...prompts, ...kept.slice(0, 1)] : prompts
    const times = proofs.map(({ timestamp }) => stringOf(timestamp))
    const isHeard = ({ providerSessionRef, startedAt, endedAt }: Attempt) =>
      providerSessionRef === sessionId &&
      times.some((at) => startedAt !== null && at >= startedAt && at <= (endedAt ?? at))
    return attempts.findLast(isHeard) ?? null
  }

  function revisionContext(work: Work, previous: Attempt): RevisionContext {
    const revision = store.getRevision(work.workId, work.contractRevision)
    const { diff = {}, userQuote = null } = revision ?? {}
    const { endState } = previous
    if (endState === 'superseded') {
      const deliveries = versionsOf(runs.listReferences(work, previous.engineRunId))
      return { mode: 'superseded', diff, userQuote, deliveries }
    }
    if (endState === 'succeeded' || endState === 'incomplete') {
      const base = revision?.baseRevision ? store.getRevision(work.workId, revision.baseRevision) : null
      const result = base?.resultOutcomeId ? store.getOutcome(base.resultOutcomeId) : null
      const { deliveries = [] } = (result?.body ?? {}) as { deliveries?: DeliveryEntry[] }
      const delivered = deliveries.filter(({ state }) => state === 'published' || state === 'reference')
      return { mode: 'reopened', diff, userQuote, deliveries: versionsOf(delivered) }
    }
    const blocker = store.listBlockers(work.workId).at(-1)
    return {
      mode: 'waiting',
      diff,
      userQuote,
      deliveries: versionsOf(blocker?.completedScope.deliveries ?? []),
    }
  }

  return async (work, attempt, { userId, workspaceName }) => {
    const { workId } = work
    const inputs = store.listInputs(workId)
    const bound = store.getActiveExecutionSession(workId)
    if (attempt.trigger === 'claim_handover') {
      // Where the user has a turn of their own, the hand-over waits.
      const resumed = await firstResumable(work, [bound], userId, () => true)
      // Said in the conversation while the job waited for its turn, these words stand nowhere else.
      const supplements = store.listAttemptSupplements(workId, attempt.attemptNo)
      const turn = continuationTurnOf(supplements)
      const host = buildClaimHandoverPrompt(work, inputs, { resumed: resumed !== null, supplements, turn })
      return { resumed, prompt: wrapContinuationTurn(host, turn), isClaimed: resumed !== null }
    }

    const all = store.listOutcomes(workId, { kind: 'supplement' })
    const carried = all.filter(({ body }) => body?.via === 'handoff')
    const contract = () => buildDelegatedWorkPrompt(work, inputs, { workspaceName, carried })
    const supplied = store.listAttemptSupplements(workId, attempt.attemptNo).filter(isSaidHere)
    if (attempt.trigger === 'initial' && supplied.length === 0) {
      return { resumed: null, prompt: markHostTurn(contract()), isClaimed: false }
    }

    const earlier = store.listAttempts(workId).filter(({ attemptNo }) => attemptNo < attempt.attemptNo)
    const previous = earlier.findLast(({ startedAt }) => startedAt !== null)
    const latest = earlier.findLast(({ providerSessionRef }) => providerSessionRef)?.providerSessionRef
    const resumed = previous ? await firstResumable(work, [bound, latest], userId) : null
    // Whatever came after it is told, and everything where there is none.
    const heard = resumed ? await lastHeard(work, earlier, resumed, userId) : null
    const waits = store.listBlockers(workId).filter((each) => (each.attemptNo ?? 0) < attempt.attemptNo)
    const known = heard ?? previous
    const revised = [...earlier, attempt].find(
      ({ attemptNo, trigger }) => trigger === 'revision' && attemptNo > (known?.attemptNo ?? 0),
    )
    const revision = revised && known ? revisionContext(work, known) : null
    const turn = continuationTurnOf(supplied)
    const supplements = all
      .filter(isSaidHere)
      .filter(({ seq }) => seq > cursorOf(heard) && seq <= cursorOf(attempt) && seq !== turn?.seq)
    const words = store
      .listOutcomes(workId, { kind: 'user_supplement' })
      .filter(({ attemptNo }) => !heard || isAfter(heard, attemptNo ?? 0))
    const continuation = buildContinuationPrompt({
      work,
      blocker: waits.findLast(({ kind }) => kind !== 'resource_unavailable') ?? waits.at(-1) ?? null,
      supplements: [...supplements, ...words.map(toSupplement)].sort((one, other) => one.seq - other.seq),
      turn,
      revision,
      // Otherwise the contract stands in front of it.
      inputs: heard || revision ? inputs : null,
    })
    const host = heard ? continuation : `${contract()}\n\n${continuation}`
    return { resumed, prompt: wrapContinuationTurn(host, turn), isClaimed: false }
  }
}

/** Into an attempt that was cut off somebody may have spoken without being heard. */
const isAfter = ({ attemptNo, endState }: Attempt, other: number) =>
  other > attemptNo || (other === attemptNo && CUT_OFF.includes(endState))

const CUT_OFF: readonly Attempt['endState'][] = ['interrupted', 'paused', 'superseded']

const toSupplement = ({ seq, body }: Outcome<'user_supplement'>) => ({
  seq,
  body: { source: 'execution_session' as const, material: true, items: [], text: body?.text ?? '' },
})

const isSaidHere = ({ body }: Outcome<'supplement'>) => body?.via !== 'handoff'
const cursorOf = (attempt: Attempt | null) => attempt?.supplementCursor ?? 0

const versionsOf = (deliveries: readonly DeliveryEntry[]): DeliveryRef[] =>
  deliveries.flatMap(({ deliveryId, revision, title }) =>
    deliveryId && revision ? [{ deliveryId, revision, title }] : [],
  )
