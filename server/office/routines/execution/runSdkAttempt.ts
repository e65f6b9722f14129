import {
  classifyUpstreamFailure,
  describeUpstreamFailure,
  type UpstreamFailure,
} from '../../../../contracts/models/upstreamFailure.ts'
import type { RunPayload, Runs } from '../../../agent/runs/index.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Clock } from '../clock.ts'
import type { StopReason } from '../runtime/runQueue.ts'
import type { RunEventSink } from './runEventSink.ts'
import { describeToolLoop, type ToolLoopTrip, wholeNumberOf } from './toolLoopDetector.ts'

/** How one turn went: it ran out of time, it failed, it has said something, or it was stopped. */
export interface AttemptOutcome {
  timedOut: boolean
  error: AttemptError | null
  content: string | null
}

/** What a caller decides by whether, and how, to go on. */
export type AttemptError = Error & {
  upstreamFailure?: UpstreamFailure
  toolLoop?: ToolLoopTrip
  resultSubtype?: string | null
}

export interface Attempt {
  adapter: Pick<Runs, 'runCommand' | 'abortConversation'>
  sink: RunEventSink
  request: RunPayload
  /** None without it. */
  timeoutMs?: number | null
  /** That of the queue, for a run that is on it. */
  signal?: AbortSignal | undefined
}

/**
 * One turn of the agent without anybody there, which ends within its time whatever the agent does: the run would hold
 * its place in the queue for ever. Never fails, and never tries again what has begun.
 */
export type RunSdkAttempt = (attempt: Attempt) => Promise<AttemptOutcome>

const DEFAULT_ABORT_GRACE_MS = 5000
/** The rules and people of a workspace are replaced within moments. */
const UPDATING_MS = 1000

const TERMINAL_FAILURE_TEXT: Readonly<Record<string, string>> = {
  error_max_turns: '履职会话达到单次运行的轮数上限，工作没有做完',
  error_max_budget_usd: '履职会话达到单次运行的费用上限，工作没有做完',
  error_during_execution: '履职会话执行过程中出错，工作没有做完',
  error_max_structured_output_retries: '履职会话没能产出约定格式的结果',
}

const STOPPED: AttemptOutcome = { timedOut: false, error: null, content: null }

export function createRunSdkAttempt(
  { variables }: Pick<Environment, 'variables'>,
  clock: Clock,
): RunSdkAttempt {
  const graceMs = () => wholeNumberOf(variables.TASK_ABORT_GRACE_MS) ?? DEFAULT_ABORT_GRACE_MS

  return async ({ adapter, sink, request, timeoutMs = null, signal }) => {
    const { promise: left, resolve: leave } = Promise.withResolvers<void>()
    let thrown: unknown
    let timedOut = false
    let isStopping = false

    const abort = (conversationId: string | null) => {
      if (conversationId) adapter.abortConversation(conversationId).catch(() => {})
    }
    function stop(conversationId: string | null): void {
      isStopping = true
      abort(conversationId)
      const forget = clock.after(graceMs(), leave)
      void run.then(forget)
    }
    function onSignal(): void {
      const reason: StopReason = signal?.reason
      // The server ends its turns itself, and then tells people that it was the server.
      if (reason === 'server-stopping') leave()
      // Whoever stops a run ends the session that its row names, and can know of no other.
      else stop(reason === 'run-canceled' && sink.hasSession ? null : sink.conversationId)
    }
    sink.onLoopDetected = () => stop(sink.conversationId)
    // The agent would work on unseen.
    sink.onSession = (sessionId) => {
      if (isStopping || sink.isCanceled) abort(sessionId)
    }

    /** People who find their workspace being updated ask again; here nobody would. */
    async function runOnceUpdated(): Promise<void> {
      for (;;) {
        try {
          return void (await adapter.runCommand(request, sink))
        } catch (error) {
          if (codeOf(error) !== 'ORGANIZATION_UPDATING') throw error
          await new Promise<void>((resolve) => void clock.after(UPDATING_MS, resolve))
          if (isStopping || signal?.aborted) throw error
        }
      }
    }

    const run = runOnceUpdated().then(
      () => {},
      (error: unknown) => {
        thrown = error ?? new Error('run failed')
      },
    )
    const disarm =
      timeoutMs && timeoutMs > 0
        ? clock.after(timeoutMs, () => {
            timedOut = true
            stop(sink.conversationId)
          })
        : () => {}
    if (signal?.aborted) onSignal()
    else signal?.addEventListener('abort', onSignal, { once: true })
    await Promise.race([run, left])
    disarm()
    signal?.removeEventListener('abort', onSignal)

    if (signal?.aborted) return STOPPED
    if (timedOut) return { ...STOPPED, timedOut }
    return outcomeOf(sink, thrown)
  }
}

/** The first that applies; an end without a fault is none, whatever was said before. */
function outcomeOf(sink: RunEventSink, thrown: unknown): AttemptOutcome {
  const { loopTrip, streamError, aborted, exitCode, upstreamError, resultSubtype, text } = sink
  const failed = (error: AttemptError) => ({ ...STOPPED, error })
  if (loopTrip) return failed(Object.assign(new Error(describeToolLoop(loopTrip)), { toolLoop: loopTrip }))
  if (thrown !== undefined) {
    const failure = upstreamFailureOf(thrown) ?? classifyUpstreamFailure({ text: messageOf(thrown) })
    if (failure?.retryable) return failed(upstreamFailureError(failure, thrown))
    return failed(thrown instanceof Error ? thrown : new Error(messageOf(thrown)))
  }
  if (streamError) return failed(streamError)
  if (aborted) return STOPPED
  if (exitCode) {
    if (upstreamError?.retryable) return failed(upstreamFailureError(upstreamError))
    const message = TERMINAL_FAILURE_TEXT[resultSubtype ?? ''] ?? '履职会话异常结束，工作没有做完'
    return failed(Object.assign(new AppError('RUN_FAILED', message), { resultSubtype }))
  }
  if (!text) return failed(new AppError('RUN_FAILED', '履职会话结束但没有产出任何内容'))
  return { ...STOPPED, content: text }
}

/** Says what happened without a word of what the service has answered. */
function upstreamFailureError(failure: UpstreamFailure, cause?: unknown): AttemptError {
  const message = `${describeUpstreamFailure(failure)}，工作没有做完`
  return Object.assign(new AppError('AI_SERVICE_FAILED', message, { cause }), { upstreamFailure: failure })
}

const upstreamFailureOf = (error: unknown): UpstreamFailure | null =>
  isJsonObject(error) && isJsonObject(error.upstreamFailure)
    ? (error.upstreamFailure as unknown as UpstreamFailure)
    : null

/** The failure after which waiting can help; null for any other. */
export function getRetryableUpstreamFailure(error: unknown): UpstreamFailure | null {
  const failure = upstreamFailureOf(error)
  return failure?.retryable ? failure : null
}
