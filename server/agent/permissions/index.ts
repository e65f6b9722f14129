import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import type { Live } from '../live/index.ts'
import {
  type ActorScopeNeeds,
  createResolveTrustedActor,
  isMivoProject,
  type ResolveTrustedActor,
  reuseTrustedRuntimeActorContext,
  scopeTypeForActor,
} from './actors/actorScope.ts'
import {
  type ProactiveDenialNeeds,
  type ProactiveRun,
  proactiveToolDenial,
} from './actors/proactiveToolDenial.ts'
import {
  getUntrustedChannelName,
  isUntrustedExternalChannel,
  type ToolDenial,
} from './actors/untrustedChannel.ts'
import { createEngineProjection, type EngineProjectionNeeds } from './approval/engineProjection.ts'
import { createSessionPolicy } from './approval/permissionRecords.ts'
import { createPermissionAudit } from './audit/permissionAudit.ts'
import { createPermissionAuditRoutes, type PermissionAuditNeeds } from './audit/permissionAuditRoutes.ts'
import { createMcpCardLabels, type McpCardNeeds } from './cards/mcpCardLabels.ts'
import {
  type Confirmations,
  type ConfirmationsNeeds,
  createConfirmations,
} from './confirmation/confirmations.ts'
import { createEnforceLocalToolUse, type EnforceLocalToolUse } from './enforcement/enforceLocalToolUse.ts'
import { createScopeOfTarget } from './paths/pathScope.ts'
import { createRunPreflight, type RunPreflight } from './preflight/runPreflight.ts'
import { createCheckRuntimeRequirements } from './preflight/runtimeChecks.ts'
import { type ClassifyToolUse, createClassifyToolUse } from './risk/classifyToolUse.ts'
import { type PolicyMode, resolveWorkspaceRuntimePolicyMode } from './runtimePolicy/policyMode.ts'
import type { RuntimePolicyResult } from './runtimePolicy/policyResult.ts'
import { type HitContext, logWorkspaceRuntimePolicyHit } from './runtimePolicy/workspaceRuntimePolicy.ts'
import { createAnalyzeBashCommandDanger } from './shell/shellDanger.ts'

export type { TrustedActorContext } from './actors/actorScope.ts'
export type { ProactiveRun } from './actors/proactiveToolDenial.ts'
export type { ToolDenial } from './actors/untrustedChannel.ts'
export type { ToolRule } from './approval/approvalOptions.ts'
export type { ApprovalPreset } from './approval/approvalPresets.ts'
export type { createEngineProjection } from './approval/engineProjection.ts'
export type { ToolInput } from './approval/toolInput.ts'
export type { createPermissionAudit } from './audit/permissionAudit.ts'
export type { createMcpCardLabels } from './cards/mcpCardLabels.ts'
export type { ConfirmationContext } from './confirmation/confirmationContext.ts'
export type { ApprovalSource, ConfirmationPlan } from './confirmation/confirmationPlan.ts'
export type { ConfirmationExecution, ConfirmationPlans } from './confirmation/confirmationPlans.ts'
export type { Confirmations } from './confirmation/confirmations.ts'
export type { DeclareConfirmationTool } from './confirmation/confirmationTool.ts'
export type { EnforceLocalToolUse, HostDecision } from './enforcement/enforceLocalToolUse.ts'
export type { RunPreflightResult } from './preflight/runPreflight.ts'
export type { ClassifyToolUse } from './risk/classifyToolUse.ts'
export type { ToolRiskDecision } from './risk/toolRiskDecision.ts'
export type { PolicyMode } from './runtimePolicy/policyMode.ts'
export type { PolicyHit, RuntimePolicyResult } from './runtimePolicy/policyResult.ts'
export type { PolicyCircumstances } from './runtimePolicy/readRules.ts'

export type PermissionsNeeds = ActorScopeNeeds &
  ConfirmationsNeeds &
  EngineProjectionNeeds &
  McpCardNeeds &
  PermissionAuditNeeds &
  ProactiveDenialNeeds & {
    live: Pick<Live, 'isInsideRunScratchDir' | 'isWalled'>
  }

/** Functions that need nothing but their arguments. */
const pure = {
  scopeTypeForActor,
  isMivoProject,
  reuseTrustedRuntimeActorContext,
  isUntrustedExternalChannel,
  getUntrustedChannelName,
}

type Pure = typeof pure

/** What an agent may do: which calls run, which are refused, which are asked about, and how a yes is given. */
export interface Permissions
  extends Pure,
    Confirmations,
    ReturnType<typeof createEngineProjection>,
    ReturnType<typeof createMcpCardLabels>,
    ReturnType<typeof createPermissionAudit> {
  /** Judges one tool call under the preset in force. */
  classifyToolUse: ClassifyToolUse
  /** The three limits that no preset lifts. The engine's callback and its hook both ask each of them. */
  enforceLocalToolUse: EnforceLocalToolUse
  proactiveToolDenial(duty: ProactiveRun | null | undefined, toolName: string): ToolDenial | null
  resolveTrustedRuntimeActorContext: ResolveTrustedActor
  runPreflight: RunPreflight
  createSessionPolicy(
    fields: Parameters<typeof createSessionPolicy>[1],
  ): ReturnType<typeof createSessionPolicy>
  resolveWorkspaceRuntimePolicyMode(run: unknown): PolicyMode
  logWorkspaceRuntimePolicyHit(result: RuntimePolicyResult, context?: HitContext): void
  /** Behind the session check. */
  routes: FastifyPluginAsync
}

export function createPermissions(env: Environment, needs: PermissionsNeeds): Permissions {
  const analyzeBashCommandDanger = createAnalyzeBashCommandDanger({
    isInsideRunScratchDir: (path) => needs.live.isInsideRunScratchDir(path),
    isWalled: () => needs.live.isWalled(),
    workspacesRoot: env.paths.getAppHomeDir,
    homeOf: env.paths.getUserClaudeHomeDir,
    mivoDir: env.paths.getMivoDir,
  })
  const scopeOfTarget = createScopeOfTarget(env.paths)
  const resolveTrustedRuntimeActorContext = createResolveTrustedActor(env, needs)
  return {
    ...pure,
    ...createConfirmations(env, needs),
    ...createEngineProjection(needs),
    ...createMcpCardLabels(needs),
    ...createPermissionAudit(env),
    classifyToolUse: createClassifyToolUse({
      analyzeBashCommandDanger,
      scopeOfTarget,
      impactOf: (toolName, input) => needs.tools.classifySystemMcpToolImpact(toolName, input),
    }),
    enforceLocalToolUse: createEnforceLocalToolUse({
      analyzeBashCommandDanger,
      scopeOfTarget,
    }),
    proactiveToolDenial: (duty, toolName) => proactiveToolDenial(needs, duty, toolName),
    resolveTrustedRuntimeActorContext,
    runPreflight: createRunPreflight(env, {
      resolveTrustedRuntimeActorContext,
      checkRuntimeRequirements: createCheckRuntimeRequirements(env),
    }),
    createSessionPolicy: (fields) => createSessionPolicy(env.variables, fields),
    resolveWorkspaceRuntimePolicyMode: (run) => resolveWorkspaceRuntimePolicyMode(env.variables, run),
    logWorkspaceRuntimePolicyHit: (result, context) => logWorkspaceRuntimePolicyHit(env.log, result, context),
    routes: createPermissionAuditRoutes(env, needs),
  }
}
