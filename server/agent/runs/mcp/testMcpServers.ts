import { isAbsolute } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import type { Variables } from '../../../base/processes/processes.ts'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import type { McpServerConfig } from '../../live/agentSdk.ts'
import { createAgentRuntime } from '../../live/processes/agentRuntime.ts'
import type { SessionBridges } from '../../live/sessions/sessionBridges.ts'
import type { RuntimeToolProjection } from '../../tools/projection/runtimeToolProjection.ts'
import type { ConnectorPlan } from '../options/run/workspaceMaterial.ts'
import type { RunPayload } from '../request/runRequest.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { createTestRuns } from '../request/testRuns.ts'
import type { ConfiguredMcpServer } from './external/configuredServer.ts'
import type { EnterpriseConnectorMount } from './external/remoteProxy.ts'
import { createMcpServers, type McpServersNeeds } from './index.ts'
import { interactionServer } from './toolServers/interactionServer.ts'
import type { HostToolServers } from './toolServers/toolServerRun.ts'

/** The tool servers of runs in a small neighbourhood; the host's own come from the test. */
export function createTestMcpServers(
  toolServers: HostToolServers = interactionServer,
  variables: Variables = {},
) {
  const { env, workspace, runs, end } = createTestRuns()
  // Written into the environment's own object, before the runtime and the servers are made from
  // it.
  Object.assign(env.variables, variables)
  const held = {
    configured: {} as Record<string, ConfiguredMcpServer>,
    /** The launchers of the system's presets, by their ids. */
    presets: {} as Record<string, string>,
    toolCounts: {} as Record<string, number>,
    contexts: new Map<string, object>(),
    connectorActivation: { available: [], enforced: false } as ConnectorPlan,
    enterpriseConnectorMounts: [] as EnterpriseConnectorMount[],
  }
  const needs = asNeighbours<McpServersNeeds>({
    live: {
      ...createAgentRuntime(env.variables),
      // HOST marks an environment that went through here, and the caller's values win over it.
      buildHostMcpServerEnv: (extra) => ({ HOST: 'filtered', ...extra }) as Record<string, string>,
    },
    catalogue: {
      persistableFileDiscoveryHints: (hints) => (hints ? { document: hints } : null),
    },
    sessions: {
      async updateConversationContext(id, update) {
        // The one id whose write fails, for testing that hints are lost quietly.
        if (id === 'broken') throw new Error('no room')
        // A conversation without a context starts from an empty one, and the result is stored only
        // after the update has run.
        held.contexts.set(id, update((held.contexts.get(id) as never) ?? {}))
      },
    },
    mcp: {
      readEffectiveMcpServersSync: () => held.configured,
      createSystemManagedPresetMcpServer(id) {
        const command = held.presets[id]
        // Throwing is how an unknown preset shows itself; none is known until a test puts a
        // launcher into held.
        if (!command) throw new Error(`No preset ${id}`)
        return { command, injectedBy: { type: 'system_managed_mcp_preset' } }
      },
      commandExists: isAbsolute,
      resolveMcpServerSecrets(name, server) {
        if (name === 'locked') throw new Error('The keychain is locked')
        // Replaces the marker wherever it stands in the server. Going through JSON also makes a
        // copy, so the configured server keeps its marker for the next build.
        return JSON.parse(JSON.stringify(server).replaceAll('$secret', 'resolved'))
      },
      // Both are needed: the global switch and the server's own wish.
      shouldUseRemoteMcpProxy: (server, isEnabled) => isEnabled && server.useProxy === true,
      getRemoteMcpProxyPath: () => '/app/remoteMcpProxy.ts',
      listMcpHealthSnapshotsSync: () => [],
      // Null stands for a number of tools that isn't known, which differs from zero.
      findHealthSnapshot: (_snapshots, { name }) => ({ toolCount: held.toolCounts[name] ?? null }),
    },
  })
  const servers = createMcpServers(env, needs, runs, toolServers)

  // With ask at null nobody can be asked, until a test puts a function there.
  const sessionBridges = { interaction: { ask: null } } as unknown as SessionBridges

  /** Assembles the servers of a run in whose projection these stand, each with the tool "tool" or those given. */
  async function build(
    projected: Record<string, boolean | string[]> = {},
    payload: RunPayload = {},
    actorType: 'workspace_agent' | 'mivo' = 'workspace_agent',
  ) {
    // The payload comes last, so a test can replace even the conversation and the project.
    const request = runs.normalizeRunRequest({ conversationId: 'talk', projectName: 'sales', ...payload })
    const turnRef = createSessionTurnRef({ request, conversationId: 'talk' })
    const names = Object.keys(projected)
    // Anything but false counts as projected, so a list of tools does as well.
    const mcpServers = Object.fromEntries(names.map((name) => [name, projected[name] !== false]))
    // True becomes the single tool "tool", and a list stands for itself: { ledger: ['write'] }
    // exposes mcp__ledger__write.
    const toolsOf = (name: string) => [projected[name]!].flat().map((tool) => (tool === true ? 'tool' : tool))
    const projection = {
      mcpServers: { ...mcpServers },
      enabledToolPacks: names,
      hiddenToolPacks: [],
      unavailable: {},
      runtimeExposure: {
        mcpServers,
        tools: Object.fromEntries(
          names.map((name) => [name, toolsOf(name).map((tool) => `mcp__${name}__${tool}`)]),
        ),
      },
    } as unknown as RuntimeToolProjection
    const actor = { actorType, scopeType: 'workspace', allowedWorkspaceIds: null } as never
    const place = { workingDir: workspace, userId: '1', workspaceKey: 'sales', actor }
    const { connectorActivation, enterpriseConnectorMounts } = held
    const built = await servers.buildMcpServers({
      request,
      turnRef,
      projection,
      place,
      workingDir: workspace,
      channel: 'interactive',
      connectorActivation,
      enterpriseConnectorMounts,
      sessionBridges,
      interactionSettings: { ...request.interactionPolicy, timeoutMs: null },
    })
    // The same objects that the build was given, including what it changed in the projection.
    // Updating turnRef reaches the servers already built.
    return { ...built, projection, turnRef }
  }

  return { env, held, servers, workspace, sessionBridges, build, end }
}

/** Calls a tool of a server in this process, and answers what it says. */
export async function callTool(server: McpServerConfig | undefined, name: string, args = {}) {
  // Only servers of this process carry an instance; those run by command or address can't be
  // called this way.
  if (!server || !('instance' in server)) throw new Error('Not a server of this process')
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'test', version: '1.0.0' })
  // Both sides have to connect at the same time: the client's connect waits for the server's
  // answer to its greeting.
  await Promise.all([server.instance.connect(here), client.connect(there)])
  try {
    const { content } = (await client.callTool({ name, arguments: args })) as { content: { text: string }[] }
    // The tools answer with JSON as text. An error in plain words fails to parse, so it rejects
    // like a thrown one.
    return JSON.parse(content[0]!.text)
  } finally {
    // Closing the client closes the linked end too, which frees the server for the next call.
    await client.close()
  }
}
