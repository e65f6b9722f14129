import { toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'

export const APPLY_PLAYBOOK_TOOL = 'mcp__workspace-admin__apply_org_playbook'

/** The name of the playbook that a call applies, as its preview gave it; empty when nobody knows. */
export function playbookNameOf(input: unknown, plan: ConfirmationPlan | null | undefined): string {
  const summary = toToolInput(plan?.summary)
  const planned = toToolInput(toToolInput(summary.plan).summary)
  const { name } = toToolInput(summary.playbook ?? planned.playbook)
  return String(name || toToolInput(input).playbookId || '').trim()
}
