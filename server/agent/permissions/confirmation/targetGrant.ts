import type { ConfirmationContext } from './confirmationContext.ts'
import { type ConfirmationPlan, DRAFT_UPDATE_TOOL } from './confirmationPlan.ts'

/** What a grant for the rest of a session covers of a gated tool: these fields of these drafts. */
export interface ConfirmationScope {
  targets: readonly { id: string }[]
  fields: readonly string[]
}

/** The scope that a user's yes to this plan may get for the rest of the session; null where each call is asked. */
export function confirmationScopeOf(plan: ConfirmationPlan | null | undefined): ConfirmationScope | null {
  if (plan?.toolName !== DRAFT_UPDATE_TOOL || plan.requiredApprover !== 'preset') return null
  return { targets: plan.targets.map(({ id }) => ({ id })), fields: plan.changedFields }
}

/** Whether an earlier yes covers the call: the same draft, and no field that wasn't on the card then. */
export function matchesTargetGrant(
  grant: { confirmationScope?: ConfirmationScope | null | undefined } | null | undefined,
  plan: ConfirmationPlan | null | undefined,
  context: ConfirmationContext | null | undefined,
): boolean {
  const granted = grant?.confirmationScope
  const wanted = confirmationScopeOf(plan)
  if (!granted || !plan || !wanted || wanted.targets.length === 0 || !context?.interactive) return false
  const belongsToTurn =
    plan.userId === String(context.userId) &&
    plan.conversationId === context.conversationId &&
    plan.runId === context.runId
  return (
    belongsToTurn &&
    wanted.targets.every(({ id }) => granted.targets.some((target) => target.id === id)) &&
    wanted.fields.every((field) => granted.fields.includes(field))
  )
}
