/*
 * Decides whether a tool call may run, by passing it through a fixed chain of checks. The factory
 * takes the danger analysis, the path scope and the impact lookup, and returns a function that
 * keeps no state between calls. That function normalizes the loose input, then applies deny rules,
 * plan mode and the tools with fixed answers, before the call is judged as shell, MCP, file or
 * other. Allow rules come last, since they may only override a judgement that is already known.
 * Moving a check changes which rule wins.
 */
import { resolve } from 'node:path'
import type { SystemToolImpact } from '../../tools/index.ts'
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
import { isProductConfirmationPreview } from '../confirmation/confirmationTokens.ts'
import {
  filePathOf,
  resolveToolPath,
  type ScopeOfTarget,
  searchedFolder,
  type ToolPlace,
} from '../paths/pathScope.ts'
import { gitEffect, isPackageInstall, isReadOnlyStatus } from '../shell/commandKinds.ts'
import { readShellCommands } from '../shell/shellCommands.ts'
import type { AnalyzeBashCommandDanger } from '../shell/shellDanger.ts'
import { byPreset, hardDeny, type PermissionCategory, type ToolRiskDecision } from './toolRiskDecision.ts'

/**
 * The loosely typed fields arrive as they were sent and are normalized or compared strictly by the
 * classifier, so a caller needs to supply only the tool name.
 */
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

interface ClassifierParts {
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
    // A relative working folder is made absolute against that of the process, which also stands in
    // when none is given.
    const place: ToolPlace = {
      workingDir: resolve(use.workingDir ?? process.cwd()),
      additionalDirectories: use.additionalDirectories ?? [],
    }
    // From here on, a null impact means that the tool isn't an MCP tool. The ?? also looks the
    // impact up when the caller passed null.
    const impact = isMcpTool(toolName) ? (use.mcpImpact ?? parts.impactOf(toolName, input)) : null

    // Deny rules come before the question and approval tools, so they can close those as well.
    if (deny.some((rule) => toolRuleMatches(rule, toolName, input, 'deny'))) {
      return { decision: 'deny', risk: 'high', reason: '命中显式 deny 覆盖规则。', source: 'override' }
    }
    // Only the literal true turns plan mode on. This returns before the allow rules are read, so
    // none of them can open a tool that the plan list leaves out.
    if (use.planMode === true && !PLAN_MODE_ALLOWED_TOOLS.includes(toolName)) {
      return byPreset('deny', 'high', '计划模式下该工具不允许执行。')
    }
    if (isQuestionTool(toolName)) {
      // Any setting other than the exact string 'deny' leaves questions allowed.
      const answer = use.interactionSettings?.askUserQuestion === 'deny' ? 'deny' : 'allow'
      return byPreset(answer, 'safe', '交互确认工具由 interactionPolicy 控制。')
    }
    if (toolName === PERMISSION_APPROVAL_TOOL) {
      return byPreset('allow', 'safe', 'PermissionApproval 是权限链路自身所需工具。')
    }
    // The call is judged even when an allow rule matches, because the source of the judgement
    // tells whether the rule may be heeded.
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
    // The optional chaining keeps two cases apart: undefined when no confirmation was passed, null
    // when a search found no plan. The gated tools treat them differently.
    if (impact) return classifyMcpTool({ input, preset, impact, plan: confirmation?.plan })
    if (SAFE_READ_TOOLS.includes(toolName) || WORKSPACE_WRITE_TOOLS.includes(toolName)) {
      return classifyFileTool(toolName, input, preset, place, parts.scopeOfTarget)
    }
    return classifyOther(toolName, preset)
  }
}

/** An allow rule lets nothing through unseen that can do harm, except where the user gave full access. */
function mayAutoAllow(toolName: string, preset: ApprovalPreset, impact: SystemToolImpact | null): boolean {
  // This comes before the preset, so even full access with a matching rule can't skip the
  // confirmation of a gated tool.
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

function classifyBash(
  command: string,
  preset: ApprovalPreset,
  workingDir: string,
  analyzeBashCommandDanger: AnalyzeBashCommandDanger,
): ToolRiskDecision {
  const profile = APPROVAL_PROFILES[preset]
  // An empty command asks before the profile is consulted, hence under full access too.
  if (command === '') return byPreset('ask', 'medium', 'Bash 命令为空或无法识别，需要确认。', 'bash-unknown')
  const danger = analyzeBashCommandDanger(command, { workingDir })
  // The hard-guard source of this denial is what later stops an allow rule from overriding it.
  if (danger.level === 'deny') {
    return hardDeny(danger.reason ?? '命令包含提权、出圈递归修改或远程脚本管道执行。')
  }
  const { commands } = readShellCommands(command, workingDir)
  // 'rm -rf build' shows the effect: it asks under auto, but full access skips this block and
  // allows it by default.
  if (profile.escalationsApply) {
    if (danger.level === 'ask') {
      const reason = danger.reason ?? '批量删除或修改工作区文件，需要确认。'
      return byPreset('ask', 'high', reason, 'bash-destructive')
    }
    if (commands.some(isPackageInstall)) {
      return byPreset('ask', 'high', '包安装会改变运行环境，需要用户确认。', 'package-install')
    }
    // There is one effect for each command in the line, so 'git commit -m x && git push' is caught
    // by its second part.
    const effects = commands.map(gitEffect)
    if (
      profile.bashGitEscalation === 'all-write' &&
      effects.some((it) => it === 'write' || it === 'outbound')
    ) {
      return byPreset('ask', 'high', 'Git 写操作需要用户确认。', 'git-write')
    }
    if (profile.bashGitEscalation === 'outbound' && effects.includes('outbound')) {
      const reason = 'Git 推送、硬重置等外发或破坏性操作需要用户确认。'
      return byPreset('ask', 'high', reason, 'git-outbound')
    }
  }
  // All parts must be read-only, and there must be at least one, as every() is true for an empty
  // list.
  if (commands.length > 0 && commands.every(isReadOnlyStatus)) {
    return byPreset(profile.bashSafeReadOnly, 'low', '识别为常见只读状态命令。')
  }
  if (profile.bashDefault === 'ask') {
    return byPreset('ask', 'medium', '未知 Bash 命令需要用户确认。', 'bash-unknown')
  }
  return preset === 'full_access'
    ? byPreset('allow', 'medium', '完全访问档位允许未命中硬保护的命令。')
    : byPreset('allow', 'low', '替我审批档位放行常规命令，仅对包安装、Git 外发与危险操作上升。')
}

function classifyFileTool(
  toolName: string,
  input: ToolInput,
  preset: ApprovalPreset,
  place: ToolPlace,
  scopeOfTarget: ScopeOfTarget,
): ToolRiskDecision {
  const writes = WORKSPACE_WRITE_TOOLS.includes(toolName)
  const target = toolName === 'Glob' ? searchedFolder(input) : filePathOf(input)
  // The scope depends on the kind of access as well as on the place: a file under the skills
  // folder may be read but not written.
  const scope = scopeOfTarget(resolveToolPath(target, place.workingDir), place, writes)
  // This allows without looking at writes, so it relies on scopeOfTarget giving 'asset' for reads
  // only.
  if (scope === 'asset') return byPreset('allow', 'low', '技能资产目录允许只读访问。')
  if (scope === 'protected') return hardDeny('目标路径命中受保护位置，必须由宿主或网关硬保护拦截。')
  // No preset is consulted here, so a path outside asks under full access too.
  if (scope === 'external') {
    return byPreset('ask', 'high', '工具目标位于工作区和附加目录之外，需要用户确认。', 'external-path')
  }
  if (!writes) return byPreset('allow', 'safe', '低风险只读工具位于允许范围内。')
  if (preset === 'auto') return byPreset('allow', 'low', '替我审批档位允许工作区内普通文件写入。')
  if (preset === 'full_access') return byPreset('allow', 'medium', '完全访问档位允许非保护路径内的文件写入。')
  return byPreset('ask', 'medium', '请求批准档位要求写入前确认。', 'workspace-write')
}

interface McpCall {
  input: ToolInput
  preset: ApprovalPreset
  impact: SystemToolImpact
  /** The plan that fits the call, or null when none does; absent when nobody has looked for it. */
  plan?: ConfirmationPlan | null | undefined
}

/**
 * The declared need for a confirmation is settled first, since it holds under every preset; the
 * profile decides only for unknown tools and for ordinary writes.
 */
function classifyMcpTool(call: McpCall): ToolRiskDecision {
  const { impact, preset } = call
  const profile = APPROVAL_PROFILES[preset]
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
  // Both conditions are needed: a read-only tool marked as high impact is handled like a write.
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
  // Only null leads here. With undefined nobody has searched for a plan, so the call goes on and
  // becomes a question.
  if (plan === null) {
    // A card would promise what no approval can bring about.
    return {
      ...byPreset('allow', 'safe', '没有可用的确认方案，先按预览执行，不会有任何改动。'),
      confirmationIdRequired: true,
      needsConfirmationPreview: true,
    }
  }
  // The plan and the tool's own exemption must agree; if either is missing, the user is asked.
  if (plan?.organizationPolicyRequired && impact.confirmationExemptReason === 'connector_policy_required') {
    return {
      ...byPreset('allow', 'low', '组织策略要求启用该连接器，无需用户确认。'),
      confirmationIdRequired: true,
      approvedBy: 'organization-policy',
    }
  }
  // The category also sets the risk: a config change or a recoverable write is 'medium', anything
  // else 'high'.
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
  // A draft reaches nobody.
  const isMail = metadata?.audit.operationFamily === 'mail'
  // Mail that needs no confirmation id falls through and gets its category from the checks below.
  if (isMail && metadata.audit.requiresConfirmationId) return 'mcp-outbound'
  // This must precede the create_delete check, or a destructive tool with that impact would be
  // labelled as creating something.
  if (metadata?.destructive) return 'mcp-high-impact'
  // What deletes says so itself, and the rest only makes something new.
  if (operationImpact === 'create_delete') return 'mcp-create'
  if (operationImpact === 'config_change') return 'mcp-config-change'
  if (metadata?.undo || plan?.recoverable) return 'mcp-reversible-write'
  return 'mcp-write'
}
