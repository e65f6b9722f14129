import { AppError } from '../../../../base/errors.ts'
import type { SDKMessage } from '../../../live/agentSdk.ts'
import type { BridgeImplementations } from '../../../live/index.ts'
import { FORCE_KILL_DELAY_MS } from '../../../live/processes/escalateChildTermination.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'

/** After an ordinary reply the agent program says a few milliseconds later that it has nothing left to do. */
const LIVE_BUSY_SETTLE_GRACE_MS = 300

/** So long before the end of its time a run stops what still goes on, and has ended in order by then. */
const CLOSING_MS = 2 * FORCE_KILL_DELAY_MS

export interface BackgroundDrainRun {
  handler: (message: SDKMessage) => unknown
  /** The agent's own turns ask for permission as the run does. */
  bridgeImpls: Partial<BridgeImplementations>
}

/** Lets a run listen on until the agent has no work left that the run has started. */
export type AwaitLiveBackgroundDrain = (turn: Turn, run: BackgroundDrainRun) => Promise<void>

export function createAwaitLiveBackgroundDrain(
  reports: RunReports,
  resetLiveness: (turn: Turn) => void,
): AwaitLiveBackgroundDrain {
  return async (turn, { handler, bridgeImpls }) => {
    const { live, built } = turn
    const { runtime } = live
    if (!runtime || runtime.isClosed() || runtime.isBackgroundDrained()) return
    const binding = runtime.attachBackgroundTurn({ handler, turnContext: turn, bridgeImpls })
    if (!binding) return
    let waitedMs = 0
    try {
      if (!runtime.hasBackgroundWork) {
        const settled = await runtime.waitForBackgroundDrain({ timeoutMs: LIVE_BUSY_SETTLE_GRACE_MS })
        if (settled.drained || runtime.isClosed()) return
        waitedMs = settled.waitedMs
      }
      announce(turn, runtime.backgroundTasks().length)
      const silenceMs = built.toolSilenceTimeoutMs - waitedMs
      const timeoutMs = Math.max(1, Math.min(silenceMs, timeLeftOf(turn)))
      const outcome = await runtime.waitForBackgroundDrain({ timeoutMs })
      const { drained, reason } = outcome
      waitedMs += outcome.waitedMs
      live.backgroundWait = {
        backgroundWaitMs: waitedMs,
        backgroundDrained: drained,
        ...(reason && { backgroundWaitReason: reason }),
      }
      if (reason === 'timeout' && !runtime.isClosed()) await stopAll(turn)
      reports.emitRuntimeStage(turn, 'background_wait_settled', { drained, reason, waitedMs })
    } finally {
      runtime.detachBackgroundTurn(binding)
    }
    if (turn.livenessTimedOut) {
      throw new AppError('BACKGROUND_SILENT', '后台工作静默超时，已终止', { statusCode: 504 })
    }
  }

  function announce(turn: Turn, backgroundTaskCount: number): void {
    const line =
      backgroundTaskCount > 0
        ? `后台还有 ${backgroundTaskCount} 项工作在进行，完成后再收尾`
        : '正在等后台工作收尾'
    reports.emitLiveStatus(turn, line, { phase: 'background', backgroundTaskCount })
    turn.progressRuntime?.session.dispatch('runtime', { line })
    reports.emitRuntimeStage(turn, 'background_wait_started', { backgroundTaskCount })
    resetLiveness(turn)
  }

  async function stopAll(turn: Turn): Promise<void> {
    const { live } = turn
    const { stopped, closed } = await live.runtime!.stopAllWork({ timeoutMs: FORCE_KILL_DELAY_MS })
    live.backgroundWait.backgroundStoppedOnTimeout = { count: stopped.length, closed }
    const message = '后台工作超出本轮时限，已停止'
    reports.emitStatus(turn, { message, phase: 'background', can_interrupt: false })
  }
}

/** A program that somebody has left running must not cost the run what it has done. */
function timeLeftOf({ request, startedAt }: Turn): number {
  const { timeoutMs } = request.executionPolicy
  return timeoutMs ? startedAt + timeoutMs - CLOSING_MS - Date.now() : Number.POSITIVE_INFINITY
}
