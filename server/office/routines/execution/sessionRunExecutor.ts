import { randomUUID } from 'node:crypto'
import { markHostTurn } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { findTaskById, type Routine, versionOf } from '../../../../contracts/routines/routine.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { inSession, type RunPayload } from '../../../agent/runs/request/runRequest.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { Staff } from '../../employees/index.ts'
import { type Clock, pause } from '../clock.ts'
import type { ConfirmedRoutines } from '../definitions/confirmedRoutines.ts'
import type { RoutineMemory } from '../definitions/routineMemory.ts'
import type { TasksFile } from '../definitions/tasksFile.ts'
import { taskNotFound } from '../errors.ts'
import type { RoutineRunUser, RunUser } from '../routineRunUser.ts'
import type { RoutineTrust } from '../routineTrust.ts'
import type { QueuedRun, RunExecutor } from '../runtime/runQueue.ts'
import type { RunRow } from '../store/runRows.ts'
import type { RunStore, RunStores } from '../store/runStore.ts'
import type { RoutineOutputs, RunResult } from './routineOutputs.ts'
import type { BuildRoutinePrompt, RoutinePrompt } from './routinePrompt.ts'
import { RUN_TIMEOUT, toRunUserFacingError } from './runErrorText.ts'
import { RunEventSink } from './runEventSink.ts'
import { type AttemptError, getRetryableUpstreamFailure, type RunSdkAttempt } from './runSdkAttempt.ts'
import { buildSummary, describeRefused, markForReview, withoutReviewMark } from './runSummary.ts'
import { resolveToolLoopLimits, ToolLoopDetector, wholeNumberOf } from './toolLoopDetector.ts'

export interface SessionRunExecutorNeeds {
  employees: Pick<Staff, 'listEmployees'>
  runs: Pick<Runs, 'runCommand' | 'abortConversation' | 'projectOwnsSession'>
  sessions: Pick<Sessions, 'setSessionDisplayNameIfAbsent'>
  mail: {
    /** Tells the employee by mail, when their mailbox is connected. */
    sendRoutineFailureAlert(alert: {
      workspaceId: string
      workspacePath: string
      runId: string
      /** Null for one that was deleted meanwhile. */
      task: Routine | null
      errorMessage: string
      runStore: RunStore
    }): Promise<{ sent: boolean }>
  }
}

interface Parts
  extends Pick<RunStores, 'getRunStore'>,
    Pick<TasksFile, 'loadTasksConfig'>,
    Pick<ConfirmedRoutines, 'isConfirmed' | 'fingerprintOf'>,
    Pick<RoutineMemory, 'appendRunSummary'>,
    Pick<RoutineRunUser, 'prepareRoutineRunUser'>,
    Pick<RoutineTrust, 'resolveRoutineApprovalPreset'>,
    RoutineOutputs {
  buildRoutinePrompt: BuildRoutinePrompt
  runSdkAttempt: RunSdkAttempt
  clock: Clock
}

/** A run with everything that its attempts need. */
interface Duty extends RoutinePrompt {
  run: QueuedRun
  store: RunStore
  task: Routine
  user: RunUser
  /** Ends the run from outside. */
  signal: AbortSignal
  maxAttempts: number
  /** Of one attempt with everything that belongs to it: its sessions, and the waits between them. */
  timeoutMs: number | null
  detector: ToolLoopDetector
  /** The employee who answers for it has left the workspace, so that the agent works by nobody's rules. */
  hasLostOwner: boolean
  /** What the present attempt was not allowed to do, since nobody was there to ask. */
  refused: Set<string>
}

/** A session that is taken up again, and what it is told. */
interface Resumed {
  sessionId: string
  words: string
}

const EXECUTOR_NAME = 'session'
const DEFAULT_TIMEOUT_SEC = 3600
const OWNER_LOST = '负责它的员工已经不在这个空间，这次没有按那位员工的准则来做。请让 Oza 换一位员工负责它。'
const DEFAULT_TURN_CONTINUATIONS = 2
const DEFAULT_UPSTREAM_RETRY_DELAYS_SEC = [60, 300, 900]

// Marked, or the words would be taken for somebody's.
const UPSTREAM_CONTINUATION_PROMPT = markHostTurn(
  '刚才 AI 服务暂时中断，现在已恢复。请从中断的地方继续把这次工作做完：先确认哪些步骤已经完成，已经做过的操作不要重复。',
)
const TURNS_CONTINUATION_PROMPT = markHostTurn(
  '这次工作还没有做完。请从停下的地方继续：先确认哪些步骤已经完成，已经做过的操作不要重复，做完后给出完整结果。',
)

/** What a run has brought. */
type Words = Pick<RunResult, 'resultContent' | 'finalText'>

/** Ends the run: another attempt would fail the same way, or do something twice. */
class FinalFailure extends Error {}

/**
 * Carries out one run of a routine, as a session of the agent that nobody follows. It rides out failures of the AI
 * service in the same session, and goes on where a session has used up its turns. Only then come the routine's own
 * attempts, each of which begins anew.
 */
export function createSessionRunExecutor(
  { log, metrics, variables }: Pick<Environment, 'log' | 'metrics' | 'variables'>,
  needs: SessionRunExecutorNeeds,
  parts: Parts,
): RunExecutor {
  const { clock, getRunStore } = parts

  async function execute(run: QueuedRun, signal: AbortSignal): Promise<void> {
    const { runId, workspacePath } = run
    const store = getRunStore(workspacePath)
    const taskId = store.getRun(runId)?.task_id
    const task = findTaskById(await parts.loadTasksConfig(workspacePath), taskId ?? null)
    // An agent may have written it anew while the run waited for its turn.
    if (task && !parts.isConfirmed(task)) {
      store.noteAsked(runId, parts.fingerprintOf(task))
      if (store.markAwaitingApproval(runId))
        store.appendEvent(runId, 'awaiting-approval', 'definition-changed')
      return
    }
    // Somebody may have stopped it while it waited.
    if (!store.markRunning(runId)) return
    store.setExecutor(runId, EXECUTOR_NAME)
    const row = store.getRun(runId)!
    try {
      if (!task) throw taskNotFound(row.task_id)
      const duty = await prepare(run, row, task, store, signal)
      const words = await carryOut(duty)
      if (words) await handOut(duty, words)
    } catch (error) {
      // The next start finds the row as it is, and says that the server was stopped.
      if (isStopped(store, runId, signal)) return
      await fail(run, store, task, error)
    }
  }

  const isStopped = (store: RunStore, runId: string, signal: AbortSignal) =>
    signal.aborted || store.getRun(runId)?.status !== 'running'

  async function prepare(
    run: QueuedRun,
    row: RunRow,
    task: Routine,
    store: RunStore,
    signal: AbortSignal,
  ): Promise<Duty> {
    store.setRoutineVersion(run.runId, versionOf(task))
    const user = await parts.prepareRoutineRunUser()
    const maxAttempts = [task.retry?.maxAttempts, task.execution?.retry?.maxAttempts, row.max_attempts]
    return {
      run,
      store,
      task,
      user,
      signal,
      maxAttempts: Number(maxAttempts.find((count) => Number(count) > 0)) || 1,
      timeoutMs: timeoutOf(task, row),
      detector: new ToolLoopDetector(resolveToolLoopLimits(variables)),
      refused: new Set(),
      hasLostOwner: await isOwnerGone(task, run.projectName),
      ...(await parts.buildRoutinePrompt({ ...run, task })),
    }
  }

  async function isOwnerGone({ owner }: Routine, workspaceId: string): Promise<boolean> {
    if (owner?.type !== 'employee') return false
    const staff = await needs.employees.listEmployees({ workspaceId })
    return !staff.some(({ id }) => id === owner.id)
  }

  function timeoutOf(task: Routine, row: RunRow): number | null {
    const limits = [task.timeoutSec, task.execution?.timeoutSec, row.timeout_sec]
    const chosen = limits.find((seconds) => Number(seconds) > 0)
    const seconds = chosen ?? wholeNumberOf(variables.TASK_DEFAULT_TIMEOUT_SEC) ?? DEFAULT_TIMEOUT_SEC
    return Number(seconds) > 0 ? Number(seconds) * 1000 : null
  }

  /** The result; null when the run was stopped. */
  async function carryOut(duty: Duty): Promise<Words | null> {
    const { run, store, task, signal, maxAttempts } = duty
    const delaySec = Number(task.retry?.delaySec ?? task.execution?.retry?.delaySec) || 0
    for (let attempt = 1; ; attempt++) {
      if (isStopped(store, run.runId, signal)) return null
      store.updateAttempts(run.runId, attempt, maxAttempts)
      try {
        return await attemptOnce(duty)
      } catch (error) {
        if (error instanceof FinalFailure || attempt >= maxAttempts) throw error
        store.appendEvent(run.runId, 'retry', `${attempt + 1}/${maxAttempts}`)
        if (!(await pause(clock, delaySec * 1000, signal))) return null
      }
    }
  }

  /** One session after the other, until the work is done, fails for good or is out of time. */
  async function attemptOnce(duty: Duty): Promise<Words | null> {
    const { run, store, signal, timeoutMs } = duty
    const { runId } = run
    const startedAt = clock.elapsed()
    const timeLeft = () =>
      timeoutMs === null ? Number.POSITIVE_INFINITY : startedAt + timeoutMs - clock.elapsed()
    const delays = upstreamRetryDelaysMs(variables.TASK_UPSTREAM_RETRY_DELAYS_SEC)
    const maxContinuations =
      wholeNumberOf(variables.TASK_MAX_TURN_CONTINUATIONS) ?? DEFAULT_TURN_CONTINUATIONS
    duty.refused.clear()
    let [waits, continuations] = [0, 0]
    let resumed: Resumed | null = null

    while (!isStopped(store, runId, signal)) {
      if (timeLeft() <= 0) throw new FinalFailure(RUN_TIMEOUT)
      const { sink, ...end } = await runSegment(duty, resumed, timeLeft())
      if (isStopped(store, runId, signal)) return null
      if (end.timedOut) throw new FinalFailure(RUN_TIMEOUT)
      const { content, error } = end
      for (const operation of sink.refusedOperations) duty.refused.add(operation)
      if (content !== null) {
        const isDoubtful = duty.refused.size > 0 || duty.hasLostOwner
        const resultContent = isDoubtful ? markForReview(content) : content
        return { resultContent, finalText: withoutReviewMark(sink.finalText) }
      }
      // Somebody has opened the session and stopped it there.
      if (!error) throw new FinalFailure('本次履职的会话被中断，工作没有做完')

      if (error.toolLoop) {
        const { kind, toolName, count } = error.toolLoop
        store.appendEvent(runId, 'tool-loop', `${kind}:${toolName} x${count}`)
        throw finalFailure(error)
      }
      const failure = getRetryableUpstreamFailure(error)
      if (failure) {
        const delay = delays[waits]
        if (delay === undefined || delay >= timeLeft()) {
          throw finalFailure(error, waits > 0 ? `（已等待并重试 ${waits} 次）` : '')
        }
        waits += 1
        const wait = `${failure.kind}:${failure.status ?? ''} wait ${Math.round(delay / 1000)}s`
        store.appendEvent(runId, 'upstream-retry', `${wait} (${waits}/${delays.length})`)
        if (!(await pause(clock, delay, signal))) {
          if (signal.reason === 'run-canceled') {
            store.appendEvent(runId, 'canceled', 'canceled-during-upstream-wait')
          }
          return null
        }
        resumed = await resume(duty, sessionOf(sink, resumed), UPSTREAM_CONTINUATION_PROMPT)
      } else if (error.resultSubtype === 'error_max_turns') {
        const mayGoOn = continuations < maxContinuations
        const next: Resumed | null = mayGoOn
          ? await resume(duty, sessionOf(sink, resumed), TURNS_CONTINUATION_PROMPT)
          : null
        if (!next) throw finalFailure(error, continuations > 0 ? `（已续接 ${continuations} 次）` : '')
        resumed = next
        continuations += 1
        store.appendEvent(runId, 'turns-continuation', `${continuations}/${maxContinuations}`)
      } else {
        // A refused login is refused the next time, too.
        throw error.upstreamFailure ? finalFailure(error) : error
      }
    }
    return null
  }

  async function runSegment(duty: Duty, resumed: Resumed | null, timeLeftMs: number) {
    const { run, store, task, user, signal, detector } = duty
    const { runId, projectName } = run
    const title = titleOf(task)
    const sink = new RunEventSink({
      runStore: store,
      runId,
      loopDetector: detector,
      onSessionCreated: (sessionId) =>
        void needs.sessions
          .setSessionDisplayNameIfAbsent(projectName, sessionId, title, userIdOf(user))
          .catch((error) => log.warn('[Routines] A session stays without a title:', messageOf(error))),
    })
    // Under this id a new session can be stopped before the agent has named it.
    sink.conversationId = resumed?.sessionId ?? randomUUID()
    const timeoutMs = Number.isFinite(timeLeftMs) ? timeLeftMs : null
    const request = requestOf(duty, resumed, { conversationId: sink.conversationId, timeoutMs })
    return { sink, ...(await parts.runSdkAttempt({ adapter: needs.runs, sink, request, timeoutMs, signal })) }
  }

  function requestOf(
    duty: Duty,
    resumed: Resumed | null,
    { conversationId, timeoutMs }: { conversationId: string; timeoutMs: number | null },
  ): RunPayload {
    const { run, task, user, prompt, experienceCount } = duty
    const { runId, workspacePath, projectName } = run
    const words = resumed?.words ?? prompt
    const maxTurns = [task.execution?.maxTurns, wholeNumberOf(variables.TASK_DEFAULT_MAX_TURNS)]
    const turns = maxTurns.find((count) => Number.isInteger(count) && Number(count) > 0)
    return {
      command: words,
      userMessage: words,
      purpose: titleOf(task),
      conversationId,
      userId: user?.userId ?? 'default',
      ...(user && { userContext: user.userContext }),
      projectName,
      projectPath: workspacePath,
      cwd: workspacePath,
      ...inSession(resumed?.sessionId ?? null),
      ...(task.owner?.type === 'employee' && { employeeId: task.owner.id }),
      approvalPreset: parts.resolveRoutineApprovalPreset(task),
      interactionPolicy: { askUserQuestion: 'deny' },
      executionPolicy: timeoutMs === null ? {} : { timeoutMs },
      ...(turns && { maxTurns: turns }),
      clientRequestId: runId,
      runId,
      triggerType: 'routine',
      routineWords: task.action?.prompt ?? '',
      routineContext: {
        routineId: task.id,
        routineVersion: versionOf(task),
        runId,
        workspaceId: projectName,
        experienceCount,
      },
    }
  }

  /** Null when the agent has kept nothing of the session that has failed, so that a new one has to begin. */
  async function resume(
    { run, user }: Duty,
    sessionId: string | null,
    words: string,
  ): Promise<Resumed | null> {
    if (!sessionId) return null
    const isKept = await needs.runs
      .projectOwnsSession(run.projectName, sessionId, userIdOf(user))
      .catch(() => false)
    return isKept ? { sessionId, words } : null
  }

  /** From here on nothing is tried again: the mail may be out. */
  async function handOut({ run, store, task, refused, hasLostOwner }: Duty, words: Words): Promise<void> {
    const { runId, workspacePath, projectName } = run
    const result = { runId, workspacePath, projectName, task, runStore: store, ...words }
    const delivery = await parts.dispatchOutputs(result)
    const preset = parts.resolveRoutineApprovalPreset(task)
    const remarks = [
      ...(hasLostOwner ? [OWNER_LOST] : []),
      ...(refused.size > 0 ? [describeRefused([...refused], preset)] : []),
    ]
    const summary = buildSummary(words.resultContent, remarks.join('\n') || null)
    if (!store.markSuccess(runId, summary, { delivery })) {
      // It was stopped while its result went out.
      store.appendEvent(runId, 'terminal-conflict', store.getRun(runId)?.status)
      store.recordDelivery(runId, delivery)
      return
    }
    await remember(run, store, task, 'success', summary)
  }

  async function fail(run: QueuedRun, store: RunStore, task: Routine | null, error: unknown): Promise<void> {
    const { runId, workspaceId, workspacePath } = run
    const isTimeout = messageOf(error) === RUN_TIMEOUT
    const message = toRunUserFacingError(error) ?? RUN_TIMEOUT
    const isFirst = isTimeout ? store.markTimeout(runId, message) : store.markFailed(runId, message)
    if (!isFirst) return
    store.appendEvent(runId, 'error', message)
    log.warn(`[Routines] Run ${runId} has failed:`, messageOf(error))
    await needs.mail
      .sendRoutineFailureAlert({
        workspaceId,
        workspacePath,
        runId,
        task,
        errorMessage: message,
        runStore: store,
      })
      .catch((cause) => log.warn('[Routines] Nobody was told of a failed run:', messageOf(cause)))
    if (task) await remember(run, store, task, isTimeout ? 'timeout' : 'failed', message)
  }

  async function remember(
    { runId, workspacePath }: QueuedRun,
    store: RunStore,
    { id: taskId, name: routineName }: Routine,
    status: string,
    summary: string,
  ): Promise<void> {
    try {
      await parts.appendRunSummary(workspacePath, taskId, { status, summary, routineName })
    } catch (error) {
      store.appendEvent(runId, 'memory-write-error', messageOf(error))
      metrics.incrementMetric('task.memory.write_error', { taskId })
    }
  }

  return { execute }
}

const finalFailure = (error: AttemptError, more = '') =>
  new FinalFailure(`${toRunUserFacingError(error)}${more}`, { cause: error })

/** Where the last segment worked, or would have, had it come to that. */
const sessionOf = (sink: RunEventSink, resumed: Resumed | null): string | null =>
  sink.hasSession ? sink.conversationId : (resumed?.sessionId ?? null)

/** As lists call the sessions of a routine, and what they did. */
const titleOf = ({ name }: Routine) => `例行 · ${name}`

const userIdOf = (user: RunUser) => String(user?.userId ?? 'default')

/** After which pauses a failure of the AI service is tried again. */
export function upstreamRetryDelaysMs(value: string | undefined): number[] {
  const seconds = value?.trim() ? value.split(',').map(Number) : DEFAULT_UPSTREAM_RETRY_DELAYS_SEC
  return seconds.filter((each) => Number.isFinite(each) && each > 0).map((each) => Math.round(each * 1000))
}
