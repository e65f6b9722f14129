import { contentHash } from '../../../../base/data/canonicalJson.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { ClaimOptions, Options } from '../../../live/agentSdk.ts'
import type { Fingerprint } from '../../../live/index.ts'
import { buildProviderFingerprint } from '../../../live/pools/providerFingerprint.ts'
import { changeableSettings, stableHash } from '../../../live/sessions/reconcile.ts'
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { RunCapabilities } from '../../request/runCapabilities.ts'
import { unattendedChannelOf } from '../../request/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ClaudeRunOptions } from '../../types.ts'

const CREDENTIAL_VARIABLES = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN']

const LAUNCH_OPTIONS = [
  ...(['maxTurns', 'maxBudgetUsd', 'thinking', 'outputFormat', 'tools', 'disallowedTools'] as const),
  ...(['settingSources', 'persistSession', 'pathToClaudeCodeExecutable'] as const),
]

type StartedWith = Pick<
  ClaudeRunOptions,
  'options' | 'workingDir' | 'toolSettings' | 'employeeContext' | 'resolvedAgentConfig' | 'instructionsStamp'
>

/** What the process of a conversation has fixed with its start. A turn that differs in anything of it needs another. */
export function buildLiveSessionIdentity(
  built: StartedWith & Pick<ClaudeRunOptions, 'saidByRooms' | 'skillRefs'>,
): Fingerprint {
  const { options, workingDir, toolSettings, employeeContext: employee, resolvedAgentConfig } = built
  const { source, providerId, baseUrl, locked, capabilities } = resolvedAgentConfig
  return {
    /** The form of the access and the switches of the start; never a credential. */
    providerFingerprint: buildProviderFingerprint(options, { scope: 'live' }),
    place: [options.env?.HOME ?? '', workingDir, sorted(options.additionalDirectories).join(',')].join('|'),
    toolsSettings: stableHash({
      allowedTools: sorted(toolSettings.allowedTools),
      disallowedTools: sorted(toolSettings.disallowedTools),
    }),
    employee: `${employee?.employeeId ?? 'none'}@${employee?.directiveVersion ?? 'none'}`,
    skillInvocations: stableHash(onePerName(built.skillRefs)),
    /** What every agent that works in the folder has of it from its start. */
    instructions: built.instructionsStamp,
    saidByRooms: stableHash(built.saidByRooms),
    agentConfig: stableHash({
      source,
      providerId,
      baseUrl,
      locked,
      supportsVision: capabilities?.supportsVision ?? null,
    }),
    /** A digest: a corrected key has to reach the agent with the next turn. */
    credentials: stableHash(CREDENTIAL_VARIABLES.map((name) => options.env?.[name] ?? null)),
    /** Limits, thinking, the form of the answer and whatever else no running process can be told. */
    launch: stableHash(LAUNCH_OPTIONS.map((name) => options[name] ?? null)),
  }
}

function onePerName(skills: ClaudeRunOptions['skillRefs']) {
  const byName = new Map(skills.map(({ name, revision }) => [name, { name, revision }]))
  return [...byName.values()].sort((one, other) => one.name.localeCompare(other.name))
}

/** Rules may be records. */
function sorted(values: readonly unknown[] = []): string[] {
  return values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value))).sort()
}

/** Whether a run may take a process that was started before anybody knew of it. */
export function resolveSpareEligibility(
  request: RunRequest,
  { liveSessionEnabled }: { liveSessionEnabled: boolean },
  rights: Pick<RunCapabilities, 'getProactiveRun' | 'getTakeoverRun'>,
): { ok: boolean; reason: string | null } {
  const unattended = unattendedChannelOf(request)
  const channel = request.channel ?? unattended ?? 'interactive'
  const obstacles: [string, unknown][] = [
    ['closed_input_channel', !liveSessionEnabled],
    ['non_interactive', channel !== 'interactive' || unattended],
    ['resume', request.providerConversationRef || (request.resumeMode && request.resumeMode !== 'new')],
    ['untrusted_channel', isUntrustedExternalChannel(request)],
    ['structured_task', request.structuredTask],
    ['thinking_config', request.thinking ?? request.thinkingConfig],
    ['proactive', rights.getProactiveRun(request)],
    ['takeover', rights.getTakeoverRun(request)],
  ]
  const reason = obstacles.find(([, stands]) => stands)?.[0] ?? null
  return { ok: reason === null, reason }
}

/** What a waiting process got with its start and no claim can change. No credential stands in it in the clear. */
export function buildSpareFixedFingerprint(built: StartedWith): Fingerprint {
  const { options, workingDir, toolSettings, employeeContext, resolvedAgentConfig } = built
  const { source, providerId, baseUrl, locked } = resolvedAgentConfig
  const { systemPrompt } = options
  return {
    agentConfig: contentHash({ source, providerId, baseUrl, locked: locked === true }),
    employee: `${employeeContext?.employeeId ?? 'none'}@${employeeContext?.directiveVersion ?? 'none'}`,
    env: contentHash(options.env ?? {}),
    home: options.env?.HOME ?? '',
    instructions: built.instructionsStamp,
    launch: contentHash({
      executable: options.pathToClaudeCodeExecutable ?? null,
      settingSources: options.settingSources ?? null,
      tools: options.tools ?? null,
      disallowedTools: sorted(options.disallowedTools),
      persistSession: options.persistSession ?? null,
      includePartialMessages: options.includePartialMessages ?? null,
      maxTurns: options.maxTurns ?? null,
      maxBudgetUsd: options.maxBudgetUsd ?? null,
      toolConfig: options.toolConfig ?? null,
      systemPromptPreset:
        typeof systemPrompt === 'object' && 'preset' in systemPrompt ? systemPrompt.preset : null,
    }),
    provider: buildProviderFingerprint(options, { scope: 'live' }),
    toolsSettings: contentHash({
      allowedTools: sorted(toolSettings.allowedTools ?? options.allowedTools),
      disallowedTools: sorted(toolSettings.disallowedTools ?? options.disallowedTools),
    }),
    workspace: workingDir,
  }
}

/** What a waiting process is told when its conversation begins. */
export function buildSpareClaimOptions(options: Options, workingDir: string): ClaimOptions {
  const { additionalDirectories = [], model, permissionMode, systemPrompt, agents = {} } = options
  const settings = changeableSettings(options.settings)
  const append =
    typeof systemPrompt === 'object' && 'append' in systemPrompt ? systemPrompt.append : undefined
  return {
    cwd: workingDir,
    permissionMode: permissionMode ?? 'default',
    ...(additionalDirectories.length > 0 && { additionalDirectories }),
    ...(model && { model }),
    ...(settings && { settings }),
    ...(append !== undefined && { appendSystemPrompt: append }),
    ...(Object.keys(agents).length > 0 && { agents }),
  }
}

/** The claims that were refused before anything of the conversation had happened. */
export const SPARE_CLAIM_NOT_EXECUTED: readonly string[] = [
  ...['cwd_not_found', 'env_key_not_claimable', 'project_settings_not_claimable'],
  ...['permission_mode_not_claimable', 'settings_not_applied', 'spare_closed', 'spare_exited'],
]

export function classifySpareClaimRejection(error: unknown): {
  kind: 'option_not_applied' | 'not_executed' | 'unknown'
  prefix: string
} {
  const prefix = messageOf(error).split(':')[0]!.trim()
  if (prefix === 'option_not_applied') return { kind: prefix, prefix }
  if (SPARE_CLAIM_NOT_EXECUTED.includes(prefix)) return { kind: 'not_executed', prefix }
  return { kind: 'unknown', prefix: prefix || 'unknown' }
}
