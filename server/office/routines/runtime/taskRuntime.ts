import { existsSync } from 'node:fs'
import { findTaskById } from '../../../../contracts/routines/routine.ts'
import type { Progress } from '../../../agent/progress/index.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { type Clock, isoOf } from '../clock.ts'
import type { ConfirmedRoutines } from '../definitions/confirmedRoutines.ts'
import type { TasksFile } from '../definitions/tasksFile.ts'
import {
  definitionChanged,
  foreignRun,
  notAwaitingApproval,
  RoutineHostingUnavailableError,
  runNotFound,
  taskNotFound,
  workspaceNotFound,
} from '../errors.ts'
import type { MailSummary, RecordMailDelivery } from '../execution/routineOutputs.ts'
import { wholeNumberOf } from '../execution/toolLoopDetector.ts'
import type { RoutineHosting } from '../routineHosting.ts'
import type { RoutineSchedules } from '../schedule/routineSchedules.ts'
import type { ScheduleKernel } from '../schedule/scheduleKernel.ts'
import type { Triggers } from '../schedule/triggers.ts'
import { INTERRUPTED } from '../store/runClaims.ts'
import {
  type RunRow,
  type RunStatus,
  type RunSummary,
  WORKSPACE_ARCHIVED,
  WORKSPACE_REMOVED,
} from '../store/runRows.ts'
import type { RunStore, RunStores } from '../store/runStore.ts'
import type { RoutineWorkspace } from '../workspace.ts'
import { createAdoptRuns } from './adoptRuns.ts'
import type { QueuedRun, RunExecutor, RunQueue } from './runQueue.ts'
import { watchTasksFile } from './watchTasksFile.ts'

export interface TaskRuntimeNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'findProjectByName'>
  mail: {
    /** What has become of the mail with a run's result; null when it has written none. */
    findRunMail(runId: string): MailSummary | null
  }
  runs: Pick<Runs, 'abortConversation'>
  progress: Pick<Progress, 'awaitRunDeliveryFinalization'>
  memory: {
    /** Takes finished runs into the memory, from time to time, until the answered function is called. */
    startRoutineArchive(options: {
      listWorkspaces(): { workspacePath: string; projectName: string }[]
    }): () => void
  }
}

/**
 * Everything that a server does without being asked: routines at their times, and the works that were delegated to a
 * workspace. All runs share one queue. A workspace is named by its key; its folder's name and its path do as well.
 */
export interface TaskRuntime {
  /**
   * Ends what the last process has left, queues again what had waited, and plans every workspace. False where
   * routines don't run: then nothing is changed, and whoever wants a run is refused.
   */
  startTaskRuntime(): Promise<boolean>
  /** Settles when no run writes any more. What was running is told as interrupted by the next start. */
  stopTaskRuntime(): Promise<void>
  /** Before `startTaskRuntime`, or a delegated run that waits fails. */
  registerDelegatedRunExecutor(executor: RunExecutor): void

  /** A workspace that is new, or back on the list. */
  registerTaskWorkspace(projectName: string): Promise<void>
  /**
   * One that goes, or is archived: its runs are stopped and its files closed. Before the folder is touched; never fails.
   * Where it only gets another name, what runs goes on to its end, and what waits begins under the new one.
   */
  removeTaskWorkspace(
    workspace: Omit<RoutineWorkspace, 'workspaceId'> & { isArchived?: boolean; isRenamed?: boolean },
  ): Promise<void>
  reloadWorkspaceTasks(projectName: string): Promise<void>

  /** Fails with 409, and the skipped run in its details, when the routine runs already. */
  enqueueTaskRun(request: {
    projectName: string
    taskId: string
    triggerType?: 'cron' | 'manual'
    /** Whether a routine that waits for a yes runs without one; so it does when a person has started it. */
    force?: boolean
  }): Promise<RunSummary>
  startAwaitingTaskRun(run: RunName): Promise<{ status: 'queued' }>
  skipAwaitingTaskRun(run: RunName & { reason?: string | undefined }): Promise<{ status: 'skipped' }>
  /** A run that goes on is told to stop; one that is over keeps its status. */
  cancelTaskRun(
    run: RunName & { reason?: string | undefined },
  ): Promise<{ status: RunStatus | 'cancel-requested' }>
  /**
   * For an installation that changes hands: a routine's run that waits would begin for nobody, and one that tries again
   * later would go on for whoever has left. Delegated works know by themselves whose they are.
   */
  cancelRoutineRuns(): Promise<void>
  /** Does nothing the second time: acceptance and a repair after a crash both come this way. */
  enqueueDelegatedRun(run: RunName & { timeoutSec?: number | null }): Promise<RunRow>
}

interface RunName {
  projectName: string
  runId: string
}

interface Parts
  extends RoutineHosting,
    Triggers,
    RunStores,
    RoutineSchedules,
    ConfirmedRoutines,
    Pick<TasksFile, 'loadTasksConfig'> {
  clock: Clock
  kernel: ScheduleKernel
  queue: RunQueue
  dispatcher: RunDispatcher
  recordMailDelivery: RecordMailDelivery
}

/** Hands each run to whoever carries out runs of its kind. */
export interface RunDispatcher extends RunExecutor {
  registerDelegatedRunExecutor(executor: RunExecutor): void
}

export function createRunDispatcher(
  getRunStore: RunStores['getRunStore'],
  routines: RunExecutor,
): RunDispatcher {
  let delegated: RunExecutor | null = null
  return {
    registerDelegatedRunExecutor(executor) {
      delegated = executor
    },
    async execute(run, signal) {
      const { runId, workspacePath } = run
      const store = getRunStore(workspacePath)
      if (store.getRun(runId)?.trigger_type !== 'delegated') return routines.execute(run, signal)
      if (delegated) return delegated.execute(run, signal)
      store.markRunning(runId)
      store.markFailed(runId, '委托执行暂时不可用', { errorCode: 'DELEGATED_EXECUTOR_UNAVAILABLE' })
      store.appendEvent(runId, 'error', 'delegated-executor-unavailable')
      return null
    },
  }
}

const DEFAULT_CONCURRENCY = 4
/** A run that was told to end has to, or a workspace could not be removed. */
const END_LIMIT_MS = 10_000
/** Some runs end only with the turns of their agents, which the server ends next. */
const STOP_LIMIT_MS = 2000
const RETRY_MS = 30_000

const LOST = '这次履职的结局没能写进记录（磁盘可能满了），不清楚它做到了哪一步'

export const queueLimits = ({ variables }: Pick<Environment, 'variables'>) => ({
  concurrency: limitOf(variables.TASK_RUNNER_CONCURRENCY, DEFAULT_CONCURRENCY),
  workspaceConcurrency: limitOf(variables.TASK_WORKSPACE_CONCURRENCY, 1),
})

/** A value that says nothing clear means the careful one. */
const limitOf = (value: string | undefined, otherwise: number) =>
  value?.trim() ? (wholeNumberOf(value) ?? 1) : otherwise

export function createTaskRuntime(
  env: Pick<Environment, 'closing' | 'log' | 'metrics'>,
  needs: TaskRuntimeNeeds,
  parts: Parts,
): TaskRuntime {
  const { log, metrics } = env
  const { clock, queue, kernel, getRunStore } = parts
  const adoptRuns = createAdoptRuns(needs, parts)
  /** Archived or deleted; what is still ordered there meanwhile must not take the workspace up again. */
  const removed = new Set<string>()
  const registered = new Map<string, { workspace: RoutineWorkspace; stopWatching(): void }>()
  let isRunning = false
  /** Settles when runs can be had: pages ask for them as soon as the server listens. */
  let beginning: Promise<unknown> = Promise.resolve()
  let endArchive = () => {}
  let forgetEnd = () => {}

  const isFor = (requested: string) => (workspace: RoutineWorkspace) =>
    [workspace.projectName, workspace.workspaceId, workspace.workspacePath].includes(requested)

  /** The key says for certain which one is meant; two folders can have one name. */
  async function resolveWorkspace(requested: string): Promise<RoutineWorkspace> {
    const known = registered.get(requested)
    if (known) return known.workspace
    const project = await needs.catalogue.findProjectByName(requested)
    if (project) return workspaceOf(project)
    const found = (await needs.catalogue.listProjectsMetadata()).map(workspaceOf).find(isFor(requested))
    if (!found) throw workspaceNotFound(requested)
    return found
  }

  /** Registered, also when the start has not come to it yet: whatever the last process left there is ended first. */
  async function resolveRegistered(requested: string): Promise<RoutineWorkspace> {
    parts.assertRoutineHostingAvailable()
    await beginning
    if (!isRunning) throw new RoutineHostingUnavailableError()
    const workspace = await resolveWorkspace(requested)
    if (removed.has(workspace.projectName)) throw workspaceNotFound(requested)
    await register(workspace)
    return workspace
  }

  async function findRun({ projectName, runId }: RunName) {
    const workspace = await resolveWorkspace(projectName)
    const store = getRunStore(workspace.workspacePath)
    const run = store.getRun(runId)
    if (!run) throw runNotFound(runId)
    if (run.workspace_id !== workspace.workspaceId) throw foreignRun()
    return { workspace, store, run }
  }

  const enqueue = (workspace: RoutineWorkspace, { id: runId, priority }: Pick<RunRow, 'id' | 'priority'>) => {
    const { projectName, workspacePath, workspaceId } = workspace
    const run: QueuedRun = { projectName, workspacePath, workspaceId, runId, priority: priority ?? 0 }
    queue.enqueue(run)
  }

  /** Runs of this process may have begun already. */
  function recoverRuns(workspace: RoutineWorkspace): void {
    if (!parts.hasRunStore(workspace.workspacePath)) return
    const { workspacePath } = workspace
    const store = getRunStore(workspacePath)
    for (const { id: runId } of store.listRunsByStatus('running')) {
      if (queue.has(runId)) continue
      store.markFailed(runId, INTERRUPTED)
      // Its result may have left all the same: whoever only reads of a failure would send it again.
      const mail = needs.mail.findRunMail(runId)
      if (mail) parts.recordMailDelivery({ workspacePath, runId, mail })
    }
    for (const run of store.listRunsByStatus('queued')) enqueue(workspace, run)
  }

  /** A full disk lets no run begin, and none say how it has ended: it would keep its routine from every later one. */
  function settle(run: QueuedRun): void {
    const { runId } = run
    if (queue.has(runId)) return
    const present = registered.get(run.projectName)?.workspace ?? null
    // Its folder may have got another name while it ran, and has brought along the record of a run that seems to go on.
    const workspace = existsSync(run.workspacePath) ? present : findWorkspaceOf(runId)
    if (!workspace) return
    try {
      const store = getRunStore(workspace.workspacePath)
      const status = store.getRun(runId)?.status
      if (status === 'running') store.markFailed(runId, LOST)
      if (status === 'queued') {
        clock.after(RETRY_MS, () => {
          if (registered.has(workspace.projectName)) queue.enqueue({ ...run, ...workspace })
        })
      }
    } catch {
      clock.after(RETRY_MS, () => settle(run))
    }
  }

  const findWorkspaceOf = (runId: string): RoutineWorkspace | undefined =>
    [...registered.values()]
      .map(({ workspace }) => workspace)
      .find(({ workspacePath }) => parts.hasRun(workspacePath, runId))

  async function register(workspace: RoutineWorkspace): Promise<void> {
    const { projectName } = workspace
    if (!isRunning || registered.has(projectName) || removed.has(projectName)) return
    const isHere = () => registered.get(projectName)?.workspace === workspace
    const stopWatching = watchTasksFile(env, workspace, async () => {
      // A folder that somebody copies arrives file by file.
      await adoptRuns(workspace)
      await parts.loadWorkspaceTasks(workspace)
    })
    registered.set(projectName, { workspace, stopWatching })
    const takeUp = async () => {
      if (isHere()) await adoptRuns(workspace)
      if (!isHere()) return
      recoverRuns(workspace)
      await parts.loadWorkspaceTasks(workspace)
    }
    // One workspace with a broken database silences no other.
    try {
      await takeUp()
    } catch (error) {
      log.error(
        '[TaskRuntime] The routines of a workspace do not run:',
        workspace.workspacePath,
        messageOf(error),
      )
      if (codeOf(error) === 'RUN_DATABASE_DAMAGED') return
      // The disk may have been full.
      const atOnce = { type: 'once', at: isoOf(0) }
      kernel.registerOnce({ id: `take up ${projectName}`, schedule: atOnce, fire: takeUp })
    }
  }

  async function cancelRun(store: RunStore, runId: string, reason: string | undefined) {
    const run = store.getRun(runId)
    const status = run?.status ?? 'canceled'
    const note = (content: string) => store.appendEvent(runId, 'canceled', content)
    try {
      if (!run || !store.markCanceled(runId, reason || 'canceled')) return { status }
    } catch (error) {
      // It may be this run that has filled the disk.
      queue.interrupt(runId)
      if (run?.conversation_id) await needs.runs.abortConversation(run.conversation_id)
      throw error
    }
    if (status === 'running') {
      note('cancel-requested')
      queue.interrupt(runId)
      if (run.conversation_id) await abortSession(store, runId, run.conversation_id)
      return { status: 'cancel-requested' as const }
    }
    if (status === 'awaiting_approval') note('awaiting-approval-canceled')
    else note(queue.cancel(runId) ? 'removed-from-queue' : 'queue-miss')
    return { status: 'canceled' as const }
  }

  async function abortSession(store: RunStore, runId: string, conversationId: string): Promise<void> {
    try {
      await needs.runs.abortConversation(conversationId)
      store.appendEvent(runId, 'canceled', `aborted:${conversationId}`)
    } catch (error) {
      store.appendEvent(runId, 'cancel-abort-error', messageOf(error) || 'abort-failed')
    }
  }

  /** The agents would go on writing into a folder that is no workspace any more. */
  async function endRuns(projectName: string, store: RunStore, reason: string): Promise<void> {
    const running = store.listRunsByStatus('running')
    const waiting = [...store.listRunsByStatus('queued'), ...store.listRunsByStatus('awaiting_approval')]
    for (const { id } of [...waiting, ...running]) await cancelRun(store, id, reason)
    await withTimeout(queue.settled(projectName), END_LIMIT_MS)
    // An agent that was told to end may still write until it is gone.
    const limit = { timeoutMs: END_LIMIT_MS }
    await Promise.all(running.map(({ id }) => needs.progress.awaitRunDeliveryFinalization(id, limit)))
  }

  async function begin(): Promise<RoutineWorkspace[]> {
    const workspaces = (await needs.catalogue.listProjectsMetadata()).map(workspaceOf)
    await parts.loadConfirmed(async () => {
      const configs = workspaces.map(({ workspacePath }) => parts.loadTasksConfig(workspacePath))
      return (await Promise.all(configs)).flatMap(({ tasks }) => tasks)
    })
    isRunning = true
    forgetEnd = env.closing.add('the work that runs by itself', stopTaskRuntime)
    kernel.start()
    queue.start(settle)
    return workspaces
  }

  async function stopTaskRuntime(): Promise<void> {
    if (!isRunning) return
    isRunning = false
    forgetEnd()
    kernel.stopAll()
    endArchive()
    const watched = [...registered.values()]
    registered.clear()
    for (const { stopWatching } of watched) stopWatching()
    await withTimeout(queue.stop(), STOP_LIMIT_MS).catch(() => {
      log.warn('[TaskRuntime] Not every run has ended in time')
    })
    log.info('Task runtime stopped')
  }

  return {
    registerDelegatedRunExecutor: parts.dispatcher.registerDelegatedRunExecutor,

    async startTaskRuntime() {
      const { available, override } = parts.resolveRoutineHosting()
      if (!available) {
        log.info('Task runtime not started: 例行工作只在云端工作台运行（本机版不执行，存量职责保留）')
        return false
      }
      if (isRunning) return true
      if (override) {
        log.warn('Task runtime started on desktop_local via KAVRO_LOCAL_ROUTINES（仅供本地开发）')
      }
      const begun = begin()
      beginning = begun.catch(() => {})
      for (const workspace of await begun) await register(workspace)
      if (isRunning) {
        endArchive = needs.memory.startRoutineArchive({
          listWorkspaces: () => [...registered.values()].map(({ workspace }) => workspace),
        })
      }
      log.info(`Task runtime started: ${registered.size} workspaces, executor=session, scheduler=kernel`)
      return true
    },

    stopTaskRuntime,

    async registerTaskWorkspace(projectName) {
      removed.delete(projectName)
      if (isRunning) await register(await resolveWorkspace(projectName))
    },

    async removeTaskWorkspace({ projectName, workspacePath, isArchived = false, isRenamed = false }) {
      const reason = isArchived ? WORKSPACE_ARCHIVED : WORKSPACE_REMOVED
      const known = registered.get(projectName)
      removed.add(projectName)
      try {
        if (known) {
          registered.delete(projectName)
          known.stopWatching()
          await parts.clearWorkspace(known.workspace)
        }
        if (isRenamed) {
          queue.postpone(projectName)
          await queue.settled(projectName)
        } else if (parts.hasRunStore(workspacePath)) {
          await endRuns(projectName, getRunStore(workspacePath), reason)
        } else {
          queue.abandon(projectName)
          await withTimeout(queue.settled(projectName), END_LIMIT_MS)
        }
      } catch (error) {
        log.warn('[TaskRuntime] A workspace goes with runs in it:', workspacePath, messageOf(error))
      } finally {
        parts.releaseRunStore(workspacePath)
      }
    },

    async reloadWorkspaceTasks(projectName) {
      await parts.loadWorkspaceTasks(await resolveRegistered(projectName))
    },

    async enqueueTaskRun({ projectName, taskId, triggerType = 'manual', force = triggerType === 'manual' }) {
      const workspace = await resolveRegistered(projectName)
      const task = findTaskById(await parts.loadTasksConfig(workspace.workspacePath), taskId)
      if (!task) throw taskNotFound(taskId)
      const triggered = parts.triggerRoutineRun({ workspace, task, triggerType, force })
      if (triggered.outcome !== 'skipped') return triggered.run
      const { run, blockingRunId } = triggered
      throw new AppError(
        'ROUTINE_ALREADY_RUNNING',
        `该 routine 已有运行中的执行（${blockingRunId}），按 overlapPolicy=skip 跳过本次触发`,
        { statusCode: 409, details: { run } },
      )
    },

    async startAwaitingTaskRun(name) {
      await resolveRegistered(name.projectName)
      const { workspace, store, run } = await findRun(name)
      const task = findTaskById(await parts.loadTasksConfig(workspace.workspacePath), run.task_id ?? '')
      const isWaiting = run.status === 'awaiting_approval'
      if (task && isWaiting && !parts.isConfirmed(task)) {
        const fingerprint = parts.fingerprintOf(task)
        if (!store.wasAskedAbout(run.id, fingerprint)) {
          store.noteAsked(run.id, fingerprint)
          throw definitionChanged()
        }
      }
      if (!store.markQueued(run.id)) throw notAwaitingApproval(run.status)
      store.appendEvent(run.id, 'queued', 'approval-granted')
      if (task) await parts.confirmRoutine(task)
      enqueue(workspace, run)
      metrics.incrementMetric('task.run.queued', { workspaceId: workspace.workspaceId, trigger: 'approval' })
      return { status: 'queued' }
    },

    async skipAwaitingTaskRun({ reason, ...name }) {
      const { workspace, store, run } = await findRun(name)
      if (!store.markSkipped(run.id, reason || '用户跳过本次履职')) throw notAwaitingApproval(run.status)
      store.appendEvent(run.id, 'skipped', 'user-skipped')
      metrics.incrementMetric('task.run.skipped', { workspaceId: workspace.workspaceId, reason: 'user' })
      return { status: 'skipped' }
    },

    async cancelTaskRun({ reason, ...name }) {
      const { store, run } = await findRun(name)
      return cancelRun(store, run.id, reason)
    },

    async cancelRoutineRuns() {
      for (const { workspacePath } of [...registered.values()].map(({ workspace }) => workspace)) {
        if (!parts.hasRunStore(workspacePath)) continue
        try {
          const store = getRunStore(workspacePath)
          // Whatever waits goes first, or it would begin in the place of what is running.
          for (const run of [...store.listRunsByStatus('queued'), ...store.listRunsByStatus('running')]) {
            if (run.trigger_type !== 'delegated') await cancelRun(store, run.id, 'installation-released')
          }
        } catch (error) {
          log.warn('[TaskRuntime] Runs of the last owner may go on:', workspacePath, messageOf(error))
        }
      }
    },

    async enqueueDelegatedRun({ projectName, runId, timeoutSec = null }) {
      const workspace = await resolveRegistered(projectName)
      const { workspaceId, workspacePath } = workspace
      const store = getRunStore(workspacePath)
      if (!store.getRun(runId)) {
        store.inTransaction(() => {
          store.createRun({ id: runId, workspaceId, triggerType: 'delegated', timeoutSec })
          store.appendEvent(runId, 'queued', 'delegated-work')
        })
        metrics.incrementMetric('task.run.queued', { workspaceId, trigger: 'delegated' })
      }
      const run = store.getRun(runId)!
      if (run.trigger_type !== 'delegated') throw new Error(`Run ${runId} is not a delegated run`)
      if (run.status === 'queued') enqueue(workspace, run)
      return store.getRun(runId)!
    },
  }
}

const workspaceOf = ({ id, name, fullPath }: { id: string; name: string; fullPath: string }) => ({
  workspaceId: id,
  projectName: name,
  workspacePath: fullPath,
})
