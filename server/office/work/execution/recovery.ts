import { isTerminalWorkPhase, WORK_PHASES, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { type Clock, isoOf } from '../../routines/clock.ts'
import type { WorkStore } from '../store/index.ts'
import { type Blocker, WORKSPACE_AWAY, type Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import type { AwayWorkspaces } from './awayWorkspaces.ts'
import { isAway, waitExpiresAt } from './blockers.ts'
import type { NextAttempts } from './nextAttempts.ts'
import type { Settled, UnfinishedWorks } from './unfinishedWorks.ts'
import type { WorkRuns } from './workRuns.ts'

export interface RecoveryNeeds {
  identity: Pick<Identity, 'currentEpoch'>
}

interface Parts {
  store: WorkStore
  runs: WorkRuns
  ends: AttemptEnds
  nextAttempts: NextAttempts
  away: AwayWorkspaces
  unfinished: UnfinishedWorks
  clock: Clock
  handoff: {
    /** Lays the files down that belong to an accepted hand-off; fails when that can't be done. */
    prepareAcceptedHandoff(work: Work): Promise<unknown>
    /** Removes what half-finished hand-offs have copied. */
    cleanupHandoffStaging(): Promise<number>
  }
}

type Action = Settled | 'running' | 'busy' | 'queued' | 'expired' | 'dropped' | 'reopened' | 'released'

/** How often something was done, by its name. */
export type Summary = Partial<Record<string, number>>

/**
 * Looks after works that nobody else does: those that wait for something, and those that were left behind by a kill, a
 * failed write or a run that was ended elsewhere. Coming by twice changes nothing.
 */
export interface Recovery {
  /** Once after the start, when the queue has taken up its runs again. Never fails: what can't be read now is swept. */
  reconcileContinuousWork(): Promise<Summary>
  sweepWorks(): Promise<Summary>
}

const WAITING: readonly WorkPhase[] = ['waiting_input', 'handover_pending']
const UNDER_WAY = WORK_PHASES.filter((phase) => !isTerminalWorkPhase(phase) && !WAITING.includes(phase))

/** Whoever accepts a work has ordered its run by then, or never will. */
const ACCEPTED_WITHIN_MS = 10 * 60_000

export function createRecovery(
  { log }: Pick<Environment, 'log'>,
  needs: RecoveryNeeds,
  parts: Parts,
): Recovery {
  const { store, runs, ends, nextAttempts, away, unfinished, handoff, clock } = parts

  /** Accepted, and its first run never ordered: the server ended in between. */
  async function beginAccepted(work: Work): Promise<Action> {
    const { workId, originKind } = work
    if (originKind === 'space_handoff') {
      try {
        await handoff.prepareAcceptedHandoff(work)
      } catch (error) {
        const message = `交接的材料没有备齐，这件工作没有开始：${messageOf(error)}`
        ends.end(work, 'failed', { reason: 'handoff_failed', code: codeOf(error) ?? null, message })
        return 'failed'
      }
    }
    // The user may have stopped it, or whoever accepts it has begun it.
    const present = store.getWorkForHost(workId)
    if (present?.phase !== 'queued' || present.run) return 'skip'
    const runId = runs.newRunId()
    store.bindQueuedRun(workId, { workspaceId: work.target.workspaceId, runId })
    await runs.enqueue(work, runId)
    return 'requeued'
  }

  async function lookAfterRun(workId: string, projectName: string): Promise<Action> {
    const stateOf = await runs.openRuns(projectName)
    const work = store.getWorkForHost(workId)
    // Whoever accepts a work at this moment orders its run.
    if (!work?.run || !UNDER_WAY.includes(work.phase)) return 'skip'
    const { runId } = work.run
    const isUnbegun = work.phase === 'queued' || work.phase === 'resume_queued'
    if (!stateOf) return isUnbegun ? ((await away.hold(work)) ?? 'skip') : unfinished.settle(work, null)
    const state = stateOf(runId)
    if (state.is === 'going on') return 'running'
    if (state.is === 'over') return unfinished.settle(work, state.row)
    if (!isUnbegun) return unfinished.settle(work, null)
    await runs.enqueue(work, runId)
    return 'requeued'
  }

  async function lookAfterWait(waiting: Work): Promise<Action | null> {
    const { workId, target } = waiting
    const isHere = (await runs.openRuns(target.projectName)) !== null
    const isInVain = await away.hasExecutorRetired(waiting)
    const work = store.getWorkForHost(workId)
    const isOver = (expiresAt: string | null | undefined) => expiresAt && expiresAt <= isoOf(clock.now())
    if (work?.phase === 'handover_pending') {
      if (isHere) return nextAttempts.handoverIfIdle(workId)
      // Nobody can be told in a conversation that is away as well.
      return isOver(waitExpiresAt(Date.parse(work.updatedAt))) ? expire(work, null) : null
    }
    if (work?.phase !== 'waiting_input') return null
    const blocker = store.getOpenBlocker(workId)
    if (isInVain) return expire(work, blocker, '做它的员工已经退役')
    if (isOver(blocker?.expiresAt)) return expire(work, blocker)
    if (!isHere) return away.hold(work)
    return (await away.release(work)) ?? nextAttempts.resumeIfPending(workId)
  }

  /** For what the work has waited in vain; null for the material that it lacks. */
  function describeWait(blocker: Blocker | null): string | null {
    if (!blocker || blocker.reason.code === WORKSPACE_AWAY) return '处理它的工作空间一直没有放回来'
    if (isAway(blocker)) return '做它的员工一直没有派回来'
    const isHeld = blocker.kind === 'paused' || blocker.resolvableBy.every(({ kind }) => kind === 'continue')
    return isHeld ? '一直没有等到你说“继续”' : null
  }

  /** Nobody has come back to it: it ends with what there is. */
  function expire(work: Work, blocker: Blocker | null, wait = describeWait(blocker)): Action {
    const { outcome, summary, coverage, openIssues = [], deliveries = [] } = blocker?.completedScope ?? {}
    const isEnd = ends.end(work, 'incomplete', {
      reason: 'wait_expired',
      outcome: outcome ?? null,
      summary: summary ?? null,
      summarySource: summary ? 'executor_submission' : null,
      coverage: coverage ?? null,
      openIssues,
      gaps: blocker?.gaps ?? [],
      deliveries,
      message: wait && `${wait}，按已有的部分收尾`,
    })
    return isEnd ? 'expired' : 'skip'
  }

  /** One that can't be helped keeps no other from it. */
  async function each(
    works: readonly Work[],
    look: (work: Work) => Promise<Action | null>,
    summary: Summary,
    prefix = '',
  ): Promise<void> {
    for (const work of works) {
      try {
        const action = await look(work)
        if (action) count(summary, prefix + action)
      } catch (error) {
        log.warn('[ContinuousWorkRecovery] work skipped:', work.workId, messageOf(error))
      }
    }
  }

  const isLeftBehind = ({ phase, createdAt }: Work) =>
    phase === 'queued' && Date.parse(createdAt) + ACCEPTED_WITHIN_MS < clock.now()
  const lookAfter = async (work: Work): Promise<Action> => {
    if (work.run) return lookAfterRun(work.workId, work.target.projectName)
    return isLeftBehind(work) ? beginAccepted(work) : 'skip'
  }

  async function reconcile({ localEpoch }: { localEpoch: string }, summary: Summary): Promise<void> {
    const works = store.listWorksByPhaseForHost(UNDER_WAY, { localEpoch })
    await each(works, (work) => (work.run ? lookAfter(work) : beginAccepted(work)), summary)
    const removed = await handoff.cleanupHandoffStaging().catch((error) => {
      log.warn('[ContinuousWorkRecovery] handoff staging cleanup skipped:', messageOf(error))
      return 0
    })
    if (removed > 0) count(summary, 'handoff_staging_removed', removed)
    await promoteRevisions(summary, { localEpoch })
  }

  /** What was agreed while a result was written, and not taken up right after it. */
  function promoteRevisions(summary: Summary, options?: { localEpoch: string }): Promise<void> {
    const promote = ({ workId }: Work) => nextAttempts.promotePendingRevision(workId)
    return each(store.listWorksWithPendingRevisionForHost(options), promote, summary, 'revision_')
  }

  return {
    async reconcileContinuousWork() {
      const summary: Summary = {}
      try {
        const epoch = needs.identity.currentEpoch()
        if (epoch) await reconcile(epoch, summary)
      } catch (error) {
        log.error('[ContinuousWorkRecovery] reconcile skipped:', messageOf(error))
      }
      return summary
    },

    async sweepWorks() {
      const summary: Summary = {}
      if (store.expireHandoffDraftsForHost(isoOf(clock.now())).length > 0) count(summary, 'handoff_expired')
      await promoteRevisions(summary)
      await each(store.listWorksByPhaseForHost(WAITING), lookAfterWait, summary)
      await each(store.listWorksByPhaseForHost(UNDER_WAY), lookAfter, summary)
      return summary
    },
  }
}

function count(summary: Summary, name: string, by = 1): void {
  summary[name] = (summary[name] ?? 0) + by
}
