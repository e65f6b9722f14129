/** What kind of call a question is about; it selects the texts of the card. */
export type PermissionCategory =
  | 'external-path'
  | 'workspace-write'
  | 'bash-unknown'
  | 'bash-destructive'
  | 'package-install'
  | 'git-write'
  | 'git-outbound'
  | 'network'
  | 'engine-tool'
  | 'mcp-unknown'
  | 'mcp-config-change'
  | 'mcp-reversible-write'
  | 'mcp-write'
  | 'mcp-create'
  | 'mcp-high-impact'
  | 'mcp-outbound'

export interface ToolRiskDecision {
  decision: 'allow' | 'deny' | 'ask'
  risk: 'safe' | 'low' | 'medium' | 'high' | 'critical'
  reason: string
  /** "hard-guard" can't be changed by any preset; "override" is an explicit rule; else the preset decided. */
  source: 'hard-guard' | 'override' | 'preset'
  category?: PermissionCategory
  /** MCP tools: the call needs a confirmation token. */
  confirmationIdRequired?: boolean
  /** Gated tools: no plan fits the call, so it runs as a preview and no card is shown. */
  needsConfirmationPreview?: boolean
  /** Gated tools that are allowed without a card: in whose name the plan is approved. */
  approvedBy?: 'organization-policy'
}

export const hardDeny = (reason: string): ToolRiskDecision => ({
  decision: 'deny',
  risk: 'critical',
  reason,
  source: 'hard-guard',
})

/** A decision of the preset's baseline. */
export function byPreset(
  decision: ToolRiskDecision['decision'],
  risk: ToolRiskDecision['risk'],
  reason: string,
  category?: PermissionCategory,
): ToolRiskDecision {
  return { decision, risk, reason, source: 'preset', ...(category && { category }) }
}
