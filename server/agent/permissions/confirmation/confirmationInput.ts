import { canonicalJson, contentHash } from '../../../base/data/canonicalJson.ts'
import type { ToolInput } from '../approval/toolInput.ts'

/** What a gated call says about its own confirmation; everything else is its business. */
export const CONTROL_FIELDS = [
  'dryRun',
  'confirmed',
  'confirmationId',
  'confirmationToken',
  'confirmationPlanId',
  'confirmationPreviewReason',
] as const

export function omit(input: ToolInput, names: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(input).filter(([name, value]) => value !== undefined && !names.includes(name)),
  )
}

export const businessInput = (input: ToolInput) => omit(input, CONTROL_FIELDS)

/** Two calls with the same fingerprint do the same. */
export const confirmationFingerprint = (input: ToolInput) => contentHash(businessInput(input))

const SECRET_MEMBER =
  /^(env|headers|authorization|password|secret|apiKey|api_key|confirmationToken|confirmationId)$/i

/** A copy that may be kept and shown. */
export function redactConfirmationPreview(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redactConfirmationPreview)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      SECRET_MEMBER.test(name) ? '[已隐藏]' : redactConfirmationPreview(member),
    ]),
  )
}

/** A token is for one tool, one conversation and one input; only what carries the token itself is left out. */
export function tokenBinding(toolName: string, input: unknown, conversationId: string | null): string {
  return contentHash({ conversationId, input: withoutToken(input), toolName })
}

function withoutToken(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutToken)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !/^(confirmed|confirmationId|confirmationToken)$/.test(name))
      .map(([name, member]) => [name, withoutToken(member)]),
  )
}

export const isSameValue = (one: unknown, other: unknown) => canonicalJson([one]) === canonicalJson([other])
