import type { CanUseTool } from '../../../live/agentSdk.ts'
import type { ConfirmationContext, ConfirmationPlan, ToolRiskDecision } from '../../../permissions/index.ts'
import type { SystemToolImpact } from '../../../tools/index.ts'

/** A tool call that the engine has brought to the host, with what the host thinks of it. */
export interface ToolCall {
  toolName: string
  input: Record<string, unknown>
  /** What the engine says about the call. */
  toolOptions: Parameters<CanUseTool>[2]
  risk: ToolRiskDecision
  /** Of an MCP tool: what the call does to the product. */
  impact: SystemToolImpact | null
  /** Of a gated tool: what its preview has left to be approved. */
  plan: ConfirmationPlan | null
  context: ConfirmationContext | null
}
