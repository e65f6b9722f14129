import { randomBytes } from 'node:crypto'
import type { Variables } from '../../../base/processes/processes.ts'
import { normalizePlanMode, normalizeToolOverrides, type ToolOverrides } from './approvalOptions.ts'
import { type ApprovalPreset, normalizeApprovalPreset } from './approvalPresets.ts'

export const DECISIONS = Object.freeze(['allow', 'deny', 'ask', 'escalate'] as const)
export type Decision = (typeof DECISIONS)[number]

export const ENGINES = Object.freeze(['claude', 'codex', 'unknown'] as const)
export type Engine = (typeof ENGINES)[number]

type Metadata = Record<string, unknown>

/** One thing that a run may do, where, and for how long. */
export interface PermissionCapability {
  capability: string
  target: string
  mode: string[]
  scope: { paths?: string[]; domains?: string[]; commands?: string[] } & Metadata
  duration: string
  riskLevel: string
  metadata: Metadata
}

export interface PermissionDecision {
  decision: Decision
  source: string
  reason: string
  capability: PermissionCapability | null
  metadata: Metadata
  decidedAt: string
}

export interface ActorScope {
  actorType: string
  scopeType?: string
  workspaceId?: string | null
  allowedWorkspaceIds: string[] | '*' | null
}

/** What a run may do, as the engine adapter projects it onto the engine. */
export interface SessionPolicy {
  policyId: string
  workspaceId: string | null
  taskId: string | null
  runId: string | null
  environment: string | null
  engine: Engine
  capabilities: PermissionCapability[]
  approvalPreset: ApprovalPreset
  planMode: boolean
  toolOverrides: ToolOverrides
  actorScope: ActorScope
  projectionPolicy: object | null
  constraints: {
    allowEscalation: false
    requireUserApprovalOnNewScope: true
    engineMayAsk: true
    hostMustEnforce: true
  }
  generatedAt: string
  metadata: Metadata
}

export function createPolicyId(prefix = 'policy'): string {
  return `${prefix}_${Date.now()}_${randomBytes(4).toString('hex')}`
}

/** What kind of machine the run works on. */
export function detectEnvironment(variables: Variables): string {
  if (variables.KAVRO_EXECUTION_ENV) return variables.KAVRO_EXECUTION_ENV
  if (variables.KUBERNETES_SERVICE_HOST || variables.CI_CONTAINER === 'true') return 'cloud-container'
  return process.platform === 'darwin' ? 'local-macos' : 'local-generic'
}

export function createDefaultActorScope({
  workspaceId,
  workspacePath,
}: {
  workspaceId?: string | null
  workspacePath?: string | null
}): ActorScope {
  return {
    actorType: 'workspace_agent',
    scopeType: 'workspace',
    workspaceId: workspaceId || workspacePath || null,
    allowedWorkspaceIds: workspaceId ? [workspaceId] : '*',
  }
}

export function createPermissionCapability({
  capability,
  target,
  mode,
  scope = {},
  duration = 'session',
  riskLevel = 'low',
  metadata = {},
}: Pick<PermissionCapability, 'capability' | 'target'> &
  Partial<Omit<PermissionCapability, 'mode'>> & {
    mode?: string | string[] | null
  }): PermissionCapability {
  const modes = Array.isArray(mode) ? mode : mode ? [mode] : []
  return { capability, target, mode: modes, scope, duration, riskLevel, metadata }
}

export function createPermissionDecision({
  decision,
  source,
  reason,
  capability = null,
  metadata = {},
}: Partial<Omit<PermissionDecision, 'decision'>> & { decision?: string | null }): PermissionDecision {
  return {
    decision: DECISIONS.find((known) => known === decision) ?? 'ask',
    source: source || 'product-policy',
    reason: reason || '',
    capability,
    metadata,
    decidedAt: new Date().toISOString(),
  }
}

type PolicyFields = Partial<Omit<SessionPolicy, 'engine' | 'actorScope' | 'toolOverrides'>> & {
  engine?: string | null
  actorScope?: ActorScope | null
  toolOverrides?: unknown
}

export function createSessionPolicy(
  variables: Variables,
  {
    workspaceId = null,
    taskId = null,
    runId = null,
    environment = detectEnvironment(variables),
    engine = 'claude',
    capabilities = [],
    approvalPreset,
    planMode,
    toolOverrides,
    actorScope,
    projectionPolicy = null,
    metadata = {},
  }: PolicyFields,
): SessionPolicy {
  return {
    policyId: createPolicyId(),
    workspaceId,
    taskId,
    runId,
    environment,
    engine: normalizeEngine(engine),
    capabilities,
    approvalPreset: normalizeApprovalPreset(approvalPreset),
    planMode: normalizePlanMode(planMode),
    toolOverrides: normalizeToolOverrides(toolOverrides),
    actorScope: actorScope ?? createDefaultActorScope({ workspaceId }),
    projectionPolicy,
    constraints: {
      allowEscalation: false,
      requireUserApprovalOnNewScope: true,
      engineMayAsk: true,
      hostMustEnforce: true,
    },
    generatedAt: new Date().toISOString(),
    metadata,
  }
}

export const normalizeEngine = (engine: string | null): Engine =>
  ENGINES.find((known) => known === engine) ?? 'unknown'
