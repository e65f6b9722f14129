import { isRecord } from '../../../contracts/isRecord.ts'
import {
  apiErrorStatusIn,
  classifyUpstreamFailure,
  type UpstreamFailure,
  type UpstreamFailureKind,
} from '../../../contracts/models/upstreamFailure.ts'
import { AppError } from '../../base/errors.ts'
import type {
  SDKAPIRetryMessage,
  SDKAssistantMessage,
  SDKAssistantMessageError,
  SDKMessage,
  SDKResultMessage,
} from '../live/agentSdk.ts'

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

export type ApiErrorCategory =
  | 'vision_not_supported'
  | 'answer_too_long'
  | 'context_too_long'
  | 'auth_failed'
  | 'rate_limited'
  | 'upstream_unavailable'
  | 'bad_request'

interface CategoryRule {
  category: ApiErrorCategory
  statusCodes: readonly number[]
  phrases: readonly RegExp[]
  message: string
  /** For members of an organisation that provides the AI service: they have no settings to look into. */
  memberMessage?: string
}

/** The first rule that matches decides. */
const ERROR_CATEGORIES: readonly CategoryRule[] = [
  {
    category: 'vision_not_supported',
    statusCodes: [],
    phrases: [
      /only\s+support\s+text\s+input/i,
      /does\s+not\s+support\s+image/i,
      /image\s+(?:input\s+)?(?:is\s+)?not\s+support/i,
      /unsupported\s+image/i,
      /no\s+support\s+for\s+image/i,
      /invalid\s+content\s+type.*image/is,
    ],
    message:
      '当前模型不支持图片输入。建议使用具备 OCR 能力的 MCP 工具读取图片内容，或在设置中切换支持视觉的模型后重试。注意：如果本会话此前已读入过图片，图片会保留在会话历史中，本会话的后续请求会持续失败——请开启新会话，或切换支持视觉的模型后再继续。',
  },
  {
    category: 'answer_too_long',
    statusCodes: [],
    phrases: [/output\s+token\s+(?:maximum|limit)/i, /max_output_tokens/i],
    message:
      '这次回答超过了模型一次能写的长度，后面的部分没有写完。请让它继续，或把任务分成几部分再试。已生成的文件不受影响。',
  },
  {
    category: 'context_too_long',
    statusCodes: [],
    phrases: [
      /context\s+(?:length|window|limit)/i,
      /maximum\s+context/i,
      /too\s+many\s+tokens/i,
      /(?:prompt|input)\s+is\s+too\s+long/i,
      /exceed(?:s|ed)?\s.*(?:token|length)/is,
    ],
    message:
      '当前会话内容已超过模型的上下文上限，自动整理未能解决，缩短这条消息也没有帮助。请开启新会话继续。这次请求没有执行完，已生成的文件不受影响。',
  },
  {
    category: 'auth_failed',
    statusCodes: [401, 403],
    phrases: [
      /invalid\s.*api\s*key/is,
      /unauthorized/i,
      /authentication/i,
      /permission\s+denied/i,
      /access\s+denied/i,
    ],
    message: 'AI 服务认证失败。请检查 API Key 配置是否正确、是否已过期或没有访问该模型的权限。',
    memberMessage: '企业的 AI 服务认证失败。请联系管理员。',
  },
  {
    category: 'rate_limited',
    statusCodes: [429],
    phrases: [/rate\s*limit/i, /too\s+many\s+requests/i, /quota\s+exceeded/i],
    message: 'AI 服务触发限流或配额不足，请稍后重试。',
  },
  {
    category: 'upstream_unavailable',
    statusCodes: [500, 502, 503, 504, 529],
    phrases: [
      /upstream/i,
      /overloaded/i,
      /internal\s+server\s+error/i,
      /service\s+unavailable/i,
      /bad\s+gateway/i,
    ],
    message: 'AI 上游服务暂时不可用，请稍后重试。',
  },
  {
    category: 'bad_request',
    statusCodes: [400, 422],
    phrases: [],
    message: 'AI 服务拒绝了本次请求（请求内容或参数不被当前模型支持）。请调整输入内容后重试。',
  },
]

const FALLBACK_MESSAGE = 'AI 服务调用失败，请稍后重试。'

const CATEGORY_OF_KIND: Partial<Record<UpstreamFailureKind, ApiErrorCategory>> = {
  auth: 'auth_failed',
  rate_limit: 'rate_limited',
  quota: 'rate_limited',
  overloaded: 'upstream_unavailable',
  server_error: 'upstream_unavailable',
  network: 'upstream_unavailable',
  invalid_request: 'bad_request',
}

/** What the text says counts more than what the call was classified as, and that more than its status. */
export function categorizeApiError(error: {
  text: string
  kind: UpstreamFailureKind | null
  status: number | null
}): Pick<CategoryRule, 'message' | 'memberMessage'> & { category: ApiErrorCategory | 'unknown' } {
  const { text, kind, status } = error
  const classified = kind && CATEGORY_OF_KIND[kind]
  return (
    ERROR_CATEGORIES.find(({ phrases }) => phrases.some((phrase) => phrase.test(text))) ??
    ERROR_CATEGORIES.find(({ category }) => category === classified) ??
    ERROR_CATEGORIES.find(({ statusCodes }) => status !== null && statusCodes.includes(status)) ?? {
      category: 'unknown',
      message: FALLBACK_MESSAGE,
    }
  )
}

/** What a turn remembers of a call of the AI service that failed. */
export interface UpstreamFailureSignal {
  status: number | null
  /** The agent program's own category. */
  sdkError: string | null
  text: string | null
}

/** The agent program's own limits: no call has failed when it ends a run by one of these. */
const OWN_LIMITS = /max_turns|budget|structured_output/i

/** Why a turn has failed, when the AI service is the reason: who waits for no user may then try again later. */
export function resolveUpstreamError(
  resultMessage: SDKResultMessage | null | undefined,
  signal: UpstreamFailureSignal | null | undefined,
): UpstreamFailure | null {
  // A call that failed on the way has done no harm when the turn came to a good end.
  if (resultMessage?.is_error === false) return null
  if (OWN_LIMITS.test(resultMessage?.subtype ?? '')) return null
  const answered =
    resultMessage && 'api_error_status' in resultMessage ? resultMessage.api_error_status : null
  return classifyUpstreamFailure({
    status: answered ?? signal?.status,
    sdkError: signal?.sdkError,
    text: signal?.text,
  })
}

/**
 * The agent program goes on for minutes with a key that was refused, although its process never gets another one.
 * One more attempt is left to services that stumble.
 */
export const isRefusedForGood = ({ error_status: status, attempt }: SDKAPIRetryMessage): boolean =>
  status === 401 && attempt > 1

export function createCredentialsRefused(
  { error: sdkError, error_status: status }: SDKAPIRetryMessage,
  isMember: boolean,
): {
  failure: AppError
  signal: UpstreamFailureSignal
} {
  const text = `API Error: ${status}`
  const message = normalizeAgentApiErrorText(text, isMember)!.friendlyMessage
  const failure = new AppError('AGENT_API_ERROR', message, { statusCode: 502 })
  return { failure, signal: { status, sdkError, text } }
}

const RUNTIME_LABEL = 'AI 运行时'

/** Only whole words: paths, model names, packages and identifiers are needed as they are. */
const wholeWord = (name: string, flags: string) => new RegExp(`(?<![\\w./-])(?:${name})(?![\\w-])`, flags)

/** The longest names first, or "Code" would be left standing. */
const PRODUCT_NAMES = [
  wholeWord('Claude\\s+(?:Agent\\s+SDK|Code\\s+CLI|Code|CLI)', 'gi'),
  wholeWord('Anthropic', 'g'),
  wholeWord('Claude', 'g'),
]

/** The models come from many makers: the names of the program that runs them would only mislead a reader. */
export function toUserFacingRuntimeMessage<Message>(message: Message): Message {
  if (typeof message !== 'string') return message
  return PRODUCT_NAMES.reduce<string>((text, name) => text.replace(name, RUNTIME_LABEL), message) as Message
}
