/*
 * Turns a run's failure, thrown or stored, into what a person reads, trying a ready client
 * message, fixed words, AI service failures and general wording in that order.
 */
import {
  classifyUpstreamFailure,
  describeUpstreamFailure,
} from '../../../../contracts/models/upstreamFailure.ts'
import { toUserFacingRuntimeMessage } from '../../../agent/runs/agentErrors.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { INTERRUPTED } from '../store/runClaims.ts'
import type { RunRow } from '../store/runRows.ts'

/**
 * The executor matches this exact text to mark a run timed out, not failed.
 */
export const RUN_TIMEOUT = 'Run timeout'

const WORDS: Readonly<Record<string, string>> = {
  [RUN_TIMEOUT]: '超过设定的运行时长仍未完成，本次履职已停止。',
  [INTERRUPTED]: '服务器停止或重新启动，本次履职被中断，没有做完。',
}

/** Rows of earlier releases begin with it. */
const RETRY_PREFIX = /^.{0,40}?failed after \d+ attempts?\s*[:：]\s*/i

/** What a person reads of a run that went wrong; null when nothing did. */
export function toRunUserFacingError(error: unknown): string | null {
  if (error === null || error === undefined || error === '') return null
  const { clientMessage } = isJsonObject(error) ? error : {}
  if (typeof clientMessage === 'string' && clientMessage) return clientMessage
  // "Job failed after 3 attempts: Run timeout" becomes "Run timeout", which the exact lookup below
  // can find.
  const text = messageOf(error).replace(RETRY_PREFIX, '')
  // Own keys only, or a text like "constructor" would find an inherited member.
  if (Object.hasOwn(WORDS, text)) return WORDS[text]!
  const failure = text.includes('API Error') ? classifyUpstreamFailure({ text }) : null
  if (failure) return `${describeUpstreamFailure(failure)}，工作没有做完`
  return toUserFacingRuntimeMessage(text)
}

/**
 * Builds a copy; the row passed in keeps its raw text.
 */
export const presentRunRow = (row: RunRow): RunRow => ({
  ...row,
  error_message: toRunUserFacingError(row.error_message),
})
