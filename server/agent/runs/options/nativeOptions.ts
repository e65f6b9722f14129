import { isRecord } from '../../../../contracts/isRecord.ts'
import type { McpServerConfig, Options, SettingSource, ThinkingConfig } from '../../live/agentSdk.ts'
import { START_SETTINGS } from '../../live/sessions/reconcile.ts'
import { isUnattendedChannel, type RunChannel } from '../request/runChannel.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { ToolSettings } from '../types.ts'
import { CHANNEL_DEFAULT_EFFORT, normalizeEffort } from './native/effort.ts'
import { type AgentEnvironment, mayStartWithFullAccess } from './run/agentEnvironment.ts'
import type { FolderConfig } from './run/folderConfig.ts'
import { PER_TASK_STOP_AFFORDANCE } from './startupContract.ts'
import { normalizeStructuredTaskSpec, positiveNumber } from './structuredOutput.ts'

export interface NativeOptionsInput
  extends Required<Pick<Options, 'agents' | 'allowedTools' | 'disallowedTools' | 'mcpServers'>> {
  request: RunRequest
  channel: RunChannel
  /** An outsider's words drive the run. */
  isUntrusted: boolean
  place: { workingDir: string }
  folderConfig: FolderConfig
  agent: AgentEnvironment
  toolSettings: ToolSettings
  flagSettings: Exclude<Options['settings'], string | undefined> | null
  promptAppend: string
  additionalDirectories: string[]
  effort: string | null
  /** Without one the SDK looks for its own. */
  agentProgram: string | undefined
  /** Made with the agent's process, and kept as long as that. */
  callbacks: Required<Pick<Options, 'hooks' | 'spawnClaudeCodeProcess'>>
  installBridgeShells(options: Options): Options
}

/**
 * With these an agent would wake itself long after its run: with full access it would do anything, unseen and without
 * a record, and otherwise nothing of what it has promised. Whatever is to happen later is for the routines.
 */
const TOOLS_FOR_LATER = ['CronCreate', 'CronDelete', 'CronList', 'ScheduleWakeup']

/**
 * Its user says beforehand whether a run only plans. An agent that began to by itself would be forbidden to act from then
 * on, also where nobody is there. Without these tools it gives the plan in its answer.
 */
const TOOLS_FOR_PLANNING = ['EnterPlanMode', 'ExitPlanMode']
/** Agents can't write where the program would have the plan. */
const PLAN_IN_ANSWER =
  'Look at whatever you need to know. The plan file is closed: put the plan into your reply.'

/** The record from which the agent program is started, now or ahead of time. */
export function buildNativeOptions(input: NativeOptionsInput): Options {
  const { request, channel, agent, agents, place, folderConfig, flagSettings, agentProgram } = input
  const wantsFullAccess = input.toolSettings.permissionMode === 'bypassPermissions'
  const hasFullAccess = wantsFullAccess && mayStartWithFullAccess(agent.env)
  const resumed = request.resumeMode === 'new' ? null : request.providerConversationRef

  const options = input.installBridgeShells({
    cwd: place.workingDir,
    projectConfigRoot: folderConfig.root,
    // From here the agent program takes the skills, helpers and commands of the folder, and no settings.
    additionalDirectories: [place.workingDir, ...input.additionalDirectories],
    env: agent.env,
    abortController: request.__runtime30?.handle?.abortController ?? new AbortController(),
    // Where the program refuses full access, the host's callback allows what full access allows.
    permissionMode:
      wantsFullAccess && !hasFullAccess ? 'default' : (input.toolSettings.permissionMode ?? 'default'),
    allowDangerouslySkipPermissions: hasFullAccess,
    allowedTools: input.allowedTools,
    disallowedTools: [
      ...input.disallowedTools,
      ...folderConfig.deniedTools,
      ...TOOLS_FOR_LATER,
      ...TOOLS_FOR_PLANNING,
    ],
    settingSources: resolveSettingSources({ channel, untrustedChannel: input.isUntrusted }),
    systemPrompt: { type: 'preset', preset: 'claude_code', append: input.promptAppend },
    mcpServers: startServersIn(place.workingDir, input.mcpServers, agent.toolEnv),
    // The servers of the folder's own `.mcp.json` stay out. Those that the user has set up come from the host.
    strictMcpConfig: true,
    settings: {
      ...START_SETTINGS,
      ...flagSettings,
      ...(agent.fallbackModel && { fallbackModel: [agent.fallbackModel] }),
    },
    // Every user of the computer can read a command line.
    settingsDelivery: 'initialize',
    // Skills name tools that they may use unasked. That is for the host to say, although it costs a process 80 ms
    // of its start; with full access nothing is left to say, and the rules of `flagSettings` have to hold.
    ...(!hasFullAccess && { managedSettings: { allowManagedPermissionRulesOnly: true } }),
    includePartialMessages: true,
    planModeInstructions: PLAN_IN_ANSWER,
    ...input.callbacks,
    ...(agent.model && { model: agent.model }),
    ...(resumed && { resume: resumed }),
    ...(agentProgram && { pathToClaudeCodeExecutable: agentProgram }),
    ...(Object.keys(agents).length > 0 && { agents }),
  })
  const runPolicy = {
    channel,
    maxTurns: request.maxTurns,
    maxBudgetUsd: request.maxBudgetUsd,
    thinking: request.thinking ?? request.thinkingConfig,
    effort: input.effort,
  }
  return compileNativeSdkOptions(options, { runPolicy, structuredTask: request.structuredTask })
}

/** One segment of a run that nobody follows; its executor resumes the session for the next. */
export const ROUTINE_NATIVE_LIMITS = Object.freeze({ maxTurns: 150 })

/** What a run asks of the engine; other fields of its policy mean nothing here. */
export interface NativeRunPolicy {
  channel?: RunChannel | null
  maxTurns?: unknown
  maxBudgetUsd?: unknown
  thinking?: ThinkingConfig | null | undefined
  effort?: unknown
}

/** The one place that writes fields only this engine knows. The given options stay as they are. */
export function compileNativeSdkOptions(
  options: Options,
  { runPolicy = {}, structuredTask }: { runPolicy?: NativeRunPolicy; structuredTask?: unknown } = {},
): Options {
  const { sessionStore: _, sessionStoreFlush: __, ...given } = options
  const compiled: Options = {
    ...given,
    // Without a mode the agent takes one from its own settings, perhaps one that approves by itself.
    permissionMode: given.permissionMode ?? 'default',
    perTaskStopAffordance: PER_TASK_STOP_AFFORDANCE,
    ...withoutPromptRecord(given.systemPrompt),
  }

  const task = normalizeStructuredTaskSpec(structuredTask)
  if (task) {
    const { id: _, schemaVersion: __, ...fields } = task
    Object.assign(compiled, fields)
  }

  const channel = runPolicy.channel ?? null
  const maxTurns =
    positiveNumber(runPolicy.maxTurns) ??
    compiled.maxTurns ??
    (isUnattendedChannel(channel) ? ROUTINE_NATIVE_LIMITS.maxTurns : undefined)
  const maxBudgetUsd = positiveNumber(runPolicy.maxBudgetUsd) ?? compiled.maxBudgetUsd
  const effort =
    normalizeEffort(runPolicy.effort) ?? (channel && CHANNEL_DEFAULT_EFFORT[channel]) ?? compiled.effort
  return {
    ...compiled,
    ...(maxTurns !== undefined && { maxTurns }),
    ...(maxBudgetUsd !== undefined && { maxBudgetUsd }),
    ...(isRecord(runPolicy.thinking) && { thinking: runPolicy.thinking }),
    ...(effort && { effort }),
  }
}

/** A recorded prompt would keep the directives that an employee had when the session began. */
function withoutPromptRecord(prompt: Options['systemPrompt']): Pick<Options, 'systemPrompt'> {
  if (prompt === undefined) return {}
  const hasRecord = isRecord(prompt) && (prompt.type === 'preset' || prompt.type === 'custom')
  return { systemPrompt: hasRecord ? { ...prompt, snapshot: prompt.snapshot ?? false } : prompt }
}

/**
 * Tool servers read the paths that they are given as seen from the workspace, but the agent program starts them in
 * the folder from which it takes its settings.
 */
export function startServersIn(
  folder: string,
  servers: Record<string, McpServerConfig>,
  variables: Readonly<Record<string, string>>,
  platform: NodeJS.Platform = process.platform,
): Record<string, McpServerConfig> {
  const started = Object.entries(servers).map(([name, server]) => {
    if (!('command' in server)) return [name, server]
    const words = [server.command, ...(server.args ?? [])]
    const start =
      platform === 'win32'
        ? {
            command: 'cmd.exe',
            args: ['/d', '/c', 'cd', '/d', toCmdWord(folder), '&&', ...words.map(toCmdWord)],
          }
        : { command: '/bin/sh', args: ['-c', 'cd "$0" && exec "$@"', folder, ...words] }
    return [name, { ...server, ...start, env: { ...variables, CLAUDE_PROJECT_DIR: folder, ...server.env } }]
  })
  return Object.fromEntries(started)
}

/** What holds a blank gets quotes on its way, within which these signs mean nothing. */
const toCmdWord = (word: string) => (/[\s"]/.test(word) ? word : word.replace(/[&|<>^()%!]/g, '^$&'))

/**
 * The settings files that the agent program may read for a run: the workspace's own always, the person's only
 * where no outsider's words drive the run.
 */
export function resolveSettingSources({
  channel,
  untrustedChannel,
}: {
  channel?: RunChannel | null | undefined
  untrustedChannel?: boolean | null | undefined
}): SettingSource[] {
  if (untrustedChannel === true || channel === 'email') return ['project']
  return isUnattendedChannel(channel) ? ['project', 'user'] : ['project', 'local']
}
