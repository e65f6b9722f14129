import { AppError, codeOf, messageOf } from '../../../../base/errors.ts'
import type { RecordError } from '../../../../records/datasets/index.ts'
import { MAX_IMPORT_ROWS } from '../../../../records/datasets/writes/recordWrites.ts'
import { type BuiltInTool, type ToolAnswer, toolAnswer } from '../../builtInTool.ts'
import { type CallEnd, errorAnswer } from '../frame/toolCallLog.ts'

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

/** Each says that nothing changed, so that no refusal is read as a write that was half done. */
const WRITE_REJECTION_MESSAGES: Readonly<Record<string, string>> = {
  ledger_disabled: DISABLED_REASON,
  invalid_dataset_id: '数据集 id 不合法（只接受小写字母数字与 . _ -）。本次未写入。',
  reserved_dataset_id: '`ledger.` 开头的 id 归组织台账所有，不能当数据集写。本次未写入。',
  dataset_not_found:
    '这个实例的目录里没有登记该数据集。数据集只能由技能声明产生，本工具造不出新数据集——本次未写入。',
  dataset_not_active: '该数据集已停用（deprecated），不再接受写入。本次未写入。',
  dataset_business_key_missing:
    '该数据集的声明里没有给业务键（businessKey），无法判断一行记录对应哪条业务事实。请让声明它的技能补上——本次未写入。',
  rows_required: '需要给 rows（记录数组）或 filePath（其中之一，不能都给）。本次未导入。',
  rows_empty: 'rows 是空的，没有可写的记录。本次未导入。',
  rows_too_many: `入参里直接带的行一批最多 ${MAX_IMPORT_ROWS} 行。行数更多时把它们写成一个 JSON 文件、改用 filePath 指过去，可一次导完——本次未导入。`,
  record_not_found: '按这个业务键找不到活着的记录。本次未改动。',
  business_key_required: '缺业务键。本次未改动。',
  candidate_not_found: '这个编号下没有待补记录（可能已经被采纳或丢弃了）。本次未改动。',
  business_key_taken:
    '这个编号已经有一条正式记录了，不需要再提一条待补记录。要改它就直接写这条记录——本次未改动。',
  business_key_mismatch: '采纳时不能顺手改业务键：换了编号就是另一条记录，应当另提一条待补记录。本次未改动。',
  candidate_conflict: '这个编号下还挂着一条待补记录，先把它采纳或丢弃，再写正式记录。本次未写入。',
  validation_failed: '这一批没有通过 schema 校验，**整批都没有写入**（绝不写半批）。逐条错误见 errors。',
}

/** A refusal that the model reads and acts on. Its code is completed by the name of the server. */
export const rejection = (code: string, message: string, errors: readonly RecordError[] = []): AppError =>
  new AppError(`RECORDS_${code}`, message, {
    statusCode: 400,
    ...(errors.length > 0 && { details: { errors } }),
  })

/** What the records answered to a write that they didn't take, and what there is to know besides. */
export function writeRejection(
  { reason = 'write_failed', errors }: { reason?: string; errors?: readonly RecordError[] | undefined },
  note = '',
): AppError {
  const message = WRITE_REJECTION_MESSAGES[reason] ?? `写入被拒：${reason}。本次未写入。`
  return rejection(reason.toUpperCase(), message + note, errors)
}
