import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { SDKMessage } from '../../../live/agentSdk.ts'
import { buildOverflowRetryPrompt, COMPACT_COMMAND } from '../../options/compaction.ts'
import { throwIfRunAborted } from '../errors.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'

export interface RecoveryRun {
  originalPrompt: string
  /** One more turn of the conversation, whose messages go where those of the reply went. */
  dispatchRecoveryTurn(prompt: string): Promise<void>
  handler: (message: SDKMessage) => Promise<void>
}

/**
 * Compacts a conversation that the model refused as too long, and tries once more. The agent program does so by
 * itself only for models that it knows. True when there was another try.
 */
export type RecoverFromContextOverflow = (turn: Turn, run: RecoveryRun) => Promise<boolean>

export function createRecoverFromContextOverflow(
  log: Log,
  { emitLiveStatus }: RunReports,
  resetLiveness: (turn: Turn) => void,
): RecoverFromContextOverflow {
  const shown = { phase: 'runtime', stage: 'context_compact' }

  return async (turn, { originalPrompt, dispatchRecoveryTurn, handler }) => {
    const { overflow, marks, handle, activity, conversationId } = turn
    const { held } = overflow
    // From here on an error is shown as it comes.
    overflow.armed = false
    overflow.held = null
    if (!held || handle.isAborted()) return false
    const failed = { result: turn.finalResult, signal: marks.upstreamFailureSignal }
    const toolsRan = Object.keys(activity.toolCounts).length > 0
    const facts = { conversationId, providerConversationRef: turn.sessionId }

    overflow.boundarySeen = false
    overflow.compacting = true
    emitLiveStatus(turn, '会话内容过长，正在整理后继续…', shown)
    log.info('[AgentDiag] context overflow recovery: compacting', { ...facts, toolsRan })
    resetLiveness(turn)
    try {
      await dispatchRecoveryTurn(COMPACT_COMMAND)
    } catch (error) {
      log.warn('[AgentDiag] context overflow recovery: compact failed', { ...facts, error: messageOf(error) })
    } finally {
      overflow.compacting = false
    }
    throwIfRunAborted(turn)
    if (!overflow.boundarySeen) {
      log.warn('[AgentDiag] context overflow recovery: no compact boundary, giving up', facts)
      turn.finalResult = failed.result
      marks.upstreamFailureSignal = failed.signal
      await handler(held)
      return false
    }
    turn.finalResult = null
    marks.upstreamFailureSignal = null
    emitLiveStatus(turn, '整理完成，正在继续…', shown)
    resetLiveness(turn)
    await dispatchRecoveryTurn(buildOverflowRetryPrompt({ originalPrompt, toolsRan }))
    return true
  }
}
