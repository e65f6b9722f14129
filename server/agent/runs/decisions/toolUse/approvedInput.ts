import type { ApprovalSource } from '../../../permissions/confirmation/confirmationPlan.ts'
import type { ConfirmationPlans } from '../../../permissions/confirmation/confirmationPlans.ts'
import type { RunState } from '../../types.ts'
import { decisionOver } from '../errors.ts'
import type { ToolCall } from './toolCall.ts'

/** The input with which an approved call runs; a gated tool gets its confirmation here and nowhere else. */
export function buildApprovedToolInput(
  permissions: Pick<ConfirmationPlans, 'approveConfirmationPlan'>,
  run: RunState,
  call: ToolCall,
  approvedBy: ApprovalSource = 'user',
): Record<string, unknown> {
  const { toolName, input, toolOptions, risk } = call
  if (risk.needsConfirmationPreview) return previewInput(call)
  if (!risk.confirmationIdRequired) return input
  if (run.handle.isAborted() || toolOptions.signal.aborted) throw decisionOver()
  return permissions.approveConfirmationPlan({
    ...{ toolName, input, approvedBy },
    context: run.built.turnRef.confirmationContext,
    toolUseId: toolOptions.toolUseID,
  })
}

/** Lets the call only preview. One that brought a plan is told that the plan is no longer good for anything. */
function previewInput({ input, impact }: ToolCall): Record<string, unknown> {
  const { confirmationPlanId, confirmationId: _id, confirmationToken: _token, ...business } = input
  return {
    ...business,
    confirmed: false,
    ...(confirmationPlanId !== undefined && { confirmationPreviewReason: 'plan_stale' }),
    ...(impact?.metadata?.audit.confirmationMode !== 'token_only' && { dryRun: true }),
  }
}
