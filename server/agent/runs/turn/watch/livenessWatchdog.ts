import type { Log } from '../../../../base/log.ts'
import { getToolSilenceElapsedMs } from '../messages/toolActivity.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import type { FindUntoldFailure } from './untoldFailure.ts'

/**
 * Ends a run of which nothing is heard any more. A tool may take long as long as it gives signs, and a person may
 * think for as long as they like.
 */
export interface LivenessWatchdog {
  /** From the moment in which a turn goes to the agent, and again with every sign of it. */
  resetLiveness(turn: Turn): void
  stopLiveness(run: OpenRun): void
}

interface Parts {
  reports: RunReports
  closeLiveRuntimeForFailure(turn: Turn, reason: string): void
  findUntoldFailure: FindUntoldFailure
}

/** After so much silence of the model, and again after as much, its user is told that the run still waits. */
const SILENCE_NOTICE_MS = 30_000
/** A program that has given up is silent, but so is one that still tries to help itself. */
const GIVEN_UP_MS = 60_000

export function createLivenessWatchdog(
  log: Log,
  { reports, closeLiveRuntimeForFailure, findUntoldFailure }: Parts,
): LivenessWatchdog {
  const timers = new WeakMap<OpenRun, NodeJS.Timeout[]>()

  function stopLiveness(run: OpenRun): void {
    for (const timer of timers.get(run) ?? []) {
      clearTimeout(timer)
      run.handle.clearTimer(timer)
    }
  }

  function resetLiveness(turn: Turn): void {
    stopLiveness(turn)
    if (isAtRest(turn)) return
    const heardAt = Date.now()
    const started: NodeJS.Timeout[] = [
      setTimeout(() => checkSilence(turn), turn.built.livenessTimeoutMs),
      setInterval(() => lookAfterSilence(turn, heardAt, started), SILENCE_NOTICE_MS),
    ]
    for (const timer of started) turn.handle.addTimer(timer)
    timers.set(turn, started)
  }

  function lookAfterSilence(turn: Turn, heardAt: number, started: NodeJS.Timeout[]): void {
    if (isAtRest(turn) || isAtWork(turn)) return
    const silenceMs = Date.now() - heardAt
    tellSilence(turn, silenceMs)
    if (silenceMs < GIVEN_UP_MS) return
    void findUntoldFailure(turn, heardAt).then((failure) => {
      // Something may have been heard meanwhile.
      if (failure && timers.get(turn) === started && !isAtRest(turn)) giveUp(turn, failure)
    })
  }

  function giveUp(turn: Turn, { normalized, signal }: NonNullable<Awaited<ReturnType<FindUntoldFailure>>>) {
    const { marks, handle, conversationId } = turn
    log.error('[AgentDiag] The agent has failed without a word:', {
      conversationId,
      error: normalized.rawText,
    })
    marks.upstreamFailureSignal = signal
    marks.untoldApiError = normalized
    handle.markAborted()
    closeLiveRuntimeForFailure(turn, 'untold_failure')
    void handle.abort()
  }

  function tellSilence(turn: Turn, silenceMs: number): void {
    const message = `模型已经 ${Math.round(silenceMs / 1000)} 秒没有回应，仍在等待…`
    reports.emitLiveStatus(turn, message, { phase: 'model_waiting', silenceMs })
  }

  function checkSilence(turn: Turn): void {
    if (isAtRest(turn)) return
    const { activity, built } = turn
    if (!isAtWork(turn)) {
      end(turn, 'liveness_timeout', 'AI 通道响应超时，已自动终止任务。')
      return
    }
    const silenceMs = getToolSilenceElapsedMs(turn)
    if (silenceMs >= built.toolSilenceTimeoutMs) {
      end(turn, 'tool_silence_timeout', '工具执行静默超时，已自动终止任务。')
      return
    }
    const now = Date.now()
    if (now - (activity.toolSilenceNotifiedAt ?? 0) >= built.livenessTimeoutMs) {
      activity.toolSilenceNotifiedAt = now
      const message = '当前步骤仍在等待结果，正在检查执行状态'
      reports.emitStatus(turn, {
        message,
        phase: 'tool_waiting',
        can_interrupt: true,
        toolSilence: true,
        silenceMs,
      })
    }
    resetLiveness(turn)
  }

  function end(turn: Turn, reason: 'liveness_timeout' | 'tool_silence_timeout', error: string): void {
    const { activity, built, conversationId, sessionId: providerConversationRef } = turn
    const [activeTool] = activity.inFlightTools.values()
    const facts = { conversationId, providerConversationRef, lastSdkMessageAt: activity.lastSdkMessageAt }
    if (reason === 'liveness_timeout') {
      log.error('[AgentDiag] Liveness timeout - no SDK message for', built.livenessTimeoutMs, facts)
    } else {
      log.error('[AgentDiag] Tool silence timeout - no SDK tool progress for', built.toolSilenceTimeoutMs, {
        ...facts,
        activeTool: activeTool?.toolName ?? null,
        inFlight: activity.inFlightTools.size,
        lastToolProgressAt: activity.lastToolProgressAt,
      })
    }
    turn.livenessTimedOut = true
    turn.handle.markAborted()
    reports.tellPage(turn, { type: 'error', providerConversationRef, error })
    // A reused process still listens to the stop of its first turn only.
    closeLiveRuntimeForFailure(turn, reason)
    void turn.handle.abort()
  }

  return { resetLiveness, stopLiveness }
}

/** Then the model has nothing to say. */
const isAtWork = ({ activity }: OpenRun) =>
  activity.inFlightTools.size > 0 || activity.runBackgroundTasks.size > 0

const isAtRest = ({ progressRuntime, handle }: OpenRun) =>
  handle.abortController.signal.aborted || (progressRuntime?.decisions.count() ?? 0) > 0
