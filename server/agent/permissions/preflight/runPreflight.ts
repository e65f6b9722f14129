/*
 * Runs the preflight from raw payload to result. The request is normalized, the actor is resolved
 * and written over the claimed scope, and the capabilities are then worked out and decided.
 * Runtimes and workspace access are checked after that, and everything is folded into one next
 * action. A session policy is built only if nothing blocks the run and no runtime is missing.
 */
import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { ResolveTrustedActor, TrustedActorContext } from '../actors/actorScope.ts'
import {
  createSessionPolicy,
  type Engine,
  normalizeEngine,
  type PermissionCapability,
  type PermissionDecision,
  type SessionPolicy,
} from '../approval/permissionRecords.ts'
import { toToolInput } from '../approval/toolInput.ts'
import {
  decidePreflightPermissions,
  normalizePreflightRequest,
  type PreflightContext,
  resolveRequiredCapabilities,
} from './preflightRequest.ts'
import type { CheckRuntimeRequirements, RuntimeCheck } from './runtimeChecks.ts'

interface HostCheck {
  name: 'workspace-read-access'
  status: 'ok' | 'blocked'
  target: string
  message: string | null
}

/** The page gets the result as it is; the trusted actor travels beside it and is never written out. */
export type RunPreflightResult = PreflightResult & {
  readonly trustedActorContext: TrustedActorContext
}

/**
 * A caller may pass its own actor resolver for one call; otherwise the one given at creation is
 * used.
 */
export type RunPreflight = (
  payload: unknown,
  options?: { resolveActorContext?: ResolveTrustedActor },
) => Promise<RunPreflightResult>

/** Settles before a run who acts, what is needed and granted, whether the runtimes are there, and what is next. */
export function createRunPreflight(
  env: Environment,
  parts: {
    resolveTrustedRuntimeActorContext: ResolveTrustedActor
    checkRuntimeRequirements: CheckRuntimeRequirements
  },
): RunPreflight {
  return async (payload, { resolveActorContext = parts.resolveTrustedRuntimeActorContext } = {}) => {
    const request = toToolInput(payload)
    const requested = normalizePreflightRequest(env.variables, request)
    // The claimed type is read from the top level first, then from the nested scope; the resolver
    // gets it as a mere request, and a value that isn't text goes in as null.
    const trusted = await resolveActorContext({
      requestedActorType: textOrNull(request.actorType ?? toToolInput(request.actorScope).actorType),
      workspacePath: requested.workspacePath,
      userId: String(request.userId ?? 'default'),
    })
    if (trusted.ignoredRequestedActorType) {
      env.log.warn('[Preflight] Ignored untrusted actorType from request', {
        requestedActorType: trusted.ignoredRequestedActorType,
        actorType: trusted.actorType,
        workspacePath: trusted.workspacePath,
      })
    }
    // Has to happen before the policy is built, because the policy takes its actor scope from this
    // context.
    const context = withTrustedActor(requested, trusted)

    const requiredCapabilities = resolveRequiredCapabilities(context)
    const permissions = decidePreflightPermissions(context, requiredCapabilities)
    // The two checks don't depend on each other and run side by side. A failed host check comes
    // back as a blocked entry, so it doesn't reject the pair.
    const [runtimeChecks, systemChecks] = await Promise.all([
      parts.checkRuntimeRequirements(context, requiredCapabilities),
      checkHostEnvironment(context),
    ])

    const isBlocked =
      permissions.blockedCapabilities.length > 0 || systemChecks.some(({ status }) => status !== 'ok')
    const lacksRuntime = runtimeChecks.some(({ status }) => status === 'missing')
    // The gravest obstacle wins: with a denied write and a missing Python the answer is `abort`,
    // since installing Python would not make the run permissible. Questions to the user come last.
    const nextAction: NextAction = isBlocked
      ? 'abort'
      : lacksRuntime
        ? 'install-runtime'
        : permissions.missingCapabilities.length > 0
          ? 'ask-user'
          : 'continue'
    // Missing permissions don't clear `ok`: a run that waits for an answer has `ok` true,
    // `ask-user` as its next action, and a policy with the granted capabilities only.
    const ok = !isBlocked && !lacksRuntime
    const { workspaceId, taskId, runId, environment, engine } = context
    const result: PreflightResult = {
      ok,
      workspaceId,
      taskId,
      runId,
      environment,
      engine: normalizeEngine(engine),
      requiredCapabilities,
      ...permissions,
      runtimeChecks,
      systemChecks,
      warnings: [],
      nextAction,
      generatedPolicy: ok ? buildSessionPolicy(env, context, permissions.grantedCapabilities) : null,
      generatedAt: new Date().toISOString(),
    }
    // A property defined this way is neither enumerable nor writable. JSON leaves it out, but so
    // does a spread, so a copied result loses the actor.
    return Object.defineProperty(result, 'trustedActorContext', { value: trusted }) as RunPreflightResult
  }
}

/** A request can neither widen its own scope nor forget the assistant's. */
function withTrustedActor(context: PreflightContext, trusted: TrustedActorContext): PreflightContext {
  const { actorType, scopeType } = trusted
  const ownWorkspace = context.workspaceId ? [context.workspaceId] : '*'
  // Only a system actor may bring its own list, or `*` if it has none. For others the workspace id
  // `sales` gives `['sales']`, and a request without an id gives `*`.
  const allowedWorkspaceIds = scopeType === 'system' ? (trusted.allowedWorkspaceIds ?? '*') : ownWorkspace
  // The trusted fields stand after the spread so that they overwrite the claimed ones; other
  // fields of the scope remain.
  return { ...context, actorScope: { ...context.actorScope, actorType, scopeType, allowedWorkspaceIds } }
}

async function checkHostEnvironment({
  workspacePath,
}: Pick<PreflightContext, 'workspacePath'>): Promise<HostCheck[]> {
  const check = { name: 'workspace-read-access' as const, target: workspacePath }
  try {
    // Tests reading only and rejects if the path doesn't exist; whether the workspace can be
    // written to is not checked.
    await access(workspacePath, constants.R_OK)
    return [{ ...check, status: 'ok', message: null }]
  } catch (error) {
    // The failure becomes part of the result, so the caller gets `abort` with a message instead of
    // an exception.
    return [{ ...check, status: 'blocked', message: messageOf(error) }]
  }
}

function buildSessionPolicy(
  env: Environment,
  context: PreflightContext,
  capabilities: PermissionCapability[],
): SessionPolicy {
  const { source, conversationId } = context
  const metadata = { source, conversationId }
  // `capabilities` holds the granted ones alone, and the new metadata replaces the context's
  // legacy metadata because it comes after the spread.
  return createSessionPolicy(env.variables, { ...context, capabilities, metadata })
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

type NextAction = 'continue' | 'ask-user' | 'install-runtime' | 'abort'

interface PreflightResult {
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
  /**
   * Null whenever `ok` is false.
   */
  generatedPolicy: SessionPolicy | null
  generatedAt: string
}
