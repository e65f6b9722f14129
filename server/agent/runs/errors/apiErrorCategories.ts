/*
 * Sorts a failed call of the AI service into a category and picks the message a person reads.
 * `categorizeApiError` goes through the one rule table up to three times, by text, by kind and by
 * status, and falls back to `unknown`. The table's order matters within a pass, since its first
 * match is taken.
 */
import type { UpstreamFailureKind } from '../../../../contracts/models/upstreamFailure.ts'

export type ApiErrorCategory =
  | 'vision_not_supported'
  | 'context_too_long'
  | 'auth_failed'
  | 'rate_limited'
  | 'upstream_unavailable'
  | 'bad_request'

interface CategoryRule {
  category: ApiErrorCategory
  /**
   * Empty for a category that no status proves. The image and context rules have no kind in
   * `CATEGORY_OF_KIND` either, so just their phrases can lead to them.
   */
  statusCodes: readonly number[]
  /**
   * Kept without the `g` flag: with it, `test` would remember its position between calls and miss
   * matches.
   */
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

/**
 * A kind without an entry gives undefined, matches no rule and leaves the decision to the status.
 */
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
  // A 400 that says "prompt is too long" becomes `context_too_long` by its text, although its
  // status belongs to `bad_request`. A 529 without telling words or kind becomes
  // `upstream_unavailable`, and a bare 404 ends as `unknown`.
  return (
    ERROR_CATEGORIES.find(({ phrases }) => phrases.some((phrase) => phrase.test(text))) ??
    ERROR_CATEGORIES.find(({ category }) => category === classified) ??
    ERROR_CATEGORIES.find(({ statusCodes }) => status !== null && statusCodes.includes(status)) ?? {
      category: 'unknown',
      message: FALLBACK_MESSAGE,
    }
  )
}
