/*
 * Turns loosely typed request fields into approval settings and into the allow and deny lists of a
 * run. `normalizeRunOptions` picks each setting from the request or its option bag, while
 * `normalizeToolPolicy` takes a mode that is already settled and derives the lists. These come
 * from tool overrides once the policy shows one of three fields, and otherwise from the older tool
 * settings.
 */
import {
  type ApprovalOptions,
  normalizeApprovalOptions,
  normalizeRules,
  normalizeToolOverrides,
  type ToolOverrides,
  type ToolRule,
} from '../../permissions/approval/approvalOptions.ts'
import type { EnginePermissionMode } from '../../permissions/approval/engineProjection.ts'
import { fieldsOf } from './fieldsOf.ts'

/** Which tools a run may use, in the terms of the engine. */
export interface ToolPolicy extends ApprovalOptions {
  allowedTools: ToolRule[]
  disallowedTools: ToolRule[]
  permissionMode: EnginePermissionMode
  /**
   * Follows from the permission mode alone; a field of this name in the policy does not set it.
   */
  skipPermissions: boolean
  /**
   * On unless the setting is exactly false, so a missing value leaves it on.
   */
  enableMcpAutoAuth: boolean
}

/** Added to the older tool settings of a run that only plans. */
const PLAN_MODE_TOOLS = [
  ...['Read', 'Task', 'exit_plan_mode', 'TodoRead', 'TodoWrite'],
  ...['AskUserQuestion', 'askUserQuestion', 'ask_user_question', 'PermissionApproval'],
]

/** The approval settings of a request; what it says itself counts before its option bag. */
export function normalizeRunOptions(options: unknown, payload: unknown): ApprovalOptions {
  const request = fieldsOf(payload)
  const bag = fieldsOf(options)
  const modeIn = (policy: unknown) => fieldsOf(policy).permissionMode
  // With `??` just null and undefined give way to the next source. A `planMode` of false in the
  // request therefore beats true in the bag, while the text 'true' is no boolean and leaves the
  // choice to the bag.
  return normalizeApprovalOptions({
    approvalPreset: request.approvalPreset ?? bag.approvalPreset,
    planMode: typeof request.planMode === 'boolean' ? request.planMode : bag.planMode,
    permissionMode:
      request.permissionMode ??
      bag.permissionMode ??
      modeIn(request.executionPolicy) ??
      modeIn(bag.executionPolicy),
    toolsSettings: request.toolsSettings ?? bag.toolsSettings,
    toolPolicy: request.toolPolicy ?? bag.toolPolicy,
  })
}

export function normalizeToolPolicy(
  toolPolicy: unknown,
  legacyToolsSettings: unknown,
  permissionMode: EnginePermissionMode,
  { approvalPreset, planMode }: Pick<ApprovalOptions, 'approvalPreset' | 'planMode'>,
): ToolPolicy {
  const policy = fieldsOf(toolPolicy)
  const settings = fieldsOf(legacyToolsSettings)
  const { toolOverrides: merged } = normalizeApprovalOptions({
    approvalPreset,
    planMode,
    permissionMode,
    toolsSettings: settings,
    toolPolicy: policy,
  })
  const approval = {
    approvalPreset,
    planMode,
    permissionMode,
    skipPermissions: permissionMode === 'bypassPermissions',
  }

  // The three fields serve as a sign here: an empty list or `skipPermissions: false` is enough to
  // leave the older settings' lists aside. The lists below are taken from the overrides.
  if ((policy.allowedTools ?? policy.disallowedTools ?? policy.skipPermissions) !== undefined) {
    const toolOverrides = policy.toolOverrides ? normalizeToolOverrides(policy.toolOverrides) : merged
    return {
      ...approval,
      toolOverrides,
      allowedTools: toolOverrides.allow,
      disallowedTools: toolOverrides.deny,
      enableMcpAutoAuth: policy.enableMcpAutoAuth !== false,
    }
  }
  const { allow, deny } = legacyLists(settings)
  return {
    ...approval,
    toolOverrides: merged,
    allowedTools: planMode ? normalizeRules([...allow, ...PLAN_MODE_TOOLS]) : allow,
    disallowedTools: deny,
    enableMcpAutoAuth: settings.enableMcpAutoAuth !== false,
  }
}

/** A permission for each tool counts before the two lists. */
function legacyLists(settings: Readonly<Record<string, unknown>>): ToolOverrides {
  // An empty object counts as well and sets both older lists aside.
  if (!settings.toolPermissions) {
    return { allow: normalizeRules(settings.allowedTools), deny: normalizeRules(settings.disallowedTools) }
  }
  const permissions = Object.entries(fieldsOf(settings.toolPermissions))
  // With { Bash: 'allow', Read: 'ask' } Bash lands in the allow list and Read in neither.
  const toolsWith = (answer: string) =>
    normalizeRules(permissions.filter(([, permission]) => permission === answer).map(([tool]) => tool))
  return { allow: toolsWith('allow'), deny: toolsWith('deny') }
}
