import { randomBytes } from 'node:crypto'
import type { ToolInput } from '../approval/toolInput.ts'
import { tokenBinding } from './confirmationInput.ts'

const PREVIEW =
  '这只是预览，什么都没有执行，也还没有确认卡。要执行，就在本轮用同样的参数再次调用这个工具，把 dryRun 设为 false 并带上 confirmationPlanId，系统会请用户当面确认，得到同意后才执行。这份预览只在本轮有效。确认卡出现之前，不得说确认卡已提交，也不要说事情已经办好。'

const TOKEN_ONLY =
  '这次没有执行，也还没有确认卡。要执行，就在本轮用同样的参数再次调用这个工具并带上 confirmationPlanId，系统会请用户当面确认，得到同意后才执行。这份 confirmationPlanId 只在本轮有效。确认卡出现之前，不得说确认卡已提交，也不要说事情已经办好。'

const STALE = '你带来的 confirmationPlanId 已失效，所以没有弹出确认卡，系统重新做了一次预览。'

/** Tells the agent how a gated change gets confirmed. */
export function confirmationInstruction({ tokenOnly = false, stalePlan = false } = {}): string {
  return `${stalePlan ? STALE : ''}${tokenOnly ? TOKEN_ONLY : PREVIEW}`
}

const LIFETIME_MS = 10 * 60_000

interface TokenCall {
  toolName: string
  input?: ToolInput
  conversationId?: string | null
}

/**
 * Proofs that exactly this call was approved in this conversation: short-lived, good for one use, and only
 * in memory, so that nothing approved before a restart is carried out after it.
 */
export interface ConfirmationTokens {
  createProductConfirmationToken(call: TokenCall & { ttlMs?: number }): string
  /** Whether the token is for this very call. A call that doesn't fit doesn't use it up. */
  validateProductConfirmationToken(call: TokenCall & { token: unknown; consume?: boolean }): boolean
  /** The input with which an approved call runs. */
  buildProductConfirmedInput(call: TokenCall & { input: ToolInput }): Record<string, unknown>
}

export function createConfirmationTokens(now: () => number = Date.now): ConfirmationTokens {
  const tokens = new Map<string, { binding: string; expiresAt: number }>()

  function forgetExpired(): void {
    for (const [token, { expiresAt }] of tokens) if (expiresAt <= now()) tokens.delete(token)
  }

  function createProductConfirmationToken({
    toolName,
    input = {},
    conversationId = null,
    ttlMs = LIFETIME_MS,
  }: TokenCall & { ttlMs?: number }): string {
    forgetExpired()
    const token = `pc_${randomBytes(18).toString('hex')}`
    tokens.set(token, { binding: tokenBinding(toolName, input, conversationId), expiresAt: now() + ttlMs })
    return token
  }

  return {
    createProductConfirmationToken,

    validateProductConfirmationToken({ token, toolName, input = {}, conversationId = null, consume = true }) {
      forgetExpired()
      const entry = typeof token === 'string' ? tokens.get(token) : undefined
      if (entry?.binding !== tokenBinding(toolName, input, conversationId)) return false
      if (consume) tokens.delete(String(token))
      return true
    },

    buildProductConfirmedInput({ input, ...call }) {
      const token = createProductConfirmationToken({ ...call, input })
      return { ...input, confirmed: true, confirmationId: token, confirmationToken: token }
    },
  }
}

/** A gated call only executes where it says so; without a word it previews. */
export const isProductConfirmationPreview = ({
  input,
  confirmationMode = 'dry_run',
}: {
  input: ToolInput
  confirmationMode?: string | undefined
}) => confirmationMode === 'dry_run' && input.dryRun !== false
