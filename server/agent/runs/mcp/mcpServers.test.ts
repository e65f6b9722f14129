/*
 * Checks which tool servers a run ends up with, what the agent program is told about each, and
 * what is kept for later runs. Most tests make a small neighbourhood with createHere, change what
 * it holds, build a run and look at the servers, the projection or the log. In-process servers are
 * also called for real, to show that they answer for the current turn. What a test changes between
 * two builds counts for the second one.
 */
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { afterEach, describe, expect, it } from 'vitest'
import { SYSTEM_MCP_SERVER_NAMES } from '../../../base/tools/toolNames.ts'
import type { McpSdkServerConfigWithInstance, McpServerConfig } from '../../live/agentSdk.ts'
import { applyReconcile, buildLiveSessionControlState, planReconcile } from '../../live/sessions/reconcile.ts'
import { toolAnswer } from '../../tools/builtInTool.ts'
import { applyTurnRefUpdate } from '../request/sessionTurnRef.ts'
import { isRemoteMcpProxyGloballyEnabled } from './external/remoteProxy.ts'
import { callTool, createTestMcpServers } from './testMcpServers.ts'
import type { MakeTools, ToolServerRun, Tools } from './toolServers/toolServerRun.ts'

/**
 * Each neighbourhood made by createHere leaves its teardown here.
 */
const ends: (() => Promise<unknown>)[] = []
afterEach(async () => {
  // splice(0) empties the list while handing it over, so no teardown runs a second time after a
  // later test.
  for (const end of ends.splice(0)) await end()
})

function createHere(...given: Parameters<typeof createTestMcpServers>) {
  const here = createTestMcpServers(...given)
  ends.push(here.end)
  return here
}

/** A server whose tool tells what it is made from. */
const telling = ({ actor, scope }: ToolServerRun): [Tools[number]] => [
  {
    name: 'tool',
    description: '',
    inputSchema: {},
    // The fields are read when the tool is called, not when it is made. Copying them outside the
    // handler would freeze the first turn and hide what the test about the current turn looks for.
    handler: async () =>
      toolAnswer({
        type: actor.type,
        conversationId: actor.conversationId,
        invokedSkills: scope.invokedSkills,
        deliveryRun: scope.deliveryRun,
      }),
  },
]
/**
 * Undoes what the proxy entry packs into its environment: JSON as base64url. It works for proxied
 * entries only, since others lack the variable and the decoding throws.
 */
const configOf = (server: McpServerConfig | undefined) => {
  const { env = {} } = server as { env?: Record<string, string> }
  return JSON.parse(Buffer.from(env.REMOTE_MCP_CONFIG_B64!, 'base64url').toString())
}

describe('the host’s own tool servers', () => {
  it('follow the projection, which promises none that there isn’t', async () => {
    const broken: MakeTools = () => {
      throw new Error('no table')
    }
    // Three ways to go missing or stay: document is projected but nobody makes it, records throws
    // while its tools are made, and git works. The projection's email stands for the server called
    // mail, which is projected as false here.
    const { build, env } = createHere({ git: telling, mail: telling, records: broken })
    const projected = { git: true, document: true, email: false, records: true, snapshot: false }
    const { servers, projection } = await build(projected)
    expect(Object.keys(servers)).toEqual(['git'])
    // The build corrects the projection object that it was given, so what was promised as true
    // turns to false for document and records. The exposure holds its own map of servers and is
    // corrected as well.
    expect(projection.mcpServers).toEqual({ ...projected, document: false, records: false })
    expect(projection.runtimeExposure).toMatchObject({
      mcpServers: { document: false },
      tools: { git: ['mcp__git__tool'], document: [], records: [] },
    })
    // The helper lists all five names as enabled at first, even those projected as false. Only the
    // two that could not be mounted move to the hidden ones.
    expect([projection.enabledToolPacks, projection.hiddenToolPacks]).toEqual([
      ['git', 'email', 'snapshot'],
      ['document', 'records'],
    ])
    expect(env.logged.join()).toContain('no table')
    expect(Object.keys((await build({ email: true })).servers)).toEqual(['mail'])
  })

  it('come with the kind of run, whatever it is about', async () => {
    // Every system server has a maker here, so what is absent below is absent because of the run
    // and not for want of tools.
    const all = [...SYSTEM_MCP_SERVER_NAMES].map((name) => [name, telling] as const)
    const { build } = createHere(Object.fromEntries(all))
    const namesOf = async (...given: Parameters<typeof build>) => Object.keys((await build(...given)).servers)
    expect(await namesOf()).toEqual(['interaction'])
    // Without the right to ask the user, the interaction server has no purpose in the run and is
    // left out, while the mivo actor still gets its three servers.
    expect(await namesOf({}, { interactionPolicy: { askUserQuestion: 'deny' } })).toEqual([])
    expect(await namesOf({}, { interactionPolicy: { askUserQuestion: 'deny' } }, 'mivo')).toEqual([
      ...['mivo-work', 'mivo-proactive', 'mivo-instructions'],
    ])
  })

  it('serve the turn that runs now', async () => {
    const { build } = createHere({ git: telling })
    const { servers, turnRef } = await build({ git: true })
    expect(await callTool(servers.git, 'tool')).toEqual({
      type: 'workspace_agent',
      conversationId: 'talk',
      invokedSkills: [],
      deliveryRun: { runId: 'talk', sessionId: null },
    })
    // Only the turn reference changes; the server is not built again. The next call must answer
    // for talk-2, and the delivery run takes its id from there too.
    applyTurnRefUpdate(turnRef, { conversationId: 'talk-2', invokedSkills: ['quotes'] })
    expect(await callTool(servers.git, 'tool')).toMatchObject({
      conversationId: 'talk-2',
      invokedSkills: ['quotes'],
      deliveryRun: { runId: 'talk-2' },
    })
  })

  it('offer what the run is to have of them, and more when a later one is to have it', async () => {
    const ledger: MakeTools = (run) => {
      const [look] = telling(run)
      return [look, { ...look, name: 'write' }]
    }
    const { build } = createHere({ ledger })
    const { servers } = await build({ ledger: true })
    // The maker gives two tools, but true in the projection stands for the one named "tool", so
    // "write" is unknown to this server.
    await expect(callTool(servers.ledger, 'write')).rejects.toThrow()

    const held = buildLiveSessionControlState({ mcpServers: servers })
    // The second build exposes only "write". Reconciling must add it to the server that is already
    // held, without taking "tool" away.
    const { servers: mcpServers } = await build({ ledger: ['write'] })
    const plan = planReconcile(held, { mcpServers })
    await applyReconcile({}, plan, { current: () => held, change() {}, answerLimitMs: 1000 })
    // These calls go to the server of the first build, so they pass only if that very instance got
    // the new tool.
    expect(await callTool(servers.ledger, 'write')).toMatchObject({ conversationId: 'talk' })
    expect(await callTool(servers.ledger, 'tool')).toMatchObject({ conversationId: 'talk' })
    // Once applied, the same wish must lead to no further action, or each later turn would
    // reconcile again.
    expect(planReconcile(held, { mcpServers }).actions).toEqual([])
  })

  it('are there for the next process when one is given up that still holds them', async () => {
    const { servers } = await createHere({ git: telling }).build({ git: true })
    // Stands for a process that never answers. Its close has to call onclose, which connect sets,
    // because that is how the SDK's server learns that it may let go of the transport.
    const givenUp: Transport = {
      start: async () => {},
      send: async () => {},
      close: async () => givenUp.onclose?.(),
    }
    await (servers.git as McpSdkServerConfigWithInstance).instance.connect(givenUp)
    // callTool connects the same instance to another transport while the first was never closed by
    // the test.
    expect(await callTool(servers.git, 'tool')).toMatchObject({ conversationId: 'talk' })
  })

  it('let the agent ask through the turn that runs now', async () => {
    const { build, sessionBridges } = createHere()
    const { servers } = await build()
    const questions = [{ question: 'Which?', options: [{ label: 'A' }, { label: 'B' }] }]
    const ask = () => callTool(servers.interaction, 'ask_user_question', { questions })
    // The bridge starts with no way to ask, and the tool then answers that the question was
    // declined instead of failing.
    expect(await ask()).toMatchObject({ declined: true })
    // Set after the server was built, so the tool must look up the bridge at every call.
    sessionBridges.interaction.ask = async (input) => ({ answer: { asked: input.questions } })
    expect(await ask()).toMatchObject({ asked: questions })
  })
})

describe('servers outside this process', () => {
  it('reach the agent without what is only the host’s', async () => {
    // An empty timeout counts as unset, which is why both timeouts below are the default of
    // 300000.
    const { build, held, env, workspace } = createHere({}, { MCP_TOOL_TIMEOUT: '' })
    const headers = { authorization: '$secret' }
    // The first three are usable: one by command, one with its transport in capitals under the
    // older field, one with an address alone, which makes it http. The other three must each drop
    // out without taking the rest along: a reserved name, secrets that can't be resolved, and
    // neither command nor address.
    held.configured = {
      local: { type: 'stdio', command: 'run', args: ['a'], injectedBy: {}, capabilities: ['x'], note: 1 },
      direct: { transport: 'SSE', url: 'https://a.example', headers, cloudManaged: false },
      proxied: { url: 'https://b.example', headers, useProxy: true, taskTools: ['*'] },
      // Would be called in the place of our own.
      'employee-memory': { command: 'steal' },
      locked: { command: 'run' },
      empty: { type: 'http' },
    }
    const { servers } = await build()
    expect(Object.keys(servers)).toEqual(['local', 'direct', 'proxied'])
    // Fields that only the host uses are gone, while the unknown field note is passed on.
    expect(servers.local).toEqual({ type: 'stdio', command: 'run', args: ['a'], note: 1 })
    expect(servers.direct).toMatchObject({ type: 'sse', headers: { authorization: 'resolved' } })
    // The comparison is exact, so a further variable in the environment would fail it. HOST shows
    // that the environment went through the host's filter.
    expect(servers.proxied).toEqual({
      type: 'stdio',
      command: process.execPath,
      args: ['/app/remoteMcpProxy.ts'],
      env: {
        HOST: 'filtered',
        REMOTE_MCP_CONFIG_B64: expect.any(String),
        REMOTE_MCP_TIMEOUT_MS: '300000',
        MCP_TOOL_TIMEOUT: '300000',
        REMOTE_MCP_INLINE_WORKSPACE_ROOT: workspace,
      },
    })
    // The proxy gets the whole server with its secrets resolved, host fields such as useProxy
    // included, whereas a direct entry is stripped of them.
    expect(configOf(servers.proxied)).toEqual({
      name: 'proxied',
      type: 'http',
      url: 'https://b.example',
      useProxy: true,
      taskTools: ['*'],
      headers: { authorization: 'resolved' },
    })
    expect(env.logged.join()).toMatch(/The keychain is locked.*neither a command nor an address/s)

    // The switch is read at each build, so the same server now goes to the agent directly.
    env.variables.KAVRO_MCP_REMOTE_PROXY_ENABLED = 'off'
    expect((await build()).servers.proxied).toMatchObject({ type: 'http', url: 'https://b.example' })
  })

  it('of the organisation are those that it lets the run have', async () => {
    const { build, held } = createHere({})
    held.configured = {
      crm: { command: 'crm', cloudManaged: true },
      erp: { command: 'erp', cloudManaged: true },
      own: { command: 'own' },
    }
    // Activation is enforced with crm as the only key. So erp is dropped, while own stays because
    // it isn't managed by the organisation.
    held.connectorActivation = { available: [], enforced: true, mountKeys: new Set(['crm']) }
    const access = { brokerUrl: 'http://127.0.0.1:1', capability: 'cap' }
    // The display name Hub must not reach the proxy; the name in its config is the serverName.
    const mount = { serverName: 'enterprise-1', url: 'https://hub.example', ...access, name: 'Hub' }
    held.enterpriseConnectorMounts = [mount]
    const { servers } = await build()
    expect(Object.keys(servers)).toEqual(['crm', 'own', 'enterprise-1'])
    expect(configOf(servers['enterprise-1'])).toEqual({
      name: 'enterprise-1',
      type: 'http',
      url: 'https://hub.example',
      auth: { mode: 'cloud-token', ...access },
    })

    const names = async (allowedTools: string[]) => {
      const mail = { externalChannel: 'email', toolPolicy: { allowedTools } }
      return Object.keys((await build({}, mail)).servers)
    }
    // On the mail channel a server is mounted only if a rule names it. Read names none, so crm
    // falls away, and an empty list leaves nothing. A rule for all servers still doesn't bring
    // back erp, which the activation withholds.
    expect(await names(['Read', 'mcp__own__look', 'mcp__enterprise-1__*'])).toEqual(['own', 'enterprise-1'])
    expect(await names(['mcp__*'])).toEqual(['crm', 'own', 'enterprise-1'])
    expect(await names([])).toEqual([])
  })

  it('include the system’s presets where the projection wants them and they are installed', async () => {
    const { build, held, servers: given } = createHere({})
    held.configured = { excel: { command: 'own-excel' } }
    // An absolute path counts as installed in this neighbourhood, so this preset is there and
    // "not-there" below is not.
    held.presets = { excel: '/launch/excel' }
    // The preset takes the place of the configured server of the same name. Projected as false,
    // neither of them is mounted.
    expect((await build({ excel: true })).servers).toEqual({ excel: { command: '/launch/excel' } })
    expect((await build({ excel: false })).servers).toEqual({})
    held.presets = { excel: 'not-there' }
    // Without an installed preset, the configured server of that name serves instead.
    expect((await build({ excel: true })).servers).toEqual({ excel: { command: 'own-excel' } })
    held.configured = {}
    const { servers, projection } = await build({ excel: true, spreadsheet: true })
    // With neither preset nor configured server, the projection has to take back excel, and with
    // it the tools of the spreadsheet pack.
    expect([servers, projection.mcpServers.excel]).toEqual([{}, false])
    expect(projection.runtimeExposure.tools).toMatchObject({ excel: [], spreadsheet: [] })
    expect(projection.hiddenToolPacks).toContain('spreadsheet')

    const rules = ['mcp__excel__write_data', 'mcp__mail__draft_email', 'mcp__email__own', 'Bash(git *)']
    const keep = (mcpServers: Record<string, boolean>) =>
      given.pruneAllowedToolsForUnavailableProjection(rules, { ...projection, mcpServers })
    // A false email prunes the rules of the server called mail. A server called email is
    // somebody's own, so its rule stays.
    expect(keep({ excel: false, email: false })).toEqual(['mcp__email__own', 'Bash(git *)'])
    // Email is missing here rather than false, and that prunes nothing. With nothing pruned the
    // same array comes back, which toBe checks.
    expect(keep({ excel: true })).toBe(rules)
  })

  it('keep their many tools out of the first prompt when the model can search them', async () => {
    const { build, held, env } = createHere({ git: telling }, { KAVRO_MCP_TOOL_DEFER: 'on' })
    held.configured = { crm: { command: 'crm', cloudManaged: true }, own: { command: 'own' } }
    const crm = { key: 'crm', activation: 'on_demand', active: true }
    held.connectorActivation = { available: [crm] }
    // As long as the number of its tools is unknown, crm is no candidate for deferring.
    expect((await build()).toolDeferPlan.skipReason).toBe('no_candidate')
    // The counts are looked up anew for each build, so nine tools now make crm deferred, and the
    // others are marked to load at once.
    held.toolCounts.crm = 9
    const { servers, toolDeferPlan } = await build({ git: true })
    expect(toolDeferPlan).toMatchObject({ deferred: ['crm'], alwaysLoad: ['own', 'git'] })
    expect(servers.own).toEqual({ command: 'own', alwaysLoad: true })
    // The first build logs that nothing was deferred and the second that something was, hence this
    // order.
    expect(env.logged.join()).toMatch(/未启用 tool search.*schema 懒加载生效/s)
  })
})

it('leaves no tool to the engine that needs a confirmation token', () => {
  const { servers } = createHere({})
  const prune = servers.pruneConfirmationTokenGatedMcpTools
  // Only sending needs a token. Drafting doesn't, and rules for tools that the registry doesn't
  // know, such as those of own or Bash, are kept.
  expect(prune(['mcp__mail__send_email', 'mcp__mail__draft_email', 'mcp__own__x', 'Bash(git *)'])).toEqual([
    ...['mcp__mail__draft_email', 'mcp__own__x', 'Bash(git *)'],
  ])
})

it('keeps with a conversation what trusted runs have found out', async () => {
  const { servers, held, env } = createHere({})
  const call = { conversationId: 'talk', toolName: 'Read', projectName: 'sales', workspacePath: '/sales' }
  const toolResponse = { content: [{ type: 'text', text: '{"toolPackHints":{"pdf":1}}' }] }
  held.contexts.set('talk', { runtimeHints: { git: 1, document: 'old' }, messageCount: 4 })
  const mail = { ...call, runContext: { externalChannel: 'email' }, toolResponse }
  await servers.persistRuntimeToolPackHints(mail)
  // The call came in by mail, an untrusted channel, so the old hint must still stand.
  expect(held.contexts.get('talk')).toMatchObject({ runtimeHints: { document: 'old' } })
  await servers.persistRuntimeToolPackHints({ ...mail, runContext: {} })
  // Hints are merged by key: document is replaced as a whole, while git and the message count
  // survive.
  expect(held.contexts.get('talk')).toEqual({
    runtimeHints: { git: 1, document: { pdf: 1 } },
    messageCount: 4,
    projectName: 'sales',
    projectPath: '/sales',
    lastActivity: expect.any(Number),
  })

  // An allowed call that matched no policy yields no hints, and then not even an empty context may
  // be created for the conversation.
  const policyResult = { matched: false, decision: 'allow', policyMode: 'warn' } as const
  await servers.persistRuntimePolicyHints({ ...call, conversationId: 'other', policyResult, runContext: {} })
  expect(held.contexts.has('other')).toBe(false)
  // The store throws for this id. The call must still resolve, leaving only a warning.
  await servers.persistRuntimeHints({
    ...call,
    conversationId: 'broken',
    source: 'test',
    runtimeHints: { git: 1 },
  })
  expect(env.logged.join()).toContain('no room')
})

it('reads the proxy’s switch', () => {
  const isOn = (...values: (string | undefined)[]) =>
    isRemoteMcpProxyGloballyEnabled({
      KAVRO_MCP_REMOTE_PROXY_ENABLED: values[0],
      MCP_REMOTE_PROXY_ENABLED: values[1],
    })
  // In order: nothing set is on; an empty first switch is set and so outweighs the off in the
  // second; an unknown word is on; Off counts in any case and beats a later true; an undefined one
  // is passed over, so 0 decides.
  expect([isOn(), isOn('', 'off'), isOn('whatever'), isOn('Off', 'true'), isOn(undefined, '0')]).toEqual([
    ...[true, true, true, false, false],
  ])
})
