import type { AppError } from '../../../base/errors.ts'
import { refusal } from './refusals.ts'

const REFUSALS = {
  ledger_disabled: [503, 'RECORDS_DISABLED', '业务记录没有开启（LEDGER_ENABLED=false）。'],
  invalid_dataset_id: [400, 'RECORDS_INVALID_DATASET_ID', '表 id 不合法（只接受小写字母数字与 . _ -）。'],
  invalid_ref: [400, 'RECORDS_INVALID_REF', '表 id 或业务键不合法。'],
  dataset_not_found: [404, 'RECORDS_DATASET_NOT_FOUND', '没有这张表。'],
  record_not_found: [404, 'RECORDS_RECORD_NOT_FOUND', '这张表里没有这条记录。'],
} as const

/** What the records layer gives as a reason, as an answer to the page. */
export function refusedFor(reason: keyof typeof REFUSALS): AppError {
  const [statusCode, code, message] = REFUSALS[reason]
  return refusal(statusCode, code, message)
}
