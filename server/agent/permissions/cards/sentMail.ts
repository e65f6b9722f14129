import { isJsonObject, listOf } from '../../../base/data/jsonValues.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'

export const SEND_MAIL_TOOL = 'mcp__mail__send_email'

/** The mail that a call will send, as it lies in the outbox; null for any other call. */
export function mailOfPlan(plan: ConfirmationPlan | null | undefined): Record<string, unknown> | null {
  if (plan?.toolName !== SEND_MAIL_TOOL) return null
  const { mail } = plan.summary
  return isJsonObject(mail) ? mail : null
}

export const recipientsOf = ({ to, cc }: Record<string, unknown>) => [...listOf(to), ...listOf(cc)].join('、')
