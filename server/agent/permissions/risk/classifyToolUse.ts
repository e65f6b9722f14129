import { resolve } from 'node:path'
import type { SystemToolImpact } from '../../tools/registry/toolImpact.ts'
import { normalizeToolOverrides } from '../approval/approvalOptions.ts'
import {
  APPROVAL_PROFILES,
  type ApprovalPreset,
  normalizeApprovalPreset,
} from '../approval/approvalPresets.ts'
import { commandOf, type ToolInput, toToolInput } from '../approval/toolInput.ts'
import {
  isMcpTool,
  isQuestionTool,
  NETWORK_TOOLS,
  PERMISSION_APPROVAL_TOOL,
  PLAN_MODE_ALLOWED_TOOLS,
  SAFE_READ_TOOLS,
  SHELL_TOOLS,
  WORKSPACE_WRITE_TOOLS,
} from '../approval/toolLists.ts'
import { toolRuleMatches } from '../approval/toolRules.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import type { ScopeOfTarget, ToolPlace } from '../paths/fileTarget.ts'
import type { AnalyzeBashCommandDanger } from '../shell/shellDanger.ts'
import { classifyBash } from './bashRisk.ts'
import { classifyFileTool } from './fileRisk.ts'
import { classifyMcpTool } from './mcpRisk.ts'
import { byPreset, hardDeny, type ToolRiskDecision } from './toolRiskDecision.ts'

export interface ToolUse {
  toolName: string
  input?: unknown
  approvalPreset?: unknown
  toolOverrides?: unknown
  planMode?: unknown
  workingDir?: string
  additionalDirectories?: readonly string[] | null
  interactionSettings?: { askUserQuestion?: unknown } | null
  /** MCP tools: the registry's impact of this call; looked up when it isn't given. */
  mcpImpact?: SystemToolImpact | null
  /** Gated tools: the plan that fits the call, null when none does. */
  confirmation?: { plan: ConfirmationPlan | null }
}

export interface ClassifierParts {
  analyzeBashCommandDanger: AnalyzeBashCommandDanger
  scopeOfTarget: ScopeOfTarget
  impactOf(toolName: string, input: unknown): SystemToolImpact
}

export type ClassifyToolUse = (use: ToolUse) => ToolRiskDecision

/** Judges one tool call: allow it, refuse it, or ask the user. The first rule that applies decides. */
export function createClassifyToolUse(parts: ClassifierParts): ClassifyToolUse {
  return (use) => {
    const { toolName } = use
    if (!toolName) return hardDeny('工具名称为空，无法安全判定。')
    const input = toToolInput(use.input)
    const preset = normalizeApprovalPreset(use.approvalPreset)
    const { allow, deny } = normalizeToolOverrides(use.toolOverrides)
    const place: ToolPlace = {
      workingDir: resolve(use.workingDir ?? process.cwd()),
      additionalDirectories: use.additionalDirectories ?? [],
    }
    const impact = isMcpTool(toolName) ? (use.mcpImpact ?? parts.impactOf(toolName, input)) : null

    if (deny.some((rule) => toolRuleMatches(rule, toolName, input, 'deny'))) {
      return { decision: 'deny', risk: 'high', reason: '命中显式 deny 覆盖规则。', source: 'override' }
    }
    if (use.planMode === true && !PLAN_MODE_ALLOWED_TOOLS.includes(toolName)) {
      return byPreset('deny', 'high', '计划模式下该工具不允许执行。')
    }
    if (isQuestionTool(toolName)) {
      const answer = use.interactionSettings?.askUserQuestion === 'deny' ? 'deny' : 'allow'
      return byPreset(answer, 'safe', '交互确认工具由 interactionPolicy 控制。')
    }
    if (toolName === PERMISSION_APPROVAL_TOOL) {
      return byPreset('allow', 'safe', 'PermissionApproval 是权限链路自身所需工具。')
    }
    const judged = classifyByKind(use, input, preset, place, impact)
    const isAllowed = allow.some((rule) => toolRuleMatches(rule, toolName, input, 'allow'))
    // What nobody may do, no rule allows.
    if (isAllowed && judged.source !== 'hard-guard' && mayAutoAllow(toolName, preset, impact)) {
      return { decision: 'allow', risk: 'low', reason: '命中显式 allow 覆盖规则。', source: 'override' }
    }
    return judged
  }

  function classifyByKind(
    { toolName, confirmation }: ToolUse,
    input: ToolInput,
    preset: ApprovalPreset,
    place: ToolPlace,
    impact: SystemToolImpact | null,
  ): ToolRiskDecision {
    const command = commandOf(input)
    // `Monitor` can also listen to an address.
    if (toolName === 'Bash' || (SHELL_TOOLS.includes(toolName) && command !== '')) {
      return classifyBash(command, preset, place.workingDir, parts.analyzeBashCommandDanger)
    }
    if (impact) return classifyMcpTool({ input, preset, impact, plan: confirmation?.plan })
    if (SAFE_READ_TOOLS.includes(toolName) || WORKSPACE_WRITE_TOOLS.includes(toolName)) {
      return classifyFileTool(toolName, input, preset, place, parts.scopeOfTarget)
    }
    return classifyOther(toolName, preset)
  }
}

/** An allow rule lets nothing through unseen that can do harm, except where the user gave full access. */
function mayAutoAllow(toolName: string, preset: ApprovalPreset, impact: SystemToolImpact | null): boolean {
  if (impact?.metadata?.audit.requiresConfirmationId) return false
  return preset === 'full_access' || SAFE_READ_TOOLS.includes(toolName)
}

function classifyOther(toolName: string, preset: ApprovalPreset): ToolRiskDecision {
  const profile = APPROVAL_PROFILES[preset]
  if (NETWORK_TOOLS.includes(toolName)) {
    return profile.network === 'allow'
      ? byPreset('allow', 'medium', '当前审批档位放行只读联网工具。', 'network')
      : byPreset('ask', 'medium', '请求批准档位下联网工具需要确认。', 'network')
  }
  return profile.unknownTool === 'allow'
    ? byPreset('allow', 'medium', '当前审批档位放行未命中硬保护的工具。')
    : byPreset('ask', 'medium', '未知工具默认进入权限确认。', 'engine-tool')
}
