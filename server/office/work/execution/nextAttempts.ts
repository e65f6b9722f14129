import { canReopenWorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { AttemptTrigger } from '../../../../contracts/work/workVocabulary.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import { PRIOR_DELIVERIES_LIMIT } from '../limits.ts'
import type { Parked, QueuedAttempt, WorkStore } from '../store/index.ts'
import type { DeliveryRef, Work } from '../store/records.ts'
import type { NewSupplement } from '../store/supplements.ts'
import type { WorkRuns } from './workRuns.ts'

export interface NextAttemptsNeeds {
  deliveries: Pick<Deliveries, 'listSessionDeliveryRefs'>
  identity: Pick<Identity, 'currentEpoch'>
}

/** Whatever lets a work begin anew. Each queues one attempt at most; who comes second changes nothing. */
export interface NextAttempts {
  /** Records what somebody has brought. A work that waits for it goes on. */
  supply(supplement: NewSupplement, trigger: AttemptTrigger): Promise<ReturnType<WorkStore['supplyWork']>>
  /** With what has arrived while the work waited. */
  resumeIfPending(workId: string): Promise<'queued' | null>
  /** An attempt that was ordered, and could not begin where its workspace was away. */
  beginOwed(workId: string): Promise<'queued' | 'skip'>
  /** A claimed job, once nobody has a turn in its conversation. */
  handoverIfIdle(workId: string): Promise<'busy' | 'handover' | null>
  /** By the contract that has replaced the one of a stopped attempt. */
  replaceStopped(workId: string): Promise<'requeued' | 'skip'>
  /** By the contract that was agreed while a result was taken in; "dropped" when the work has ended for good. */
  promotePendingRevision(workId: string): Promise<'dropped' | 'reopened' | 'requeued' | null>
  /** After a work has come to wait, with whatever the ended attempt did not see. */
  goOn(parked: Parked): Promise<void>
}

export function createNextAttempts(
  { log }: Pick<Environment, 'log'>,
  needs: NextAttemptsNeeds,
  { store, runs }: { store: WorkStore; runs: WorkRuns },
): NextAttempts {
  /**
   * While its member works for another organisation, a work that waits gets what arrives and begins nothing: an attempt
   * would be refused, and the work would end with it.
   */
  const isMemberHere = (work: Work | null) => work?.localEpoch === needs.identity.currentEpoch()?.localEpoch

  /** The one who was faster has the last word. */
  function queue<Result>(
    what: string,
    { workId }: Pick<Work, 'workId'>,
    change: () => Result,
  ): Result | null {
    try {
      return change()
    } catch (error) {
      log.warn(`[ContinuousWork] ${what} not queued:`, workId, codeOf(error) ?? messageOf(error))
      return null
    }
  }

  async function enqueue(next: { work: Work; queued: QueuedAttempt | null }): Promise<boolean> {
    if (next.queued) await runs.enqueue(next.work, next.queued.runId)
    return next.queued !== null
  }

  function listBoundaryDeliveries({ workId, target }: Work, sessionId: string): DeliveryRef[] {
    try {
      const limit = PRIOR_DELIVERIES_LIMIT
      return needs.deliveries.listSessionDeliveryRefs(target.projectName, sessionId, { limit })
    } catch (error) {
      log.warn('[ContinuousWorkWaiting] handover boundary deliveries unavailable:', workId, messageOf(error))
      return []
    }
  }

  const nextAttempts: NextAttempts = {
    async supply(supplement, trigger) {
      const isHere = isMemberHere(store.getWorkForHost(supplement.workId))
      const resume = isHere ? { runId: runs.newRunId(), trigger } : null
      const supplied = store.supplyWork({ ...supplement, resume })
      await enqueue(supplied)
      return supplied
    },

    async resumeIfPending(workId) {
      const work = store.getWorkForHost(workId)
      // Only the user's word ends a pause.
      if (work?.phase !== 'waiting_input' || !isMemberHere(work)) return null
      if (store.getOpenBlocker(workId)?.kind === 'paused') return null
      const pending = store.listUnconsumedSupplements(workId)
      if (pending.length === 0) return null
      const isMaterial = pending.every(({ body }) => body?.source === 'material_event')
      const trigger = isMaterial ? 'material_event' : 'supplement'
      const runId = runs.newRunId()
      const next = queue('resume', work, () => store.queueResume(workId, { runId, trigger }))
      return next && (await enqueue(next)) ? 'queued' : null
    },

    async beginOwed(workId) {
      const work = store.getWorkForHost(workId)
      const trigger = work && store.getAttempt(workId, work.currentAttemptNo)?.trigger
      if (!trigger || !isMemberHere(work)) return 'skip'
      const runId = runs.newRunId()
      const next = queue('owed attempt', work, () =>
        store.queueResume(workId, { runId, trigger, isOwed: true }),
      )
      return next && (await enqueue(next)) ? 'queued' : 'skip'
    },

    async handoverIfIdle(workId) {
      const work = store.getWorkForHost(workId)
      if (work?.phase !== 'handover_pending') return null
      const session = store.getActiveExecutionSession(workId)
      if (session && runs.isSessionActive(work.target.projectName, session)) return 'busy'
      const boundaryDeliveries =
        work.originKind === 'claimed' && session ? listBoundaryDeliveries(work, session) : null
      const runId = runs.newRunId()
      const next = queue('handover', work, () => store.queueHandover(workId, { runId, boundaryDeliveries }))
      return next && (await enqueue(next)) ? 'handover' : null
    },

    async replaceStopped(workId) {
      const runId = runs.newRunId()
      const next = queue('revision attempt', { workId }, () => store.queueAfterStop(workId, { runId }))
      return next && (await enqueue(next)) ? 'requeued' : 'skip'
    },

    async promotePendingRevision(workId) {
      const work = store.getWorkForHost(workId)
      if (!work?.pendingRevision || work.phase === 'finalizing') return null
      const isReopened = canReopenWorkPhase(work.phase)
      const runId = runs.newRunId()
      const next = queue('pending revision', work, () => ({
        promoted: store.promotePendingRevision(workId, { runId }),
      }))
      if (!next) return null
      if (!next.promoted) return 'dropped'
      await enqueue(next.promoted)
      return isReopened ? 'reopened' : 'requeued'
    },

    async goOn({ work, pendingSupplements }) {
      if (work.pendingRevision !== null) await nextAttempts.promotePendingRevision(work.workId)
      else if (pendingSupplements) await nextAttempts.resumeIfPending(work.workId)
    },
  }
  return nextAttempts
}
