/*
 * Builds a complete preflight result from whatever parts the caller has, filling the rest with
 * defaults. Engine and next action may come in as loose strings and are narrowed to known values
 * on the way out. The time stamp is taken at the call and can't be passed in.
 */
import type { Variables } from '../../../base/processes.ts'
import {
  detectEnvironment,
  type Engine,
  normalizeEngine,
  type PermissionCapability,
  type PermissionDecision,
  type SessionPolicy,
} from '../approval/permissionRecords.ts'

/**
 * Serves as the source of the type and as the list searched at run time, so a new action is added
 * here once.
 */
export const NEXT_ACTIONS = Object.freeze([
  'continue',
  'ask-user',
  'request-system-access',
  'install-runtime',
  'abort',
] as const)
export type NextAction = (typeof NEXT_ACTIONS)[number]

export interface PreflightResult<RuntimeCheck = object, HostCheck = object> {
  ok: boolean
  workspaceId: string | null
  taskId: string | null
  runId: string | null
  environment: string | null
  engine: Engine
  requiredCapabilities: PermissionCapability[]
  grantedCapabilities: PermissionCapability[]
  missingCapabilities: PermissionCapability[]
  blockedCapabilities: PermissionCapability[]
  decisions: PermissionDecision[]
  runtimeChecks: RuntimeCheck[]
  systemChecks: HostCheck[]
  warnings: string[]
  nextAction: NextAction
  generatedPolicy: SessionPolicy | null
  generatedAt: string
}

/**
 * Defaults replace undefined, not null: an explicit null environment stays null. `ok` has to be
 * unpacked before `nextAction`, whose default reads it: true gives `continue`, false gives
 * `ask-user`.
 */
export function createPreflightResult<RuntimeCheck, HostCheck>(
  variables: Variables,
  {
    ok = false,
    workspaceId = null,
    taskId = null,
    runId = null,
    environment = detectEnvironment(variables),
    engine = 'claude',
    requiredCapabilities = [],
    grantedCapabilities = [],
    missingCapabilities = [],
    blockedCapabilities = [],
    decisions = [],
    runtimeChecks = [],
    systemChecks = [],
    warnings = [],
    nextAction = ok ? 'continue' : 'ask-user',
    generatedPolicy = null,
  }: Partial<Omit<PreflightResult<RuntimeCheck, HostCheck>, 'engine' | 'nextAction'>> & {
    engine?: string | null
    nextAction?: string
  },
): PreflightResult<RuntimeCheck, HostCheck> {
  // An unknown next action falls back to `ask-user`, even when `ok` is true.
  return {
    ok,
    workspaceId,
    taskId,
    runId,
    environment,
    engine: normalizeEngine(engine),
    requiredCapabilities,
    grantedCapabilities,
    missingCapabilities,
    blockedCapabilities,
    decisions,
    runtimeChecks,
    systemChecks,
    warnings,
    nextAction: NEXT_ACTIONS.find((known) => known === nextAction) ?? 'ask-user',
    generatedPolicy,
    generatedAt: new Date().toISOString(),
  }
}
