import { isRecord } from '../../../../contracts/isRecord.ts'
import { apiErrorStatusIn, classifyUpstreamFailure } from '../../../../contracts/models/upstreamFailure.ts'
import type { SDKAssistantMessage, SDKAssistantMessageError, SDKMessage } from '../agentSdk.ts'
import { type ApiErrorCategory, categorizeApiError } from './apiErrorCategories.ts'
import { toUserFacingRuntimeMessage } from './toUserFacingRuntimeMessage.ts'
import type { UpstreamFailureSignal } from './upstreamError.ts'

const API_ERROR_MARKER = 'API Error:'
const TECHNICAL_DETAIL_MAX_CHARS = 160

/** A refused or failed call of the AI service, as a person may read it. */
export interface AgentApiError {
  category: ApiErrorCategory | 'unknown'
  statusCode: number | null
  /** The provider's own. */
  errorCode: string | null
  friendlyMessage: string
  technicalSummary: string
  /** For the log only. */
  rawText: string
}

export function containsAgentApiError(text: unknown): text is string {
  return typeof text === 'string' && text.includes(API_ERROR_MARKER)
}

/** Null for a text that tells of no failed call; it stays as it is. */
export function normalizeAgentApiErrorText(text: unknown, isMember = false): AgentApiError | null {
  return containsAgentApiError(text) ? describe(text, isMember) : null
}

/**
 * The agent program reports a failed call as if the model had said it. Answers what the page gets instead,
 * and what the run's end needs to know; null for everything that the model has really said.
 */
export function normalizeAssistantApiError(
  message: SDKMessage,
  assistantText: string,
  isMember = false,
): { normalized: AgentApiError; message: SDKAssistantMessage; signal: UpstreamFailureSignal } | null {
  if (message.type !== 'assistant') return null
  // Many of the program's reports lack the marker, and a configured older program may not classify them.
  const { error } = message
  if (!error && !assistantText.trimStart().startsWith(API_ERROR_MARKER)) return null

  const status = 'api_error_status' in message ? Number(message.api_error_status) || null : null
  const normalized = describe(assistantText, isMember, error && { error, status })
  const content = [{ type: 'text', text: normalized.friendlyMessage }]
  const inner = isRecord(message.message) ? message.message : { role: 'assistant' }
  return {
    normalized,
    message: { ...message, message: { ...inner, content } as SDKAssistantMessage['message'] },
    signal: { status: normalized.statusCode, sdkError: error ?? null, text: assistantText },
  }
}

/** What the agent program itself says about a failed call, beside its text. */
interface Report {
  error: SDKAssistantMessageError
  status: number | null
}

function describe(rawText: string, isMember: boolean, report?: Report): AgentApiError {
  const statusCode = apiErrorStatusIn(rawText) ?? report?.status ?? null
  const errorCode = memberIn(rawText, 'code', 64)
  const detail = memberIn(rawText, 'message', 300) ?? (report ? ownWordsIn(rawText) : null)
  const kind =
    report && report.error !== 'unknown'
      ? classifyUpstreamFailure({ status: statusCode, sdkError: report.error, text: rawText })?.kind
      : null
  const { category, message, memberMessage } = categorizeApiError({
    text: rawText,
    kind: kind ?? null,
    status: statusCode,
  })

  const title = statusCode === null ? 'API Error' : `API Error ${statusCode}`
  const summary = toUserFacingRuntimeMessage([title, errorCode, detail].filter(Boolean).join(' · '))
  const technicalSummary = [...summary].slice(0, TECHNICAL_DETAIL_MAX_CHARS).join('')
  const friendlyMessage = `${(isMember && memberMessage) || message}\n\n（技术详情：${technicalSummary}）`
  return { category, statusCode, errorCode, friendlyMessage, technicalSummary, rawText }
}

/** The program mostly puts what the provider has answered into a sentence of its own. */
function ownWordsIn(text: string): string | null {
  const words = text.replace(/^.*?API Error:\s*(?:\d{3}\b|Request rejected \(\d{3}\) ·)?/s, '').trim()
  return words.startsWith('{') ? null : words
}

/** The first such member of the JSON in a text that is a short plain string. */
function memberIn(text: string, name: string, maxLength: number): string | null {
  for (const [, literal = ''] of text.matchAll(
    new RegExp(`"${name}"\\s*:\\s*("(?:[^"\\\\]|\\\\.)*")`, 'g'),
  )) {
    const value = parseText(literal)
    if (value && value.length <= maxLength && !value.includes('"')) return value
  }
  return null
}

function parseText(literal: string): string {
  try {
    return JSON.parse(literal)
  } catch {
    return ''
  }
}
