import { AppError } from '../../base/errors.ts'

const REFUSALS = {
  invalid_request: [400, '请求的内容不对。', false],
  token_expired: [401, '登录到期了，正在重新连接。', false],
  body_revoked: [401, '这台设备已经在工作台上移除了，请重新连接。', false],
  protocol_unsupported: [400, '这个版本太旧了，请先更新应用。', false],
  capability_denied: [403, '这台设备上不能做这件事，回电脑处理。', false],
  identity_weak: [403, '还不能确认是你本人，回电脑处理。', false],
  not_found: [404, '找不到了，可能已经处理过。', false],
  rate_limited: [429, '太频繁了，等一下再试。', true],
  request_conflict: [409, '这条请求和之前的不一样，请重新说一次。', false],
  instance_busy: [503, '工作台暂时没空，稍后再试。', true],
} as const

export type RefusalCode = keyof typeof REFUSALS

/** As a body understands it: a stable code, words for its owner, and whether the same request may be tried again. */
export function refusal(code: RefusalCode): AppError {
  const [statusCode, message, retryable] = REFUSALS[code]
  return new AppError(code, message, { statusCode, details: { retryable } })
}

export const isRefusalCode = (code: unknown): code is RefusalCode =>
  typeof code === 'string' && Object.hasOwn(REFUSALS, code)
