/*
 * Decides on MCP tool calls from the impact that is declared for them. Tools that need a
 * confirmation id take their own path, where the preset plays no part and the plan settles the
 * outcome. The others ask if they declare it, and otherwise depend on whether they are known, only
 * read, or write under the current profile.
 */
import type { SystemToolImpact } from '../../tools/registry/toolImpact.ts'
import { APPROVAL_PROFILES, type ApprovalPreset } from '../approval/approvalPresets.ts'
import type { ToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { isProductConfirmationPreview } from '../confirmation/confirmationTokens.ts'
import { byPreset, type PermissionCategory, type ToolRiskDecision } from './toolRiskDecision.ts'

export interface McpCall {
  input: ToolInput
  preset: ApprovalPreset
  impact: SystemToolImpact
  /** The plan that fits the call, or null when none does; absent when nobody has looked for it. */
  plan?: ConfirmationPlan | null | undefined
}

export function classifyMcpTool(call: McpCall): ToolRiskDecision {
  const { impact, preset } = call
  const profile = APPROVAL_PROFILES[preset]
  // Gated tools leave first, so that their decision carries the confirmation fields that the plain
  // question below lacks.
  if (impact.metadata?.audit.requiresConfirmationId) return classifyGatedTool(call)
  if (impact.requiresConfirmation) {
    const reason = '该操作声明需要确认，任何档位都要由用户确认。'
    return byPreset('ask', 'high', reason, categoryOf(impact))
  }
  if (!impact.known) {
    return profile.unknownMcp === 'ask'
      ? byPreset('ask', 'medium', '未登记的扩展工具需要用户确认。', 'mcp-unknown')
      : byPreset('allow', 'medium', '当前审批档位放行未声明高影响的扩展工具。')
  }
  // A read-only operation that is marked as high impact doesn't pass here and falls to the write
  // rule.
  if (!impact.highImpact && impact.operationImpact === 'read_only') {
    return byPreset('allow', 'safe', '只读的系统工具，不会改动任何内容。')
  }
  return profile.mcpWriteSide === 'ask'
    ? byPreset('ask', 'medium', '请求批准档位要求系统工具写入前确认。', categoryOf(impact))
    : byPreset('allow', 'low', '当前审批档位放行未声明需要确认的系统工具写入。')
}

/** Gated tools never ask the preset: each execution is approved by somebody, or is no execution. */
function classifyGatedTool({ input, impact, plan }: McpCall): ToolRiskDecision {
  const confirmationMode = impact.metadata?.audit.confirmationMode
  if (isProductConfirmationPreview({ input, confirmationMode })) {
    return { ...byPreset('allow', 'safe', '预览不会执行任何改动。'), confirmationIdRequired: false }
  }
  // An undefined plan isn't caught: it means that no search took place, and the call ends as a
  // question.
  if (plan === null) {
    // A card would promise what no approval can bring about.
    return {
      ...byPreset('allow', 'safe', '没有可用的确认方案，先按预览执行，不会有任何改动。'),
      confirmationIdRequired: true,
      needsConfirmationPreview: true,
    }
  }
  // The organization's approval counts only if the impact names this exemption as well.
  if (plan?.organizationPolicyRequired && impact.confirmationExemptReason === 'connector_policy_required') {
    return {
      ...byPreset('allow', 'low', '组织策略要求启用该连接器，无需用户确认。'),
      confirmationIdRequired: true,
      approvedBy: 'organization-policy',
    }
  }
  const category = categoryOf(impact, plan)
  const isRecoverable = category === 'mcp-config-change' || category === 'mcp-reversible-write'
  return {
    ...byPreset('ask', isRecoverable ? 'medium' : 'high', '该操作需要用户确认后才会执行。', category),
    confirmationIdRequired: true,
  }
}

function categoryOf(
  { metadata, operationImpact }: SystemToolImpact,
  plan?: ConfirmationPlan,
): PermissionCategory {
  // The first match wins, so mail is outbound even when it is also destructive or can be undone.
  if (metadata?.audit.operationFamily === 'mail') return 'mcp-outbound'
  if (metadata?.destructive || operationImpact === 'create_delete') return 'mcp-high-impact'
  if (operationImpact === 'config_change') return 'mcp-config-change'
  // Without a plan, as in the calls from classifyMcpTool, only the tool's own undo makes a write
  // reversible.
  if (metadata?.undo || plan?.recoverable) return 'mcp-reversible-write'
  return 'mcp-write'
}
