/*
 * Settles the tool calls that the engine hands over during a run. After the special case of a
 * delegated work, host enforcement comes first; then impact, confirmation plan and risk are
 * gathered into one call record. That record passes the run's limits, the workspace policy, the
 * risk and the tool settings in turn, and what none of them settles goes to a permission card. An
 * allowed call gets its final input before the decision is audited, and errors after a stop become
 * refusals that interrupt the agent.
 */
import { codeOf, messageOf } from '../../../../base/errors.ts'
import type { CanUseTool, PermissionResult } from '../../../live/agentSdk.ts'
import { type ToolDenial, untrustedToolDenial } from '../../../permissions/actors/untrustedChannel.ts'
import {
  isMcpTool,
  isQuestionTool,
  PERMISSION_APPROVAL_TOOL,
  PLAN_MODE_ALLOWED_TOOLS,
} from '../../../permissions/approval/toolLists.ts'
import { toolRuleMatches } from '../../../permissions/approval/toolRules.ts'
import type {
  ApprovalSource,
  ClassifyToolUse,
  ConfirmationPlans,
  EnforceLocalToolUse,
  HostDecision,
  ProactiveRun,
} from '../../../permissions/index.ts'
import { evaluateWorkspaceRuntimePolicy } from '../../../permissions/runtimePolicy/workspaceRuntimePolicy.ts'
import type { SystemToolImpact, Tools } from '../../../tools/index.ts'
import { mcpToolName } from '../../../tools/registry/mcpToolName.ts'
import type { RunCapabilities } from '../../request/runCapabilities.ts'
import type { InteractionSettings, RunState, ToolSettings } from '../../types.ts'
import { decisionOver } from '../errors.ts'
import { type AuditNeeds, auditToolCall } from './auditToolCall.ts'
import { denied, type Outcome } from './outcome.ts'
import type { PermissionRequests } from './permissionRequests.ts'
import type { ToolCall } from './toolCall.ts'

export type CallbackNeeds = AuditNeeds & {
  permissions: Pick<ConfirmationPlans, 'findConfirmationPlan' | 'approveConfirmationPlan'> & {
    classifyToolUse: ClassifyToolUse
    enforceLocalToolUse: EnforceLocalToolUse
    proactiveToolDenial(duty: ProactiveRun | null, toolName: string): ToolDenial | null
  }
  tools: Pick<Tools, 'classifySystemMcpToolImpact'>
}

export type RunRights = Pick<
  RunCapabilities,
  'getWorkRunCapability' | 'getProactiveRun' | 'getTakeoverRun' | 'takeoverToolDenial'
>

interface Parts extends RunRights {
  askPermission: PermissionRequests['askPermission']
}

type ToolUse = Pick<ToolCall, 'toolName' | 'input' | 'toolOptions'>

/** With these a delegated work says how it went, for which its run needs nobody's leave. */
const WORK_TOOLS = ['submit_work_outcome', 'revise_work_contract'].map((tool) =>
  mcpToolName('delegated-work', tool),
)

/** Judges the calls of a turn that the engine doesn't settle by its own rules. */
export function createPermissionCallback(needs: CallbackNeeds, parts: Parts): (run: RunState) => CanUseTool {
  return (run) => async (toolName, input, toolOptions) => {
    try {
      return await canUseTool(run, { toolName, input, toolOptions })
    } catch (error) {
      // An error goes on to the engine only while the run may still act and the error isn't an
      // abort. A single stopped call in a live run therefore rejects, while a cleared conversation
      // gets the refusal below.
      if (codeOf(error) !== 'ABORT_ERR' && run.handle.mayAct()) throw error
      // An error would let the agent go on with its next step after it was stopped.
      const { toolUseID } = toolOptions
      return { behavior: 'deny', message: messageOf(error), toolUseID, interrupt: true }
    }
  }

  async function canUseTool(run: RunState, use: ToolUse): Promise<PermissionResult> {
    const { toolName, input } = use
    const { request, built, runtime30 } = run
    // The tool's name isn't enough: without the capability of a registered work run, the call is
    // judged like any other.
    if (WORK_TOOLS.includes(toolName) && parts.getWorkRunCapability(request)) {
      return { behavior: 'allow', updatedInput: input }
    }
    // Comes before everything that could allow the call, so no preset, rule or answer of the user
    // overrides a refusal by the host.
    const host = needs.permissions.enforceLocalToolUse({
      toolName,
      input,
      workingDir: built.workingDir,
      additionalDirectories: built.options.additionalDirectories ?? null,
      runtimeChecks: runtime30.preflight?.runtimeChecks ?? null,
    })
    if (host.decision === 'deny') return createHostDenyResponse(run, use, host)

    const call = judge(run, use)
    const outcome = await decide(run, call)
    // Must stay ahead of the audit: building the input throws if the run was stopped meanwhile,
    // and then no allowance is recorded for a call that won't run.
    const result = resultOf(run, call, outcome)
    const isAllowed = outcome.decision === 'allow'
    await auditToolCall(needs, run, {
      eventType: 'permission.decided',
      toolName,
      decision: outcome.decision,
      source: outcome.source,
      reason: isAllowed ? call.risk.reason : outcome.reason,
      metadata: {
        category: call.risk.category ?? null,
        ...(!isAllowed && outcome.headless && { headless: true }),
      },
    })
    return result
  }

  function resultOf(run: RunState, call: ToolCall, outcome: Outcome): PermissionResult {
    const { toolUseID } = call.toolOptions
    // The model reads this message, so the reason has to make sense to it.
    if (outcome.decision === 'deny') return { behavior: 'deny', message: outcome.reason, toolUseID }
    const { approvedBy, updatedPermissions = [] } = outcome
    const updatedInput = buildApprovedToolInput(needs.permissions, run, call, approvedBy)
    return { behavior: 'allow', updatedInput, updatedPermissions }
  }

  // Gathers what the later steps need to know about the call, so that deciding, asking and
  // building the input all work from the same plan and risk.
  function judge(run: RunState, use: ToolUse): ToolCall {
    const { toolName, input } = use
    const { built, approvalPreset } = run
    const { toolSettings, interactionSettings, turnRef } = built
    const context = turnRef.confirmationContext
    // Null for tools that aren't MCP tools, which are then never gated by a confirmation plan.
    const impact = isMcpTool(toolName) ? needs.tools.classifySystemMcpToolImpact(toolName, input) : null
    const isGated = impact?.metadata?.audit.requiresConfirmationId === true
    // A gated call whose plan isn't found still goes on to be classified; the risk then says
    // whether it may only preview.
    const plan = isGated ? needs.permissions.findConfirmationPlan({ toolName, input, context }) : null
    const risk = needs.permissions.classifyToolUse({
      toolName,
      input,
      approvalPreset,
      interactionSettings,
      toolOverrides: toolSettings.toolOverrides,
      planMode: toolSettings.planMode,
      workingDir: built.workingDir,
      additionalDirectories: built.options.additionalDirectories ?? null,
      mcpImpact: impact,
      confirmation: { plan },
    })
    return { ...use, risk, impact, plan, context }
  }

  // The first check that refuses wins, and its source and reason are what the model and the audit
  // get. Refusals all come before the allowance, so an allowing risk can't outweigh a limit, a
  // policy or a tool setting.
  async function decide(run: RunState, call: ToolCall): Promise<Outcome> {
    const { toolName, input, risk, impact } = call
    const { toolSettings, interactionSettings } = run.built
    const limit = limitOf(run, call)
    if (limit) return denied('run-limit', limit.message)
    const policy = evaluateWorkspaceRuntimePolicy({ toolName, input, ...policyCircumstancesOf(run) })
    if (policy.matched && policy.decision === 'deny') {
      return denied('runtime-policy', `${policy.reason}\n${policy.guidance}`)
    }
    if (risk.decision === 'deny') return denied(risk.source, risk.reason)
    if (canAutoDenyTool({ toolName, input, toolSettings, interactionSettings, impact })) {
      return denied('tool-settings', '这次运行的工具设置不允许使用这个工具。')
    }
    // In that mode whatever isn't allowed ahead of time has been refused above.
    if (risk.decision === 'allow' || toolSettings.permissionMode === 'dontAsk') {
      // Names who approved, which a confirmation is later issued with; where the risk doesn't say,
      // it counts as the preset's doing.
      const approvedBy = risk.approvedBy ?? 'preset-policy'
      return { decision: 'allow', source: risk.source, approvedBy }
    }
    return parts.askPermission(run, call)
  }

  /** What the kind of run rules out whatever its preset. */
  function limitOf({ request }: RunState, { toolName, input }: ToolCall): ToolDenial | null {
    // What the request itself allows is passed along for the check of untrusted channels; the
    // first of the three limits that objects is the one reported.
    const { allowedTools } = request.toolPolicy
    return (
      needs.permissions.proactiveToolDenial(parts.getProactiveRun(request), toolName) ??
      parts.takeoverToolDenial(parts.getTakeoverRun(request), toolName) ??
      untrustedToolDenial({ run: request, allowedTools, toolName, input })
    )
  }

  async function createHostDenyResponse(
    run: RunState,
    { toolName, toolOptions }: ToolUse,
    { decision, source, reason, target }: HostDecision,
  ): Promise<PermissionResult> {
    // A blocked call never reaches `decide`, so it is audited here, under an event type of its
    // own.
    await auditToolCall(needs, run, {
      eventType: 'permission.host_blocked',
      toolName,
      decision,
      source,
      reason,
      metadata: { target: target ?? null },
    })
    const message = reason || `Tool ${toolName} is blocked by host enforcement.`
    return { behavior: 'deny', message, toolUseID: toolOptions.toolUseID }
  }
}

/** A probe of the model may have ended since the run began. */
function policyCircumstancesOf({ built }: RunState) {
  // Compared with `true`, so a server that is absent from the projection counts as not available.
  const { mcpServers } = built.runtimeToolProjection
  return {
    policyMode: built.workspaceRuntimePolicyMode,
    spreadsheetMcpAvailable: mcpServers.excel === true,
    documentMcpAvailable: mcpServers.document === true,
    modelSupportsVision: built.resolveModelVisionNow().supportsVision,
    ocrServerNames: built.ocrCapableMcpServerNames,
  }
}

/** The input with which an approved call runs; a gated tool gets its confirmation here and nowhere else. */
export function buildApprovedToolInput(
  permissions: Pick<ConfirmationPlans, 'approveConfirmationPlan'>,
  run: RunState,
  call: ToolCall,
  approvedBy: ApprovalSource = 'user',
): Record<string, unknown> {
  const { toolName, input, toolOptions, risk } = call
  // The order matters: a call that must preview first never gets to the confirmation below, even
  // if someone approved it.
  if (risk.needsConfirmationPreview) return previewInput(call)
  if (!risk.confirmationIdRequired) return input
  // The user may have taken long to answer. Checking right before the approval keeps a run or call
  // stopped meanwhile from getting a confirmation.
  if (!run.handle.mayAct() || toolOptions.signal.aborted) throw decisionOver()
  return permissions.approveConfirmationPlan({
    toolName,
    input,
    approvedBy,
    context: run.built.turnRef.confirmationContext,
    toolUseId: toolOptions.toolUseID,
  })
}

/** Lets the call only preview. One that brought a plan is told that the plan is no longer good for anything. */
function previewInput({ input, impact }: ToolCall): Record<string, unknown> {
  // Takes the confirmation fields out of the input, so that a token the model brought along
  // doesn't reach the tool. `{ name: 'quotes', dryRun: false, confirmationPlanId: 'cp_old' }`
  // becomes `name` with `confirmed: false`, the reason `plan_stale` and `dryRun: true`; the fixed
  // values come after the spread in order to win.
  const { confirmationPlanId, confirmationId: _id, confirmationToken: _token, ...business } = input
  return {
    ...business,
    confirmed: false,
    ...(confirmationPlanId !== undefined && { confirmationPreviewReason: 'plan_stale' }),
    ...(impact?.metadata?.audit.confirmationMode !== 'token_only' && { dryRun: true }),
  }
}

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
  // Calls with such an impact are never allowed by settings alone, however wide the allow rules
  // are.
  if (permissionMode === 'plan' || impact?.requiresConfirmation || impact?.highImpact) return false
  if (allowedTools.some((rule) => toolRuleMatches(rule, toolName, input, 'allow'))) return true
  if (toolSettings.enableMcpAutoAuth && isMcpTool(toolName)) return true
  // `skipPermissions` has the effect of `bypassPermissions` in the remaining modes, but `dontAsk`
  // overrides it.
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
  // Looked at before any allowance, so a call that matches both an allow and a deny rule is
  // refused.
  if (disallowedTools.some((rule) => toolRuleMatches(rule, toolName, input, 'deny'))) return true
  // Turns "not allowed" into "refused" for runs that ask nobody; `decide` relies on this when it
  // allows whatever is left in that mode.
  return permissionMode === 'dontAsk' && !canAutoAllowTool(call)
}
