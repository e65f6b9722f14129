import type { Variables } from '../../../../base/processes.ts'
import type { Options } from '../../agentSdk.ts'
import type { RunChannel } from '../../request/channels/runChannel.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ToolSettings } from '../../types.ts'
import { resolveSettingSources } from '../context/settingSources.ts'
import { type AgentEnvironment, mayStartWithFullAccess } from '../run/agentEnvironment.ts'
import type { FolderConfig } from '../run/folderConfig.ts'
import { compileNativeSdkOptions } from './compileNativeSdkOptions.ts'
import { startServersIn } from './startServersIn.ts'
import { START_SETTINGS } from './startSettings.ts'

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
  /** Made with the agent's process, and kept as long as that. */
  callbacks: Required<Pick<Options, 'hooks' | 'spawnClaudeCodeProcess'>>
  installBridgeShells(options: Options): Options
}

/** The record from which the agent program is started, now or ahead of time. */
export function buildNativeOptions(variables: Variables, input: NativeOptionsInput): Options {
  const { request, channel, agent, agents, place, folderConfig, flagSettings } = input
  const wantsFullAccess = input.toolSettings.permissionMode === 'bypassPermissions'
  const hasFullAccess = wantsFullAccess && mayStartWithFullAccess(agent.env)
  const resumed = request.resumeMode === 'new' ? null : request.providerConversationRef
  const agentProgram = variables.CLAUDE_CODE_PATH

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
    disallowedTools: [...input.disallowedTools, ...folderConfig.deniedTools],
    settingSources: resolveSettingSources({ channel, untrustedChannel: input.isUntrusted }),
    systemPrompt: { type: 'preset', preset: 'claude_code', append: input.promptAppend },
    mcpServers: startServersIn(place.workingDir, input.mcpServers),
    // The servers of the folder's own `.mcp.json` stay out. Those that the user has set up come from the host.
    strictMcpConfig: true,
    settings: { ...START_SETTINGS, ...flagSettings },
    // Skills name tools that they may use unasked. That is for the host to say, although it costs a process 80 ms
    // of its start; with full access nothing is left to say, and the rules of `flagSettings` have to hold.
    ...(!hasFullAccess && { managedSettings: { allowManagedPermissionRulesOnly: true } }),
    includePartialMessages: true,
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
