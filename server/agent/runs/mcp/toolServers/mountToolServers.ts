/*
 * Builds the record of tool servers for a run in two passes that fill the same `servers` object:
 * first those that follow from the kind of run, then those that its projection lists. Both passes
 * hand the makers one shared `toolServerRun`. The projection is changed in place along the way, so
 * it tells what the run really has only once the promise has resolved.
 */
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { McpServerConfig } from '../../../live/agentSdk.ts'
import { PRESET_MCP_SERVER_NAMES } from '../../../tools/servers/frame/systemServerNames.ts'
import type { RunCapabilities } from '../../request/runCapabilities.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { InteractionSettings } from '../../types.ts'
import { disableProjectedMcpServer, mountedNameOf, withdrawProjectedMcpServer } from '../withheldTools.ts'
import { createOwnToolServer } from './ownToolServer.ts'
import { createToolServerRun, type MakeTools } from './toolServerRun.ts'

type Rights = Pick<RunCapabilities, 'getWorkRunCapability' | 'getTakeoverRun'>

export type ToolServersRun = Parameters<typeof createToolServerRun>[0] & {
  interactionSettings: Pick<InteractionSettings, 'askUserQuestion'>
}

/** Makes the host's own tool servers that a run gets, and takes out of its projection what there isn't. */
export async function mountToolServers(
  log: Log,
  toolServers: Readonly<Record<string, MakeTools>>,
  rights: Rights,
  run: ToolServersRun,
): Promise<Record<string, McpServerConfig>> {
  const { projection } = run
  const servers: Record<string, McpServerConfig> = {}
  const toolServerRun = createToolServerRun(run)

  async function mount(name: string, makeTools: MakeTools): Promise<void> {
    const tools = await makeTools(toolServerRun)
    // Without an entry in the exposure the server offers all its tools; with an empty list it
    // offers none.
    servers[name] = await createOwnToolServer(name, tools, projection.runtimeExposure.tools[name])
  }

  // Nothing is caught here: a maker that fails rejects the whole call, unlike in the second loop.
  // A wanted name without a maker is passed over.
  for (const [name, isWanted] of Object.entries(byTheKindOfRun(rights, run))) {
    const makeTools = toolServers[name]
    if (makeTools && isWanted) await mount(name, makeTools)
  }
  for (const [serverId, isProjected] of Object.entries(projection.mcpServers)) {
    if (!isProjected || PRESET_MCP_SERVER_NAMES.has(serverId)) continue
    // `email` becomes `mail`: makers and results go by this name, while the projection is still
    // changed under `serverId`.
    const name = mountedNameOf(serverId)
    const makeTools = toolServers[name]
    if (!makeTools) withdrawProjectedMcpServer(projection, serverId)
    else {
      // The run does without it, and nothing tells the model of its tools.
      await mount(name, makeTools).catch((error) =>
        disableProjectedMcpServer(log, projection, serverId, messageOf(error)),
      )
    }
  }
  const noMail = projection.unavailable.email
  if (!servers.mail && noMail) log.info('[HostMail] Mail tools are not mounted:', noMail)
  return servers
}

/** The servers that a run gets for what it is, whatever its words are about. */
function byTheKindOfRun(rights: Rights, run: ToolServersRun): Record<string, boolean> {
  // The turn's own request goes first; the run's serves when the turn has none.
  const request: RunRequest = run.turnRef.request ?? run.request
  const isAssistant = run.place.actor.actorType === 'mivo'
  return {
    interaction: run.interactionSettings.askUserQuestion !== 'deny',
    'delegated-work': rights.getWorkRunCapability(request) !== null,
    'mivo-takeover': rights.getTakeoverRun(request) !== null,
    'mivo-work': isAssistant,
    'mivo-proactive': isAssistant,
    'mivo-instructions': isAssistant,
  }
}
