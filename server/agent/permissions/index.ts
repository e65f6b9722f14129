import { join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import {
  type ActorScopeNeeds,
  createResolveTrustedActor,
  DEFAULT_ACTOR_TYPE,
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
  UNTRUSTED_CHANNEL_EMAIL,
  untrustedToolDenial,
} from './actors/untrustedChannel.ts'
import {
  normalizeApprovalOptions,
  normalizePlanMode,
  normalizeToolOverrides,
} from './approval/approvalOptions.ts'
import { normalizeApprovalPreset } from './approval/approvalPresets.ts'
import {
  approvalPresetToClaudePermissionMode,
  createEngineProjection,
  type EngineProjectionNeeds,
} from './approval/engineProjection.ts'
import {
  createDefaultActorScope,
  createPermissionCapability,
  createPermissionDecision,
  createPolicyId,
  createSessionPolicy,
  detectEnvironment,
} from './approval/permissionRecords.ts'
import { isQuestionTool, PLAN_MODE_ALLOWED_TOOLS } from './approval/toolLists.ts'
import { toolRuleMatches } from './approval/toolRules.ts'
import { createPermissionAudit } from './audit/permissionAudit.ts'
import { createPermissionAuditRoutes } from './audit/permissionAuditRoutes.ts'
import {
  type PermissionAuditSummary,
  type SummaryFilter,
  summarizePermissionAudit,
} from './audit/permissionAuditSummary.ts'
import { createMcpCardLabels, type McpCardNeeds } from './cards/mcpCardLabels.ts'
import { getPermissionCardCopy, shouldRecommendSessionGrant } from './cards/permissionCards.ts'
import { buildSdkEscalation, summarizeSdkEscalationForAudit } from './cards/sdkEscalation.ts'
import {
  type Confirmations,
  type ConfirmationsNeeds,
  createConfirmations,
} from './confirmation/confirmations.ts'
import { createEnforceLocalToolUse, type EnforceLocalToolUse } from './enforcement/enforceLocalToolUse.ts'
import {
  buildLocalHostEnforcementPlan,
  extendHostEnforcementPlanForApprovedTool,
} from './enforcement/hostEnforcementPlan.ts'
import { createScopeOfTarget } from './paths/fileTarget.ts'
import { createClassifyPathScope } from './paths/pathScope.ts'
import { createRunPreflight, type RunPreflight } from './preflight/runPreflight.ts'
import { createCheckRuntimeRequirements } from './preflight/runtimeChecks.ts'
import { type ClassifyToolUse, createClassifyToolUse } from './risk/classifyToolUse.ts'
import { type PolicyMode, resolveWorkspaceRuntimePolicyMode } from './runtimePolicy/policyMode.ts'
import type { RuntimePolicyResult } from './runtimePolicy/policyResult.ts'
import {
  createWorkspaceRuntimePolicyHookOutput,
  evaluateWorkspaceRuntimePolicy,
  type HitContext,
  logWorkspaceRuntimePolicyHit,
  runtimeHintsFromPolicyResult,
} from './runtimePolicy/workspaceRuntimePolicy.ts'
import { type AnalyzeBashCommandDanger, createAnalyzeBashCommandDanger } from './shell/shellDanger.ts'

export type PermissionsNeeds = ActorScopeNeeds &
  ConfirmationsNeeds &
  EngineProjectionNeeds &
  McpCardNeeds &
  ProactiveDenialNeeds & {
    live: { isInsideRunScratchDir(path: string): boolean }
  }

/** Functions that need nothing but their arguments. */
const pure = {
  PLAN_MODE_ALLOWED_TOOLS,
  isQuestionTool,
  toolRuleMatches,
  normalizeApprovalPreset,
  normalizePlanMode,
  normalizeToolOverrides,
  normalizeApprovalOptions,
  approvalPresetToClaudePermissionMode,
  createPolicyId,
  createDefaultActorScope,
  createPermissionCapability,
  createPermissionDecision,
  getPermissionCardCopy,
  shouldRecommendSessionGrant,
  buildSdkEscalation,
  summarizeSdkEscalationForAudit,
  evaluateWorkspaceRuntimePolicy,
  createWorkspaceRuntimePolicyHookOutput,
  runtimeHintsFromPolicyResult,
  buildLocalHostEnforcementPlan,
  extendHostEnforcementPlanForApprovedTool,
  DEFAULT_ACTOR_TYPE,
  scopeTypeForActor,
  isMivoProject,
  reuseTrustedRuntimeActorContext,
  UNTRUSTED_CHANNEL_EMAIL,
  isUntrustedExternalChannel,
  getUntrustedChannelName,
  untrustedToolDenial,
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
  analyzeBashCommandDanger: AnalyzeBashCommandDanger
  /** The three limits that no preset lifts. The engine's callback and its hook both ask each of them. */
  enforceLocalToolUse: EnforceLocalToolUse
  proactiveToolDenial(duty: ProactiveRun | null | undefined, toolName: string): ToolDenial | null
  untrustedToolDenial: typeof untrustedToolDenial
  resolveTrustedRuntimeActorContext: ResolveTrustedActor
  runPreflight: RunPreflight
  /** Counts the recent audit events. */
  summarizePermissionAudit(filter: SummaryFilter): Promise<PermissionAuditSummary>
  detectEnvironment(): string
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
    hostDataDir: env.paths.getSorvaneDir,
    systemDir: env.paths.getSystemDir,
  })
  const scopeOfTarget = createScopeOfTarget(createClassifyPathScope(env.paths.getAppHomeDir))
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
    analyzeBashCommandDanger,
    enforceLocalToolUse: createEnforceLocalToolUse({
      ...{ analyzeBashCommandDanger, scopeOfTarget },
      userFolders: join(env.paths.getSystemDir(), 'users'),
    }),
    proactiveToolDenial: (duty, toolName) => proactiveToolDenial(needs, duty, toolName),
    resolveTrustedRuntimeActorContext,
    runPreflight: createRunPreflight(env, {
      resolveTrustedRuntimeActorContext,
      checkRuntimeRequirements: createCheckRuntimeRequirements(env),
    }),
    summarizePermissionAudit: (filter) => summarizePermissionAudit(env, filter),
    detectEnvironment: () => detectEnvironment(env.variables),
    createSessionPolicy: (fields) => createSessionPolicy(env.variables, fields),
    resolveWorkspaceRuntimePolicyMode: (run) => resolveWorkspaceRuntimePolicyMode(env.variables, run),
    logWorkspaceRuntimePolicyHit: (result, context) => logWorkspaceRuntimePolicyHit(env.log, result, context),
    routes: createPermissionAuditRoutes(env),
  }
}
