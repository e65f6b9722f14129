/*
 * Turns a due or requested routine into a run row and, when nothing holds it back, hands that run
 * to the queue. One store transaction moves the schedule on, lets old approval requests lapse and
 * writes the new row as skipped, awaiting approval or queued. The enqueue waits until that
 * transaction has returned. A second path records occurrences as missed and never enqueues
 * anything. Both paths take the run's limits from the same helper, so a missed run carries the
 * same parameters as a queued one.
 */
import { type Routine, versionOf } from '../../../../contracts/routines/routine.ts'
import type { Environment } from '../../../base/environment.ts'
import { isoOf } from '../clock.ts'
import type { ConfirmedRoutines } from '../definitions/confirmedRoutines.ts'
import type { RoutineTrust } from '../routineTrust.ts'
import type { RunQueue } from '../runtime/runQueue.ts'
import type { MissedCoverage } from '../store/routineEvents.ts'
import type { NewRun, RunSummary, TriggerType } from '../store/runRows.ts'
import type { RunStore, RunStores } from '../store/runStore.ts'
import type { RoutineWorkspace } from '../workspace.ts'

export interface Trigger {
  workspace: RoutineWorkspace
  task: Routine
  /**
   * Counts as 'cron' when left out. It is stored on the run, and 'catchup' gets a metric of its
   * own besides the queued one.
   */
  triggerType?: Exclude<TriggerType, 'delegated'>
  /** Somebody has asked for it: it needs no approval. It never runs beside itself, though. */
  force?: boolean
  /** The occurrence that this run is for. Later ones are looked for from here. */
  occurrence?: number
}

export type Triggered =
  | { run: RunSummary; outcome: 'queued' }
  | { run: RunSummary; outcome: 'awaiting_approval' }
  | { run: RunSummary; outcome: 'skipped'; blockingRunId: string }

/**
 * What becomes of a routine that is due. Exactly one run row tells it, written together with how far the schedule
 * has come: a kill in between neither repeats an occurrence nor loses it.
 */
export interface Triggers {
  triggerRoutineRun(trigger: Trigger): Triggered
  /** For an occurrence that it is too late for. */
  recordMissedRun(missed: {
    workspace: RoutineWorkspace
    task: Routine
    coverage: MissedCoverage
  }): RunSummary
}

const EXPIRED = '待启动超过一个触发周期未处理，自动作废'

export function createTriggers(
  { metrics, variables }: Pick<Environment, 'metrics' | 'variables'>,
  {
    getRunStore,
    queue,
    trust,
    isConfirmed,
    fingerprintOf,
  }: { queue: RunQueue; trust: RoutineTrust } & Pick<RunStores, 'getRunStore'> &
    Pick<ConfirmedRoutines, 'isConfirmed' | 'fingerprintOf'>,
): Triggers {
  /** A blank or a 0 stands for nothing. */
  const firstNumber = (...values: unknown[]) => Number(values.find((value) => Number(value) > 0)) || null

  // For each limit the first value above zero wins: the routine's own, then the one under
  // `execution`, then the variable. With `retry.maxAttempts` 0 and `execution.retry.maxAttempts`
  // '3' the run gets 3. If none fits, attempts fall back to 1 while the timeout stays null. A
  // priority that isn't a number becomes 0.
  function runParamsOf(task: Routine) {
    const { retry, execution = {}, timeoutSec, priority } = task
    const { TASK_DEFAULT_MAX_ATTEMPTS: attempts, TASK_DEFAULT_TIMEOUT_SEC: limit } = variables
    return {
      maxAttempts: firstNumber(retry?.maxAttempts, execution.retry?.maxAttempts, attempts) ?? 1,
      timeoutSec: firstNumber(timeoutSec, execution.timeoutSec, limit),
      priority: Number(priority) || 0,
      routineVersion: versionOf(task),
    }
  }

  /** At most the latest occurrence waits for a yes. */
  function expireStaleApprovals(store: RunStore, taskId: string): void {
    // Has to run before the new row is created, or a fresh request for approval would be among
    // those that lapse.
    for (const { id } of store.listRunsForTaskByStatuses(taskId, ['awaiting_approval'])) {
      store.markSkipped(id, EXPIRED)
      store.appendEvent(id, 'skipped', 'awaiting-approval-expired')
      metrics.incrementMetric('task.run.skipped', { taskId, reason: 'approval-expired' })
    }
  }

  return {
    triggerRoutineRun({ workspace, task, triggerType = 'cron', force = false, occurrence }) {
      if (!task.id) throw new Error('task with id is required')
      const { workspaceId, workspacePath } = workspace
      const tags = { workspaceId, taskId: task.id }
      const store = getRunStore(workspacePath)
      const common: NewRun = { workspaceId, taskId: task.id, triggerType, ...runParamsOf(task) }

      function decide(): Triggered {
        // Moves on before the decision, so an occurrence counts as fired even if its run is then
        // skipped or left waiting. A trigger without an occurrence leaves the schedule alone.
        if (occurrence !== undefined) {
          store.upsertScheduleState(task.id, { lastFiredAt: isoOf(occurrence) })
        }
        expireStaleApprovals(store, task.id)
        // Runs that await approval aren't looked for here, so they never block a new one.
        const [blocking] = store.listRunsForTaskByStatuses(task.id, ['queued', 'running'])
        // `force` isn't consulted at this point: under 'skip' a forced run gives way to a queued
        // or running one as well.
        if (blocking && overlapPolicyOf(task) === 'skip') {
          const errorMessage = `与运行中的 ${blocking.id}（${blocking.status}），按 overlapPolicy=skip 跳过`
          const run = store.createRun({ ...common, status: 'skipped', errorMessage })
          store.appendEvent(run.id, 'skipped', `overlap:${blocking.id}`)
          return { run, outcome: 'skipped', blockingRunId: blocking.id }
        }
        // An agent can have it started, too, and may have written it.
        if (!isConfirmed(task) || (!force && trust.isManualTrust(task))) {
          // An unconfirmed routine ends up here even when forced. A confirmed one does so only if
          // nobody forced it and its trust is manual.
          const run = store.createRun({ ...common, status: 'awaiting_approval' })
          // Ties the request to the routine as it stands now, by its fingerprint.
          store.noteAsked(run.id, fingerprintOf(task))
          store.appendEvent(run.id, 'awaiting-approval', `${triggerType}-triggered`)
          return { run, outcome: 'awaiting_approval' }
        }
        const run = store.createRun(common)
        store.appendEvent(run.id, 'queued', `${triggerType}-triggered`)
        return { run, outcome: 'queued' }
      }

      // When `decide` throws, the error leaves from here and nothing below runs, so no run reaches
      // the queue.
      const triggered = store.inTransaction(decide)
      switch (triggered.outcome) {
        case 'skipped':
          metrics.incrementMetric('task.run.skipped', { ...tags, reason: 'overlap' })
          break
        case 'awaiting_approval':
          metrics.incrementMetric('task.run.awaiting_approval', tags)
          break
        case 'queued':
          metrics.incrementMetric('task.run.queued', { workspaceId, trigger: triggerType })
          if (triggerType === 'catchup') metrics.incrementMetric('task.run.catchup', tags)
          // By now the row exists, and the queue gets the same priority that was written to it.
          queue.enqueue({ ...workspace, runId: triggered.run.id, priority: common.priority ?? 0 })
      }
      return triggered
    },

    recordMissedRun({ workspace, task, coverage }) {
      const { workspaceId, workspacePath } = workspace
      const store = getRunStore(workspacePath)
      const missedAt = coverage.coveredThrough
      const run = store.inTransaction(() => {
        // One row can stand for several occurrences. If three were missed, the last at 09:00, the
        // schedule moves to 09:00 in one step and none of the three comes due again.
        store.upsertScheduleState(task.id, { lastFiredAt: missedAt })
        const createRunArgs = {
          workspaceId,
          taskId: task.id,
          triggerType: 'cron' as const,
          ...runParamsOf(task),
          errorMessage: `错过触发（宿主离线超出补跑窗口）：应触发于 ${missedAt}`,
        }
        // Sets the status 'missed' and adds the record for the assistant. It relies on the
        // transaction opened here to keep both together with the schedule state.
        const missed = store.recordMissedOccurrence({ createRunArgs, coverage })
        store.appendEvent(missed.id, 'missed', missedAt)
        return missed
      })
      metrics.incrementMetric('task.run.missed', { workspaceId, taskId: task.id })
      return run
    },
  }
}

/**
 * Only the exact word 'queue' lets runs line up; anything else, a missing value included, means
 * 'skip'. The value under `execution` wins whenever it is set, so 'skip' there beats 'queue' on
 * the routine itself.
 */
function overlapPolicyOf(task: Routine & { overlapPolicy?: unknown }): 'queue' | 'skip' {
  return (task.execution?.overlapPolicy ?? task.overlapPolicy) === 'queue' ? 'queue' : 'skip'
}
