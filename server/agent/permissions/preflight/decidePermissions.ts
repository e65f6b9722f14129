/*
 * Rates each capability against plan mode and the approval preset, then splits the same list by
 * the outcome. The plan-mode rule comes first, so no preset can lift its denial. The preset rules
 * follow, and what none of them catches is allowed.
 */
import {
  createPermissionDecision,
  type Decision,
  type PermissionCapability,
  type PermissionDecision,
} from '../approval/permissionRecords.ts'
import type { PreflightContext } from './preflightRequest.ts'

const CHANGING_MODES = ['write', 'delete', 'execute', 'install', 'update', 'manage']

export interface PreflightPermissions {
  grantedCapabilities: PermissionCapability[]
  missingCapabilities: PermissionCapability[]
  blockedCapabilities: PermissionCapability[]
  decisions: PermissionDecision[]
}

/** Sorts what a run needs into what its preset grants, what somebody has to allow, and what is out of question. */
export function decidePreflightPermissions(
  context: Pick<PreflightContext, 'planMode' | 'approvalPreset'>,
  capabilities: readonly PermissionCapability[],
): PreflightPermissions {
  const decisions = capabilities.map((capability) => {
    const [decision, reason] = decide(context, capability)
    return createPermissionDecision({ decision, reason, capability })
  })
  // Decisions line up with capabilities by index, so each list keeps the input order.
  const decided = (wanted: Decision) => capabilities.filter((_, at) => decisions[at]?.decision === wanted)
  return {
    grantedCapabilities: decided('allow'),
    missingCapabilities: decided('ask'),
    blockedCapabilities: decided('deny'),
    decisions,
  }
}

function decide(
  { planMode, approvalPreset }: Pick<PreflightContext, 'planMode' | 'approvalPreset'>,
  { mode, riskLevel }: PermissionCapability,
): [Decision, string] {
  // One changing mode is enough: a capability with read and write is denied whole.
  if (planMode && mode.some((kind) => CHANGING_MODES.includes(kind))) {
    return ['deny', '计划模式下不允许写入、命令执行或其他有副作用能力。']
  }
  if (approvalPreset === 'ask' && riskLevel !== 'low') {
    return ['ask', '请求批准档位要求对中高风险能力进行用户确认。']
  }
  // Medium risk passes under `auto`, so a hinted network read needs no question, while a process
  // of high risk does.
  if (approvalPreset === 'auto' && (riskLevel === 'high' || riskLevel === 'critical')) {
    return ['ask', '替我审批档位只自动放行低风险和明确安全的工作区能力。']
  }
  return ['allow', '能力满足当前审批档位的自动放行基线。']
}
