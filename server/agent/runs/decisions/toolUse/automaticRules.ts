/*
 * Answers from a run's tool settings alone whether a call goes through or is refused. The two
 * checks are separate and can both be false, which leaves the call open for the caller to settle.
 * Only under `dontAsk` does the refusing check consult the allowing one, so that nothing stays
 * open there.
 */
import {
  isMcpTool,
  isQuestionTool,
  PERMISSION_APPROVAL_TOOL,
  PLAN_MODE_ALLOWED_TOOLS,
} from '../../../permissions/approval/toolLists.ts'
import { toolRuleMatches } from '../../../permissions/approval/toolRules.ts'
import type { SystemToolImpact } from '../../../tools/registry/toolImpact.ts'
import type { InteractionSettings, ToolSettings } from '../../types.ts'

interface Call {
  toolName: string
  input: unknown
  toolSettings: ToolSettings
  interactionSettings: Pick<InteractionSettings, 'askUserQuestion'>
  /** Of an MCP tool. */
  impact: SystemToolImpact | null
}

/** Whether the run's tool settings allow a call by themselves. */
export function canAutoAllowTool(call: Call): boolean {
  const { toolName, input, toolSettings, interactionSettings, impact } = call
  const { permissionMode, allowedTools } = toolSettings
  if (isQuestionTool(toolName)) return interactionSettings.askUserQuestion !== 'deny'
  if (toolName === PERMISSION_APPROVAL_TOOL) return true
  // Stands before the allow rules, so neither a matching rule nor `bypassPermissions` lets such a
  // call through by itself.
  if (permissionMode === 'plan' || impact?.requiresConfirmation || impact?.highImpact) return false
  if (allowedTools.some((rule) => toolRuleMatches(rule, toolName, input, 'allow'))) return true
  if (toolSettings.enableMcpAutoAuth && isMcpTool(toolName)) return true
  return (
    permissionMode !== 'dontAsk' && (permissionMode === 'bypassPermissions' || toolSettings.skipPermissions)
  )
}

/** Whether they rule it out. */
export function canAutoDenyTool(call: Call): boolean {
  const { toolName, input, toolSettings, interactionSettings } = call
  const { permissionMode, disallowedTools } = toolSettings
  if (isQuestionTool(toolName)) return interactionSettings.askUserQuestion === 'deny'
  if (toolName === PERMISSION_APPROVAL_TOOL) return false
  if (permissionMode === 'plan') return !PLAN_MODE_ALLOWED_TOOLS.includes(toolName)
  if (disallowedTools.some((rule) => toolRuleMatches(rule, toolName, input, 'deny'))) return true
  // With `Bash(make *)` as the only allow rule, `make all` is not refused here under `dontAsk`,
  // while `git push` matches nothing and is.
  return permissionMode === 'dontAsk' && !canAutoAllowTool(call)
}
