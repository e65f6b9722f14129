import { randomBytes } from 'node:crypto'
import type { ToolInput } from '../approval/toolInput.ts'
import { tokenBinding } from './confirmationInput.ts'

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
