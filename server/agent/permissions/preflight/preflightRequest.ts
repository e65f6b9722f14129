/*
 * Reads an untyped request into a context with defaults, works out which capabilities the run
 * needs, and decides on each. The three exported functions form a chain: the context feeds the
 * resolver, and context and capabilities together feed the decision. Nothing is kept between
 * calls. Plan mode acts twice: the resolver leaves out changing capabilities of its own making,
 * and the decision denies those that the request names itself.
 */
import { resolve } from 'node:path'
import type { Variables } from '../../../base/processes/processes.ts'
import { type ApprovalOptions, normalizeApprovalOptions } from '../approval/approvalOptions.ts'
import {
  type ActorScope,
  createDefaultActorScope,
  createPermissionCapability,
  createPermissionDecision,
  type Decision,
  detectEnvironment,
  type PermissionCapability,
  type PermissionDecision,
} from '../approval/permissionRecords.ts'
import { firstText, toToolInput } from '../approval/toolInput.ts'
import { SAFE_READ_TOOLS, WORKSPACE_WRITE_TOOLS } from '../approval/toolLists.ts'

/** What the preflight has to know of a run, whoever asked for it. */
export interface PreflightContext extends ApprovalOptions {
  source: string
  workspaceId: string | null
  workspacePath: string
  taskId: string | null
  runId: string | null
  conversationId: string | null
  environment: string
  engine: string
  userMessage: string
  requestedCapabilities: PermissionCapability[]
  /**
   * Holds what the request claims or a default; createRunPreflight replaces actorType, scopeType
   * and allowedWorkspaceIds before a policy is built from it.
   */
  actorScope: ActorScope
  /**
   * The old permission mode is kept as it came, null if absent; an empty settings object still
   * counts as having settings.
   */
  metadata: { legacyPermissionMode: unknown; hasLegacyToolsSettings: boolean }
}

export function normalizePreflightRequest(variables: Variables, payload: unknown): PreflightContext {
  const request = toToolInput(payload)
  // An empty text becomes null here, so that the `??` defaults below apply to it too.
  const firstOf = (...names: string[]) => firstText(request, names) || null
  const workspaceId = firstOf('workspaceId', 'projectName')
  // Relative paths, and the `.` used when no path is given, resolve against the server's working
  // directory.
  const workspacePath = resolve(firstOf('cwd', 'projectPath', 'workspacePath') ?? '.')
  const { requestedCapabilities, actorScope, permissionMode = null, toolsSettings } = request
  return {
    source: firstOf('preflightSource', 'source') ?? 'manual-run',
    workspaceId,
    workspacePath,
    taskId: firstOf('taskId'),
    runId: firstOf('runId', 'clientRequestId'),
    conversationId: firstOf('conversationId', 'providerConversationRef', 'sessionId'),
    environment: firstOf('environment') ?? detectEnvironment(variables),
    engine: firstOf('engine') ?? 'claude',
    userMessage: firstOf('userMessage', 'command') ?? '',
    requestedCapabilities: capabilitiesOf(requestedCapabilities),
    ...normalizeApprovalOptions(request),
    actorScope:
      (actorScope as ActorScope | null | undefined) ??
      createDefaultActorScope({ workspaceId, workspacePath }),
    metadata: { legacyPermissionMode: permissionMode, hasLegacyToolsSettings: Boolean(toolsSettings) },
  }
}

/**
 * Anything but an array yields no capabilities, and an entry whose `capability` isn't a string is
 * dropped. A missing target becomes an empty text, and a number such as 5 becomes "5".
 */
function capabilitiesOf(value: unknown): PermissionCapability[] {
  return (Array.isArray(value) ? value : []).map(toToolInput).flatMap((requested) => {
    const { capability, target } = requested
    if (typeof capability !== 'string') return []
    return [createPermissionCapability({ ...requested, capability, target: String(target ?? '') })]
  })
}

// `\b` knows Latin letters only; Chinese words stand without blanks between them.
const NETWORK_HINT = /https?:\/\/|联网|网络|\b(web|browser|fetch|search|api)\b/i
/**
 * Neither pattern has the `g` flag, so `test` keeps no position between calls and sharing them
 * across runs is sound.
 */
const PROCESS_HINT = /命令|执行|\b(bash|shell|npm|node|python|git)\b/i

/** What a run will need, as far as its preset and its words tell. */
export function resolveRequiredCapabilities(
  context: Pick<PreflightContext, 'planMode' | 'approvalPreset' | 'userMessage' | 'requestedCapabilities'>,
): PermissionCapability[] {
  const { planMode, approvalPreset, userMessage, requestedCapabilities } = context
  const workspace = { capability: 'filesystem', target: 'workspace', scope: { paths: ['./'] } }
  // What is only guessed from words is asked for once and marked as a hint in its metadata.
  const hinted = { duration: 'once', metadata: { source: 'intent-hint' } }

  const capabilities = [
    createPermissionCapability({
      ...workspace,
      mode: 'read',
      metadata: { source: 'preflight-default', tools: SAFE_READ_TOOLS },
    }),
  ]
  // Writing is left out in plan mode rather than added and denied, since one denied capability
  // aborts the whole run.
  if (!planMode) {
    capabilities.push(
      createPermissionCapability({
        ...workspace,
        mode: 'write',
        riskLevel: approvalPreset === 'ask' ? 'medium' : 'low',
        metadata: { source: 'approval-preset', tools: WORKSPACE_WRITE_TOOLS },
      }),
    )
  }
  // A network read changes nothing, so it is hinted in plan mode as well.
  if (NETWORK_HINT.test(userMessage)) {
    capabilities.push(
      createPermissionCapability({
        ...hinted,
        capability: 'network',
        target: 'domain-set',
        mode: 'read',
        scope: { domains: ['*'] },
        riskLevel: 'medium',
      }),
    )
  }
  // Left out in plan mode for the same reason as writing: a message that merely mentions `git`
  // must not abort a run that plans.
  if (!planMode && PROCESS_HINT.test(userMessage)) {
    capabilities.push(
      createPermissionCapability({
        ...hinted,
        capability: 'process',
        target: 'system-command',
        mode: 'execute',
        scope: { commands: ['*'] },
        riskLevel: 'high',
      }),
    )
  }
  // Requested capabilities come last and are neither filtered nor merged with equal ones; the
  // decision treats them like the others.
  return [...capabilities, ...requestedCapabilities]
}

/**
 * Plan mode knows side effects by these words alone, so a new changing mode has to be added here
 * to be denied.
 */
const CHANGING_MODES = ['write', 'delete', 'execute', 'install', 'update', 'manage']

interface PreflightPermissions {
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
  // Filters by position, which holds because `decisions` is mapped from the same array.
  const decided = (wanted: Decision) => capabilities.filter((_, at) => decisions[at]?.decision === wanted)
  return {
    grantedCapabilities: decided('allow'),
    missingCapabilities: decided('ask'),
    blockedCapabilities: decided('deny'),
    decisions,
  }
}

/**
 * The order of the rules matters: plan mode is tested before the presets, so `full_access` can't
 * get round it.
 */
function decide(
  { planMode, approvalPreset }: Pick<PreflightContext, 'planMode' | 'approvalPreset'>,
  { mode, riskLevel }: PermissionCapability,
): [Decision, string] {
  if (planMode && mode.some((kind) => CHANGING_MODES.includes(kind))) {
    return ['deny', '计划模式下不允许写入、命令执行或其他有副作用能力。']
  }
  // Under `ask` only low risk passes; the default write was rated medium for this preset, so it
  // ends up here.
  if (approvalPreset === 'ask' && riskLevel !== 'low') {
    return ['ask', '请求批准档位要求对中高风险能力进行用户确认。']
  }
  if (approvalPreset === 'auto' && (riskLevel === 'high' || riskLevel === 'critical')) {
    return ['ask', '替我审批档位只自动放行低风险和明确安全的工作区能力。']
  }
  // Reached by low risk under every preset, by medium under `auto`, and by high risk under presets
  // such as `full_access`.
  return ['allow', '能力满足当前审批档位的自动放行基线。']
}
