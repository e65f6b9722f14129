import { AppError, codeOf, messageOf } from '../../../../base/errors.ts'
import { type BuiltInTool, type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { errorAnswer } from '../frame/errorAnswer.ts'
import type { CallEnd } from '../frame/toolCallLog.ts'

/** Said while the ledger is off, so that nobody takes a closed channel for an empty one. */
export const DISABLED_REASON =
  '组织的业务记录与台账通道没有启用（LEDGER_ENABLED=false）：本次没有读取，也没有写入。'

interface CallFrame {
  isOn(): boolean
  /** What the answer says besides, while the ledger is off. */
  whileOff?: Record<string, unknown>
  /** For errors that have no code of their own. */
  defaultCode: string
  /** Answers what writes the call's line into the log. */
  begin?(input: Record<string, unknown>): (end: CallEnd) => void
  /** How a call has ended that was answered. */
  endOf?(payload: Record<string, unknown>, answer: ToolAnswer): CallEnd
}

/** The tool so that each of its calls ends in an answer: the reason of a refusal is there to be acted on. */
export function answering(tool: BuiltInTool, frame: CallFrame): BuiltInTool {
  const { isOn, whileOff, defaultCode, begin, endOf } = frame
  return {
    ...tool,
    async handler(input, extra) {
      const finish = begin?.(input)
      if (!isOn()) {
        finish?.({ outcome: 'disabled' })
        return toolAnswer({ ok: true, data: { enabled: false, ...whileOff, reason: DISABLED_REASON } })
      }
      try {
        const answer = await tool.handler(input, extra)
        finish?.(endOf?.(answer.structuredContent ?? {}, answer) ?? {})
        return answer
      } catch (error) {
        const isRefusal = error instanceof AppError
        finish?.({ outcome: isRefusal ? 'rejected' : 'error', error: codeOf(error) ?? messageOf(error) })
        return errorAnswer(error, defaultCode, isRefusal ? helpOf(error) : {})
      }
    },
  }
}

/** A file of many rows can have an error in each of them. */
const MAX_ERRORS = 100

/** What a refusal says besides its reason: what is wrong with which row, or which record is meant. */
function helpOf({ details: { errors, record } = {} }: AppError): Record<string, unknown> {
  if (record) return { record }
  if (!Array.isArray(errors)) return {}
  const isCut = errors.length > MAX_ERRORS
  return { errors: errors.slice(0, MAX_ERRORS), ...(isCut && { errorCount: errors.length }) }
}
