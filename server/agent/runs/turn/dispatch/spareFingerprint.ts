/*
 * Decides whether a run may take an agent process that was started ahead, and divides the run's
 * options into those that a start has fixed and those that a claim can still hand over.
 * Eligibility comes from the request, a switch and the run's rights. The fingerprint describes the
 * fixed part, the claim options the changeable one. When a claim fails, its error message is
 * sorted by prefix, which separates refusals without effect from those whose effect is unknown.
 */
import { contentHash } from '../../../../base/canonicalJson.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { SpareFingerprint } from '../../../live/pools/spares/spareFingerprint.ts'
import { buildProviderFingerprint } from '../../../live/pools/warmRuntimes/providerFingerprint.ts'
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { ClaimOptions, Options } from '../../agentSdk.ts'
import { changeableSettings } from '../../options/native/startSettings.ts'
import type { RunCapabilities } from '../../request/channels/runCapabilities.ts'
import { unattendedChannelOf } from '../../request/channels/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ClaudeRunOptions } from '../../types.ts'

/** Whether a run may take a process that was started before anybody knew of it. */
export function resolveSpareEligibility(
  request: RunRequest,
  { liveSessionEnabled }: { liveSessionEnabled: boolean },
  rights: Pick<RunCapabilities, 'getProactiveRun' | 'getTakeoverRun'>,
): { ok: boolean; reason: string | null } {
  const unattended = unattendedChannelOf(request)
  // An explicit channel wins over the derived one, but an unattended run is still refused below
  // even if its request says interactive.
  const channel = request.channel ?? unattended ?? 'interactive'
  // The order decides which reason is reported when several apply: a run that resumes a
  // conversation on another channel gives non_interactive, not resume. All conditions are
  // evaluated before the search, so the rights are asked for every request.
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
  // The second element may be any truthy value, such as a thinking config or a conversation
  // reference; only its name gets out.
  const reason = obstacles.find(([, stands]) => stands)?.[0] ?? null
  return { ok: reason === null, reason }
}

/** What a process got with its start and no claim can change. No credential stands in it in the clear. */
export function buildSpareFixedFingerprint({
  options,
  workingDir,
  toolSettings,
  employeeContext,
  resolvedAgentConfig,
}: Pick<
  ClaudeRunOptions,
  'options' | 'workingDir' | 'toolSettings' | 'employeeContext' | 'resolvedAgentConfig'
>): SpareFingerprint {
  const { source, providerId, baseUrl, locked } = resolvedAgentConfig
  const { systemPrompt } = options
  // Makes rule order irrelevant: Read, Bash and Bash, Read give the same hash. The map creates a
  // new array, so sorting leaves the caller's list as it was. Duplicates stay and do change the
  // hash.
  const sorted = (rules: readonly unknown[] = []) =>
    rules.map((rule) => (typeof rule === 'string' ? rule : JSON.stringify(rule))).sort()
  // An empty list in toolSettings still wins over the one in options, because only null or
  // undefined falls through. Unset launch options become null, and an unset locked counts as
  // false, so leaving a value out and giving its default match. HOME also stands in the hashed
  // env, so changing it alters both home and env. Of the system prompt only the preset counts
  // here; the appended text travels with the claim.
  return {
    provider: buildProviderFingerprint(options, { scope: 'live' }),
    home: options.env?.HOME ?? '',
    workspace: workingDir,
    env: contentHash(options.env ?? {}),
    toolsSettings: contentHash({
      allowedTools: sorted(toolSettings.allowedTools ?? options.allowedTools),
      disallowedTools: sorted(toolSettings.disallowedTools ?? options.disallowedTools),
    }),
    employee: `${employeeContext?.employeeId ?? 'none'}@${employeeContext?.directiveVersion ?? 'none'}`,
    agentConfig: contentHash({ source, providerId, baseUrl, locked: locked === true }),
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
  }
}

/** What a waiting process is told when its conversation begins. */
export function buildSpareClaimOptions(options: Options, workingDir: string): ClaimOptions {
  const { additionalDirectories = [], model, permissionMode, systemPrompt, agents = {} } = options
  const settings = changeableSettings(options.settings)
  const append =
    typeof systemPrompt === 'object' && 'append' in systemPrompt ? systemPrompt.append : undefined
  // Empty values are left out rather than sent, except that permissionMode falls back to default
  // and an empty append is still passed on, since only undefined drops it.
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

/**
 * Tells whether a failed claim can have left a trace: not_executed means nothing of the
 * conversation had happened, while unknown promises nothing.
 */
export function classifySpareClaimRejection(error: unknown): {
  kind: 'option_not_applied' | 'not_executed' | 'unknown'
  prefix: string
} {
  // A message such as "cwd_not_found: /w" yields cwd_not_found. Splitting gives at least one
  // element, so the assertion holds even for an empty message.
  const prefix = messageOf(error).split(':')[0]!.trim()
  if (prefix === 'option_not_applied') return { kind: prefix, prefix }
  if (SPARE_CLAIM_NOT_EXECUTED.includes(prefix)) return { kind: 'not_executed', prefix }
  // An unlisted prefix is kept for the record; only an empty one is replaced.
  return { kind: 'unknown', prefix: prefix || 'unknown' }
}
