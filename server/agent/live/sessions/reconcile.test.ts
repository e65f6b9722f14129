/*
 * Checks which control operations planReconcile chooses for a running process, when it refuses the
 * process, and how an answer about servers is normalized. Plans made through plan compare held
 * with the same options plus the few a test overrides, so whatever a test doesn't mention yields
 * no action.
 */
import { expect, it } from 'vitest'
import type { McpServerConfig, Options } from '../agentSdk.ts'
import { buildLiveSessionControlState, normalizeSetMcpServersResult, planReconcile } from './reconcile.ts'

/** An instance of its own each time, as every run builds it. */
const inProcess = (name: string) => ({ type: 'sdk', name, instance: { name } }) as unknown as McpServerConfig
const external = (token: string): McpServerConfig => ({
  type: 'http',
  url: 'http://127.0.0.1:1/mcp',
  headers: { token },
})

const mounted = { interaction: inProcess('interaction'), crm: external('t1') }
const options: Options = {
  permissionMode: 'default',
  model: 'm1',
  settings: { permissions: { deny: ['Bash'] }, language: 'french' },
  mcpServers: mounted,
}
const held = buildLiveSessionControlState(options)
const plan = (wanted: Options) => planReconcile(held, buildLiveSessionControlState({ ...options, ...wanted }))

it('changes in a process only what differs', () => {
  // The interaction instance is a new one, but a mounted in-process server isn't compared; crm is,
  // by its canonical JSON, which is equal.
  const face = { interaction: inProcess('interaction'), crm: external('t1') }
  expect(plan({ mcpServers: face })).toEqual({ ok: true, reason: null, actions: [] })
  expect(planReconcile(held, {}).actions).toEqual([])

  // The held settings are permissions and language: both start as null in the argument, then
  // german replaces the second null.
  const { actions } = plan({ permissionMode: 'plan', model: 'm2', settings: { language: 'german' } })
  expect(actions.map(({ method, argument }) => [method, argument])).toEqual([
    ['setPermissionMode', 'plan'],
    ['setModel', 'm2'],
    // What the last turn had forbidden would stay forbidden otherwise.
    ['applyFlagSettings', { permissions: null, language: 'german' }],
  ])
})

it('only ever adds servers, and leaves the instances alone that handlers may be running in', () => {
  const runtime = inProcess('runtime')
  // crm goes along because its token differs, runtime because it isn't mounted yet; interaction is
  // neither, so the mounted entry stays.
  const { actions } = plan({
    mcpServers: { runtime, interaction: inProcess('interaction'), crm: external('renewed') },
  })
  expect(actions).toMatchObject([{ method: 'setMcpServers', argument: { crm: external('renewed') } }])
  const { argument } = actions[0] as { argument: Record<string, McpServerConfig> }
  expect([argument.interaction, argument.runtime]).toEqual([mounted.interaction, runtime])
  // toEqual would also pass for a rebuilt instance that looks alike; toBe demands the mounted one.
  expect(argument.interaction).toBe(mounted.interaction)
})

// The last case keeps the name interaction but turns it from sdk into http, which counts as lost.
it.each([
  ['mcp_ratchet_break:crm', { interaction: mounted.interaction }],
  ['inprocess_mcp_face_shrunk:interaction', { crm: mounted.crm }],
  ['inprocess_mcp_face_shrunk:interaction', { ...mounted, interaction: external('t1') }],
])('refuses a process with %s', (reason, mcpServers) => {
  // The model differs too, yet the servers are judged first and a refusal carries no actions.
  expect(plan({ mcpServers, model: 'm2' })).toEqual({ ok: false, reason, actions: [] })
})

it('refuses a process that asks no questions for a turn that may', () => {
  const silent = buildLiveSessionControlState({})
  expect(planReconcile(silent, { mcpServers: mounted }).reason).toBe(
    'inprocess_mcp_bridge_bound_added:interaction',
  )
})

it('makes do with any answer about the servers', () => {
  expect(normalizeSetMcpServersResult({ added: ['b', 'a'], errors: { c: 'x'.repeat(1000) } })).toEqual({
    added: ['a', 'b'],
    removed: [],
    errors: { c: 'x'.repeat(300) },
  })
  expect(normalizeSetMcpServersResult({ errors: ['c'] }).errors).toEqual({})
})
