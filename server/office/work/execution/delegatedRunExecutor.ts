import { randomUUID } from 'node:crypto'
import { userWordsOf } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { describeUpstreamFailure } from '../../../../contracts/models/upstreamFailure.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { APPROVAL_PRESETS, type ApprovalPreset } from '../../../agent/permissions/approval/approvalPresets.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { inSession, type RunPayload } from '../../../agent/runs/request/runRequest.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { RunEventSink } from '../../routines/execution/runEventSink.ts'
import { type AttemptOutcome, getRetryableUpstreamFailure } from '../../routines/execution/runSdkAttempt.ts'
import { buildSummary } from '../../routines/execution/runSummary.ts'
import type { QueuedRun, Routines, RunExecutor, RunStore, RunUser, StopReason } from '../../routines/index.ts'
import { WORKSPACE_REMOVED as RUN_OF_REMOVED, WORKSPACE_ARCHIVED } from '../../routines/store/runRows.ts'
import { DELEGATED_WORK_TIMEOUT_SEC } from '../limits.ts'
import { WORKSPACE_REMOVED } from '../reports/resultCard.ts'
import { workspaceTitle } from '../reports/workNames.ts'
import type { WorkStore } from '../store/index.ts'
import { type Attempt, WORKSPACE_AWAY, type Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import { type AwayWorkspacesNeeds, isExecutorThere } from './awayWorkspaces.ts'
import { buildResourceBlocker } from './blockers.ts'
import type { ChooseSession, ChosenSession } from './chooseSession.ts'
import type { Finalizer } from './finalizer.ts'
import type { StopProof } from './stopProof.ts'
import type { UnfinishedWorks } from './unfinishedWorks.ts'
import { buildDelegatedSessionTitle } from './workPrompt.ts'
import { OPERATION_REFUSED, type WorkRuns } from './workRuns.ts'

export interface DelegatedRunExecutorNeeds extends AwayWorkspacesNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  identity: Pick<Identity, 'currentEpoch'>
  routines: Pick<
    Routines,
    | 'getRunStore'
    | 'prepareRoutineRunUser'
    | 'resolveRoutineApprovalPreset'
    | 'runSdkAttempt'
    | 'toRunUserFacingError'
  >
  runs: Pick<Runs, 'abortConversation' | 'grantWorkRunRequest' | 'registerWorkRun' | 'runCommand'>
  sessions: Pick<Sessions, 'setSessionDisplayNameIfAbsent' | 'setSessionOriginIfAbsent'>
}

interface Parts {
  store: WorkStore
  runs: WorkRuns
  ends: AttemptEnds
  chooseSession: ChooseSession
  stopProof: StopProof
  finalizer: Finalizer
  unfinished: UnfinishedWorks
}

/** Why an attempt doesn't begin. */
interface Refusal {
  /** What becomes of a work that has not begun at all. */
  to: 'failed' | 'incomplete'
  reason: string
  code: string
  message: string
}

/** One run of one work. */
interface Duty {
  run: QueuedRun
  rows: RunStore
  signal: AbortSignal
  work: Work
  attempt: Attempt
  user: RunUser
}

const EXECUTOR_NAME = 'delegated'
/** More of them tell the user nothing new. */
const MOST_REFUSALS = 10
const STOPPED: AttemptOutcome = { timedOut: false, error: null, content: null }

const isStartable = (work: Work | null): work is Work =>
  work?.phase === 'queued' || work?.phase === 'resume_queued'

/** The one that lets less happen unasked. */
export function stricterPreset(a: string, b: ApprovalPreset): ApprovalPreset {
  return APPROVAL_PRESETS.find((preset) => preset === a || preset === b) ?? b
}

/**
 * Carries out one attempt of one delegated work, as a session of the agent that nobody follows. What the run needs is
 * bound to the work before the agent begins, and nothing that has begun is ever repeated by itself. That the turn has
 * ended says nothing about the work: the finaliser judges it.
 */
export function createDelegatedRunExecutor(
  { log, metrics }: Pick<Environment, 'log' | 'metrics'>,
  needs: DelegatedRunExecutorNeeds,
  parts: Parts,
): RunExecutor {
  const { store, runs, ends, stopProof, unfinished } = parts

  async function carryOut(run: QueuedRun, signal: AbortSignal): Promise<void> {
    const rows = needs.routines.getRunStore(run.workspacePath)
    const found = store.findWorkByRunForHost(run)
    if (!found) return closeUnclaimed(rows, run.runId)
    const [user, refusal] = isStartable(found) ? await inspect(found) : [null, null]
    // The next start begins it.
    if (isServerStopping(signal)) return
    try {
      const work = take(run, rows)
      if (!work) await leave(run, rows)
      else if (refusal) await refuseWork(work, rows, refusal)
      else await attempt({ run, rows, signal, user, ...begin(work, run, rows) })
    } catch (error) {
      log.error('[DelegatedRun] an attempt has broken off:', run.runId, messageOf(error))
      rows.markFailed(run.runId, needs.routines.toRunUserFacingError(error) ?? messageOf(error))
      const work = store.findWorkByRunForHost(run)
      if (work) await unfinished.settle(work, null)
    }
  }

  function closeUnclaimed(rows: RunStore, runId: string): void {
    if (rows.markRunning(runId)) rows.markFailed(runId, '没有找到这次执行所属的工作，什么都没有做')
  }

  /** As whom it would run, and whether it may. */
  async function inspect(work: Work): Promise<[RunUser, Refusal | null]> {
    const isUnbegun = work.phase === 'queued'
    if (needs.identity.currentEpoch()?.localEpoch !== work.localEpoch) {
      return [
        null,
        refuse(
          'failed',
          'identity_changed',
          'WORK_BINDING_FAILED',
          `工作台的绑定身份已变化，这件工作没有${isUnbegun ? '执行' : '接着做'}`,
        ),
      ]
    }
    if (presetOf(work) === 'ask') {
      const next = isUnbegun ? '这件工作没有开始' : '这件工作先停在这里；换回别的档位以后，说“继续”就接着做'
      const message = `履职档位已改为“手动”，无人值守时无法得到审批，${next}`
      return [null, refuse('incomplete', 'permission_required', 'WORK_TRUST_UNSUPPORTED', message)]
    }
    try {
      const user = await needs.routines.prepareRoutineRunUser()
      if (user && String(user.userId) !== work.ownerUserId) {
        const message = `这台工作台现在属于另一个人，这件工作没有${isUnbegun ? '执行' : '接着做'}`
        return [null, refuse('failed', 'owner_changed', 'WORK_BINDING_FAILED', message)]
      }
      if (await isExecutorThere(needs, work)) return [user, null]
      const message = isUnbegun
        ? '指定的员工已不在这个空间，这件工作没有开始；需要重新安排'
        : '指定的员工已不在这个空间，这件工作先停在这里；把员工派回去以后，说“继续”就接着做'
      return [null, refuse('incomplete', 'executor_unavailable', 'WORK_EXECUTOR_MISMATCH', message)]
    } catch (error) {
      const message = needs.routines.toRunUserFacingError(error) ?? messageOf(error)
      return [null, refuse('incomplete', 'run_unavailable', codeOf(error) ?? 'RUN_UNAVAILABLE', message)]
    }
  }

  const refuse = (to: Refusal['to'], reason: string, code: string, message: string): Refusal => ({
    to,
    reason,
    code,
    message,
  })

  const presetOf = ({ approvalPreset }: Work) =>
    stricterPreset(approvalPreset, needs.routines.resolveRoutineApprovalPreset())

  /** Null when there is nothing to begin any more. */
  function take(run: QueuedRun, rows: RunStore): Work | null {
    const work = store.findWorkByRunForHost(run)
    if (!isStartable(work) || !rows.markRunning(run.runId)) return null
    rows.setExecutor(run.runId, EXECUTOR_NAME)
    return work
  }

  /** Without a pause after the run was taken, so that nobody can stop one half of it. */
  function begin({ workId }: Work, { runId }: QueuedRun, rows: RunStore): Pick<Duty, 'work' | 'attempt'> {
    const { attempt } = store.startAttempt(workId, { runId })
    rows.updateAttempts(runId, 1, 1)
    return { attempt, work: store.bindExecution(workId, { engineRunId: runId }) }
  }

  async function refuseWork(work: Work, rows: RunStore, refusal: Refusal): Promise<void> {
    const { to, reason, code, message } = refusal
    rows.markFailed(work.run!.runId, message, { errorCode: code })
    if (work.phase === 'queued' || to === 'failed') {
      ends.end(work, to, { reason, code, message })
      return
    }
    const previous = store.listBlockers(work.workId).at(-1) ?? null
    const trigger = store.getAttempt(work.workId, work.currentAttemptNo)?.trigger
    const broughtMaterial = trigger === 'supplement' || trigger === 'material_event'
    const blocker = buildResourceBlocker({ code, reason, message, broughtMaterial, previous })
    await ends.waitAgain(work, { blocker })
  }

  /** The work was stopped, or has gone on without this run; nothing may begin in its name. */
  async function leave(run: QueuedRun, rows: RunStore): Promise<void> {
    const row = rows.getRun(run.runId)
    rows.markCanceled(run.runId, 'work-moved-on')
    const work = store.findWorkByRunForHost(run)
    if (work) await unfinished.settle(work, row ?? null)
  }

  async function attempt(duty: Duty): Promise<void> {
    const { run, rows, work, signal } = duty
    const { runId } = run
    const startedAt = performance.now()
    const userId = String(duty.user?.userId ?? 'default')
    const project = await needs.catalogue.findProjectByName(run.projectName)
    const workspaceName = project && workspaceTitle(project)
    const session = await parts.chooseSession(work, duty.attempt, { userId, workspaceName })
    // By this id whoever stops the run finds its agent, also before the agent has named the session.
    const conversationId = session.resumed ?? randomUUID()
    rows.updateConversationId(runId, conversationId)

    const isBusy = session.resumed !== null && runs.isSessionActive(run.projectName, session.resumed)
    if (isBusy && session.isClaimed) return defer(duty)
    const present = store.getWorkForHost(work.workId)
    const isStopped = present?.phase !== 'running' || present.run?.runId !== runId || signal.aborted
    const end = isStopped
      ? { outcome: STOPPED, bindingError: null }
      : await converse(duty, session, conversationId)
    // The next start finds everything as it is.
    if (isServerStopping(signal)) return
    const result = await settle(duty, session, end)
    metrics.incrementMetric('work.attempt', { result })
    metrics.recordTiming('work.attempt_ms', performance.now() - startedAt, { result })
  }

  /** The agent's turn, from the prompt to its last word. */
  async function converse(duty: Duty, session: ChosenSession, conversationId: string) {
    const { run, rows, work, signal } = duty
    const { runId } = run
    let bound: string | null = null
    let bindingError: unknown = null
    const refused = new Set<string>()
    const sink = new RunEventSink({
      runStore: rows,
      runId,
      onEvent({ type, operation }) {
        bindSession()
        if (type === 'operation-refused') noteRefusal(String(operation))
      },
    })
    sink.conversationId = conversationId

    function noteRefusal(operation: string): void {
      if (refused.has(operation) || refused.size === MOST_REFUSALS) return
      refused.add(operation)
      rows.appendEvent(runId, OPERATION_REFUSED, operation)
    }

    /** An agent that works in a session of another work would write into both. */
    function bindSession(): void {
      const sessionId = sink.hasSession ? sink.conversationId : null
      if (!sessionId || sessionId === bound) return
      bound = sessionId
      try {
        const sessionMode = session.resumed ? 'resumed' : 'new'
        store.bindExecution(work.workId, { providerSessionRef: sessionId, sessionMode })
        // The conversation from which a job was claimed stays the user's own, however often the work goes on in it.
        const isUsersOwn = session.isClaimed || sessionId === work.origin.conversationId
        if (!isUsersOwn) void markSession(duty, sessionId)
      } catch (error) {
        bindingError = error
        needs.runs.abortConversation(sessionId).catch(() => {})
      }
    }

    const { workId, contractHash, ownerUserId, localEpoch, currentAttemptNo: attemptNo } = work
    const { workspaceId, projectName } = run
    const identity = { workId, contractHash, ownerUserId, localEpoch, attemptNo, workspaceId, projectName }
    const revoke = needs.runs.registerWorkRun(runId, identity)
    try {
      const request = needs.runs.grantWorkRunRequest(requestOf(duty, session, conversationId), runId)
      const timeoutSec = rows.getRun(runId)?.timeout_sec || DELEGATED_WORK_TIMEOUT_SEC
      const outcome = await needs.routines.runSdkAttempt({
        adapter: {
          abortConversation: needs.runs.abortConversation,
          runCommand(given, listener) {
            const turn = needs.runs.runCommand(given, listener)
            runs.trackAgent(runId, turn)
            return turn
          },
        },
        sink,
        request,
        timeoutMs: timeoutSec * 1000,
        signal,
      })
      // Some tools refuse by themselves, and only count it.
      if (sink.unansweredCalls > 0 && refused.size === 0) noteRefusal('需要有人在场才能做的操作')
      return { outcome, bindingError }
    } finally {
      revoke()
    }
  }

  function requestOf(
    { run, work, user }: Duty,
    { resumed, prompt }: ChosenSession,
    conversationId: string,
  ): RunPayload {
    const { runId, projectName, workspacePath } = run
    const { executor } = work.target
    return {
      command: prompt,
      userMessage: prompt,
      purpose: userWordsOf(prompt) || buildDelegatedSessionTitle(work),
      conversationId,
      userId: user?.userId ?? 'default',
      ...(user && { userContext: user.userContext }),
      projectName,
      projectPath: workspacePath,
      cwd: workspacePath,
      ...inSession(resumed),
      employeeId: executor.kind === 'employee' ? executor.employeeId : 'none',
      approvalPreset: presetOf(work),
      interactionPolicy: { askUserQuestion: 'deny' },
      clientRequestId: runId,
      runId,
      triggerType: 'delegated',
      taskIntent: 'artifact',
    }
  }

  async function markSession({ run, rows, work, user }: Duty, sessionId: string): Promise<void> {
    const userId = String(user?.userId ?? 'default')
    const { projectName, runId } = run
    const origin = { kind: 'delegated-work', workId: work.workId }
    try {
      await needs.sessions.setSessionOriginIfAbsent(projectName, sessionId, origin, userId)
      const title = buildDelegatedSessionTitle(work)
      await needs.sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId)
    } catch (error) {
      rows.appendEvent(runId, 'session-mark-error', messageOf(error) || 'mark-failed')
    }
  }

  /** The user's own turn in a claimed conversation comes first, and nobody's message waits behind this one. */
  function defer({ run, rows, work }: Duty): void {
    rows.markCanceled(run.runId, 'session-busy')
    store.deferHandover(work.workId)
  }

  /** What the end of the turn means for the run and for the work; answers which end it was. */
  async function settle(
    duty: Duty,
    session: ChosenSession,
    { outcome, bindingError }: { outcome: AttemptOutcome; bindingError: unknown },
  ): Promise<string> {
    const { run, rows, attempt } = duty
    const { runId } = run
    const { workId } = duty.work
    const work = store.getWorkForHost(workId)
    const { status, cancel_reason: cancelReason } = rows.getRun(runId) ?? {}
    const wasCanceled = status === 'canceled'

    if (
      work?.run?.runId !== runId ||
      !['running', 'attempt_stopping', 'cancel_requested'].includes(work.phase)
    ) {
      rows.markCanceled(runId, 'work-moved-on')
      return 'moved-on'
    }
    if (work.phase === 'attempt_stopping') {
      rows.markCanceled(runId, work.stopReason)
      return stopProof.watchStopProof(workId, { runId })
    }
    if (work.phase === 'running' && cancelReason === WORKSPACE_ARCHIVED) {
      await stopProof.agentHasStopped(runId)
      // The archive sends the employees away.
      const also = work.target.executor.kind === 'employee' ? '、再把员工派回去' : ''
      const message = `处理它的工作空间已经归档；放回列表${also}以后，说“继续”就接着做`
      return unfinished.finishOrWait(work, { reason: WORKSPACE_AWAY, message })
    }
    if (work.phase === 'cancel_requested' || wasCanceled) {
      const source = cancelReason === RUN_OF_REMOVED ? WORKSPACE_REMOVED : 'run_canceled'
      store.requestCancel(work, workId, { source })
      rows.markCanceled(runId, 'work-stopped')
      if (!(await stopProof.agentHasStopped(runId))) {
        log.warn('[DelegatedRun] an agent does not stop, and its work is ended:', workId, runId)
      }
      const stopping = store.getWorkForHost(workId)
      if (stopping?.phase === 'cancel_requested') ends.endStopped(stopping)
      return 'stopped'
    }

    const { error, timedOut, content } = outcome
    if (codeOf(error) === 'LIVE_SESSION_BUSY' && session.isClaimed && attempt.trigger === 'claim_handover') {
      defer(duty)
      return 'deferred'
    }
    if (codeOf(error) === 'BEING_DELETED') {
      rows.markCanceled(runId, 'session-deleted')
      const message = '它所在的会话刚刚删除，这一次没有开始；说“继续”就在新的会话里接着做'
      return unfinished.finishOrWait(work, { reason: 'session_deleted', message })
    }
    if (bindingError) {
      const message = bindingError instanceof WorkError ? bindingError.message : '执行会话没能登记，已经停下'
      rows.markFailed(runId, message, { errorCode: codeOf(bindingError) })
      ends.end(work, 'failed', { reason: 'binding_failed', code: codeOf(bindingError) ?? null, message })
      return 'binding-failed'
    }
    if (timedOut) {
      const message = '超过执行时限，工作没有做完'
      rows.markTimeout(runId, message)
      return finishOrFail(work, { reason: 'timeout', message })
    }
    if (error) {
      const message = needs.routines.toRunUserFacingError(error) ?? messageOf(error)
      const code = codeOf(error) ?? null
      rows.markFailed(runId, message, { errorCode: code })
      const failure = getRetryableUpstreamFailure(error)
      if (!failure) return finishOrFail(work, { reason: 'execution_failed', code, message })
      const told = { reason: 'upstream_unavailable', message: describeUpstreamFailure(failure) }
      return unfinished.finishOrWait(work, told)
    }
    if (content === null) {
      rows.markCanceled(runId, 'session-aborted')
      return unfinished.finishOrWait(work, { reason: 'session_aborted' })
    }
    rows.markSuccess(runId, buildSummary(content))
    store.transitionPhase(workId, { to: 'finalizing' })
    await parts.finalizer.finalizeWork(workId)
    return 'finished'
  }

  /** Whoever has handed everything in before the turn went wrong has done the work. */
  async function finishOrFail(
    work: Work,
    failure: { reason: string; code?: string | null; message: string },
  ): Promise<string> {
    if (unfinished.hasDeclared(work)) return unfinished.finishOrWait(work, failure)
    ends.end(work, 'failed', failure)
    return failure.reason
  }

  return {
    execute: (run, signal) => runs.whileCarriedOut(run.runId, () => carryOut(run, signal)),
  }
}

const isServerStopping = (signal: AbortSignal) => (signal.reason as StopReason) === 'server-stopping'
