/*
 * Checks which tool servers are left to the model's search and which are marked as always loaded.
 * A plan changes the server entries it is given, so every case builds its own set and then
 * inspects both the returned plan and the entries. An in-process server is also asked over the
 * protocol, because its mark sits in its tool list.
 */
import { expect, it } from 'vitest'
import { loadAgentSdk, type McpServerConfig } from '../../live/agentSdk.ts'
import { applyMcpToolDeferPlan, applyToolSearchEnv, type DeferOptions } from './mcpToolDefer.ts'

/**
 * A new object on each call, since marking writes into the entry; a shared one would carry the
 * mark to every server.
 */
const http = (): McpServerConfig => ({ type: 'http', url: 'http://127.0.0.1:1' })

/**
 * Covers the edge cases of the index: a key with spaces is trimmed, one without a name is dropped,
 * and a missing active flag counts as inactive.
 */
const connectorActivation = {
  available: [
    { key: ' crm ', activation: 'on_demand', active: true },
    { key: 'wiki', activation: 'always' },
    { key: 'idle', activation: 'on_demand', active: false },
    { key: null },
  ],
}

async function createServers() {
  const { createSdkMcpServer, tool } = await loadAgentSdk()
  const read = tool('read', 'Reads', {}, async () => ({ content: [] }), { searchHint: 'look' })
  return {
    own: createSdkMcpServer({ name: 'own', tools: [read] }),
    crm: http(),
    wiki: http(),
    mine: http(),
    idle: http(),
  }
}

/**
 * The switch is read without regard to spaces or case. Nine tools are just above the default
 * threshold of 8. An env in the options replaces this one entirely.
 */
function plan(servers: Record<string, McpServerConfig>, options: Partial<DeferOptions> = {}) {
  const env = { KAVRO_MCP_TOOL_DEFER: ' ON ' }
  return applyMcpToolDeferPlan(servers, { connectorActivation, toolCountLookup: () => 9, env, ...options })
}

it('lets the model search for the tools of a heavy connector, and keeps the others at hand', async () => {
  const servers = await createServers()
  const applied = plan(servers)
  expect(applied).toMatchObject({
    toolSearchEnabled: true,
    threshold: 8,
    deferred: ['crm'],
    alwaysLoad: ['own', 'wiki', 'mine', 'idle'],
    skipReason: null,
  })
  expect(Object.entries(applied.decisions).map(([name, { reason }]) => [name, reason])).toEqual([
    ['own', 'platform_in_process'],
    ['crm', 'on_demand_above_threshold'],
    ['wiki', 'activation_always'],
    ['mine', 'not_cloud_managed'],
    ['idle', 'not_activated'],
  ])
  expect(servers).toMatchObject({ crm: http(), wiki: { alwaysLoad: true }, mine: { alwaysLoad: true } })
  // Checked separately, because the match above would overlook an extra property.
  expect(servers.crm).not.toHaveProperty('alwaysLoad')
  expect(servers.own).not.toHaveProperty('alwaysLoad')
  // The hint is still there, so marking adds to a tool's metadata instead of replacing it.
  expect(await listToolMetadata(servers.own)).toEqual([
    { 'anthropic/alwaysLoad': true, 'anthropic/searchHint': 'look' },
  ])
  expect(applyToolSearchEnv({ ENABLE_TOOL_SEARCH: 'auto:30' }, applied)).toEqual({
    ENABLE_TOOL_SEARCH: 'auto:30',
  })
  expect(applyToolSearchEnv({}, applied)).toEqual({ ENABLE_TOOL_SEARCH: 'true' })
})

it('changes nothing in case of doubt', async () => {
  const broken = { type: 'sdk', name: 'own' } as McpServerConfig
  const cases: [Partial<DeferOptions>, string, number, McpServerConfig?][] = [
    [{ env: {} }, 'disabled', 8],
    [{ env: { KAVRO_MCP_TOOL_DEFER: 'off', KAVRO_MCP_DEFER_THRESHOLD: '20' } }, 'disabled', 20],
    [{ toolCountLookup: () => 8 }, 'no_candidate', 8],
    [{ toolCountLookup: () => null }, 'no_candidate', 8],
    [
      {
        // A failing lookup counts as an unknown number, which keeps crm loaded and leaves no
        // candidate.
        toolCountLookup: () => {
          throw new Error('unreadable')
        },
      },
      'no_candidate',
      8,
    ],
    [{ connectorActivation: null }, 'no_candidate', 8],
    [
      { env: { KAVRO_MCP_TOOL_DEFER: '1', KAVRO_MCP_DEFER_THRESHOLD: '-3' } },
      'in_process_always_load_unavailable',
      8,
      broken,
    ],
  ]
  for (const [options, skipReason, threshold, own] of cases) {
    const servers = { ...(await createServers()), ...(own && { own }) }
    const skipped = plan(servers, options)
    expect(skipped).toMatchObject({
      skipReason,
      threshold,
      toolSearchEnabled: false,
      deferred: [],
      alwaysLoad: [],
    })
    // The last case does find crm worth deferring, but stops at the server without a tool list
    // before anything is marked.
    expect([servers.wiki, servers.mine]).toEqual([http(), http()])
    expect(applyToolSearchEnv({}, skipped)).toEqual({ ENABLE_TOOL_SEARCH: 'false' })
  }
})

/** As the agent program gets it. */
async function listToolMetadata(server: McpServerConfig): Promise<unknown[]> {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
  const { InMemoryTransport } = await import('@modelcontextprotocol/sdk/inMemory.js')
  const client = new Client({ name: 'test', version: '1' })
  const [ours, theirs] = InMemoryTransport.createLinkedPair()
  if (!('instance' in server)) throw new Error('Not a server of this process')
  // Started together, because the client's connect finishes only once the server has answered its
  // handshake.
  await Promise.all([server.instance.connect(theirs), client.connect(ours)])
  const { tools } = await client.listTools()
  await client.close()
  return tools.map(({ _meta }) => _meta)
}
