/*
 * Plans a session's policy and translates policies into options for the engine. planSessionPolicy
 * fills the gaps of a context with defaults and leaves the building to createSessionPolicy.
 * toEngineOptions projects a policy onto a permission mode and tool lists, then attaches the
 * host's enforcement plan. The permission functions and the plan builder are handed in, so the two
 * methods share no changing state and can be called in either order.
 */
import type { ApprovalPreset } from '../../../permissions/approval/approvalPresets.ts'
import type { EnginePermissionMode } from '../../../permissions/approval/engineProjection.ts'
import type {
  ActorScope,
  createSessionPolicy,
  PermissionCapability,
  SessionPolicy,
} from '../../../permissions/approval/permissionRecords.ts'

type Maybe<T> = T | null | undefined

export interface EnginePolicyNeeds {
  permissions: {
    createSessionPolicy(fields: Parameters<typeof createSessionPolicy>[1]): SessionPolicy
    projectApprovalPolicyToClaude(approval: {
      approvalPreset?: ApprovalPreset
      planMode?: boolean
      toolOverrides?: unknown
    }): { permissionMode: EnginePermissionMode; allowedTools: string[]; disallowedTools: string[] }
  }
}

export interface SessionPolicyRequest {
  context?: Maybe<{
    workspaceId?: Maybe<string>
    taskId?: Maybe<string>
    runId?: Maybe<string>
    sessionId?: Maybe<string>
    environment?: Maybe<string>
    approvalPreset?: Maybe<ApprovalPreset>
    /**
     * Only the literal true turns plan mode on; 1 or "true" counts as off, here and in
     * EnginePolicy.
     */
    planMode?: unknown
    toolOverrides?: unknown
    actorScope?: Maybe<ActorScope>
    projectionPolicy?: Maybe<object>
  }>
  grantedCapabilities?: Maybe<PermissionCapability[]>
  requestedCapabilities?: Maybe<PermissionCapability[]>
}

/** A session's policy, as far as translating it matters. */
export interface EnginePolicy {
  approvalPreset?: Maybe<ApprovalPreset>
  planMode?: unknown
  toolOverrides?: unknown
  /**
   * Not read by the projection; it reaches the plan builder because the whole policy is passed on.
   */
  capabilities?: Maybe<readonly PermissionCapability[]>
}

/** What a policy allows as paths, commands and domains; relative paths count from the workspace. */
export interface EngineEnforcementPlan {
  allowedPaths: string[]
  allowedReadPaths?: string[]
  allowedWritePaths?: string[]
  allowedCommands: string[]
  allowedDomains: string[]
  mustUseBroker: true
  requireRuntimeCheck: string[]
  source?: string
}

export interface EngineOptions {
  engineOptions: {
    permissionMode: EnginePermissionMode
    /**
     * True exactly when permissionMode is "bypassPermissions", so the two can't contradict each
     * other.
     */
    allowDangerouslySkipPermissions: boolean
    allowedTools: string[]
    disallowedTools: string[]
  }
  hostEnforcementPlan: EngineEnforcementPlan
}

export interface EnginePolicies {
  planSessionPolicy(request: SessionPolicyRequest): SessionPolicy
  /** The engine's own rules are a second line: each open call still comes to the host. */
  toEngineOptions(request: { policy?: Maybe<EnginePolicy> }): EngineOptions
}

export function createEnginePolicies(
  needs: EnginePolicyNeeds,
  buildHostEnforcementPlan: (request: { policy?: Maybe<EnginePolicy> }) => EngineEnforcementPlan,
): EnginePolicies {
  return {
    planSessionPolicy({ context, grantedCapabilities, requestedCapabilities }) {
      // Granted capabilities replace the requested ones even when empty: granted [] stays [],
      // while granted null with one requested capability yields that one. Only null and undefined
      // fall through to a default.
      return needs.permissions.createSessionPolicy({
        workspaceId: context?.workspaceId ?? null,
        taskId: context?.taskId ?? null,
        runId: context?.runId ?? null,
        environment: context?.environment ?? null,
        engine: 'claude',
        capabilities: grantedCapabilities ?? requestedCapabilities ?? [],
        approvalPreset: context?.approvalPreset ?? 'auto',
        planMode: context?.planMode === true,
        toolOverrides: context?.toolOverrides ?? {},
        actorScope: context?.actorScope ?? null,
        projectionPolicy: context?.projectionPolicy ?? null,
        metadata: { sessionId: context?.sessionId ?? null, source: 'claude-adapter' },
      })
    },

    toEngineOptions({ policy }) {
      // A missing policy isn't refused: it is projected as preset "auto", plan mode off and no
      // tool overrides.
      const { permissionMode, allowedTools, disallowedTools } =
        needs.permissions.projectApprovalPolicyToClaude({
          approvalPreset: policy?.approvalPreset ?? 'auto',
          planMode: policy?.planMode === true,
          toolOverrides: policy?.toolOverrides,
        })
      // The plan builder gets the policy as it came, without the defaults applied above, so it has
      // to cope with null and undefined itself.
      return {
        engineOptions: {
          permissionMode,
          allowDangerouslySkipPermissions: permissionMode === 'bypassPermissions',
          allowedTools,
          disallowedTools,
        },
        hostEnforcementPlan: buildHostEnforcementPlan({ policy }),
      }
    },
  }
}
