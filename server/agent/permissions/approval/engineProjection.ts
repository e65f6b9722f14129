import type { Tools } from '../../tools/index.ts'
import { normalizeRules, normalizeToolOverrides, type ToolRule } from './approvalOptions.ts'
import { type ApprovalPreset, DEFAULT_APPROVAL_PRESET } from './approvalPresets.ts'
import { isMcpTool, isQuestionTool, PERMISSION_APPROVAL_TOOL, SAFE_READ_TOOLS } from './toolLists.ts'

export interface EngineProjectionNeeds {
  tools: Pick<Tools, 'classifySystemMcpToolImpact' | 'listConfirmationGatedMcpToolNames'>
}

export type EnginePermissionMode = 'plan' | 'bypassPermissions' | 'default'

/** The hard guards that an engine rule can express: a second line behind the host's own. */
const CLAUDE_NATIVE_DENY_RULES: readonly string[] = Object.freeze([
  'Bash(sudo *)',
  'Bash(mkfs*)',
  'Bash(dd if=*)',
])

export function approvalPresetToClaudePermissionMode(approval: {
  approvalPreset: ApprovalPreset
  planMode?: boolean
}): EnginePermissionMode {
  if (approval.planMode === true) return 'plan'
  // Everything milder stays at the default mode, in which each open call comes to the host.
  return approval.approvalPreset === 'full_access' ? 'bypassPermissions' : 'default'
}

export function createEngineProjection(needs: EngineProjectionNeeds) {
  /**
   * The rules with which a run's tools may be approved ahead of time. The engine lets such a call through
   * without asking the host, so only what the host allows whatever the input may be among them.
   */
  function preApprovedRules(approvalPreset: ApprovalPreset, rules: readonly ToolRule[]): string[] {
    const gated = new Set(needs.tools.listConfirmationGatedMcpToolNames())
    return unique(normalizeRules([...rules]).map(toEngineRule)).filter((rule) => {
      const toolName = rule.replace(/\(.*\)$/s, '')
      if (gated.has(toolName)) return false
      if (approvalPreset === 'full_access') return true
      // The host gives the question tools their answers.
      if (isQuestionTool(toolName) || toolName === PERMISSION_APPROVAL_TOOL) return false
      if (!isMcpTool(toolName)) return SAFE_READ_TOOLS.includes(toolName)
      const impact = needs.tools.classifySystemMcpToolImpact(toolName, null)
      return impact.known && impact.operationImpact === 'read_only' && !impact.requiresConfirmation
    })
  }

  return {
    preApprovedRules,

    projectApprovalPolicyToClaude({
      approvalPreset = DEFAULT_APPROVAL_PRESET,
      planMode = false,
      toolOverrides,
    }: {
      approvalPreset?: ApprovalPreset
      planMode?: boolean
      toolOverrides?: unknown
    }) {
      const { allow, deny } = normalizeToolOverrides(toolOverrides)
      return {
        permissionMode: approvalPresetToClaudePermissionMode({ approvalPreset, planMode }),
        allowedTools: preApprovedRules(approvalPreset, allow),
        disallowedTools: unique([...deny.map(toEngineRule), ...CLAUDE_NATIVE_DENY_RULES]),
      }
    },

    /**
     * In a session that bypasses permissions the engine asks the host for nothing but what an ask rule
     * names, and a gated call needs the host for its token. Null where nothing has to be forced.
     */
    buildConfirmationGateFlagSettings({
      permissionMode = null,
      skipPermissions = false,
    }: {
      permissionMode?: string | null
      skipPermissions?: boolean
    }): { permissions: { ask: string[] } } | null {
      if (permissionMode !== 'bypassPermissions' && !skipPermissions) return null
      const ask = needs.tools.listConfirmationGatedMcpToolNames()
      return ask.length > 0 ? { permissions: { ask } } : null
    },
  }
}

const unique = (rules: readonly string[]) => [...new Set(rules)]

const toEngineRule = (rule: ToolRule) =>
  typeof rule === 'string'
    ? rule
    : rule.ruleContent
      ? `${rule.toolName || '*'}(${rule.ruleContent})`
      : (rule.toolName ?? '*')
