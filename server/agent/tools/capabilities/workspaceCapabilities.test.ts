/*
 * Tests the capability functions through the tools that createTestTools builds, with its `held`
 * object supplying what the stores would: databases, tool servers, skills, mounted names and
 * gates. A test sets `held` first, then asks for a snapshot, a prompt or a presence, and checks
 * what is listed as well as what the model would read. Each test gets a new set of tools, which is
 * ended afterwards.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { normalizeBinding } from '../../../outside/connectors/bindings/capabilityBinding.ts'
import { normalizePolicy } from '../../../outside/connectors/databases/databasePolicy.ts'
import type { BoundDatabase } from '../../../outside/connectors/index.ts'
import { createTestTools } from '../testTools.ts'

const WORKSPACE = '/home/li/finance'

let test: ReturnType<typeof createTestTools>
beforeEach(() => {
  test = createTestTools()
})
afterEach(() => test.end())

/**
 * Options are spread last, so a test can add an employee or replace the workspace.
 */
const snapshotOf = (options = {}) =>
  test.tools.buildWorkspaceCapabilitySnapshot({ workspacePath: WORKSPACE, ...options })

/**
 * Policy and binding go through the real normalisers with next to no input, so expectations about
 * the policy line, such as "max rows 500", rest on their defaults. The name is the id in capitals,
 * which shows whether a text used the one or the other.
 */
const database = (id: string, isWritable = true) => {
  const config = { database: 'sales', host: 'db', defaultSchema: 'public' }
  const connector = { id, name: id.toUpperCase(), databaseEngine: 'postgresql', scope: 'global', config }
  return {
    connector: { ...connector, status: 'connected', hasSecret: true },
    policy: normalizePolicy({}),
    binding: normalizeBinding({ instanceId: id }),
    isWritable,
  } as BoundDatabase
}

describe('databases', () => {
  it('come with the tools that they allow, and are described', async () => {
    // One database that can be written to and one that can't, to show that write tools are decided
    // for each connector.
    test.held.databases = [database('crm'), database('archive', false)]
    const snapshot = await snapshotOf()
    const [crm, archive] = snapshot.capabilities.databaseConnectors
    expect(crm!.tools.all).toContain('execute_database_mutation')
    expect(archive!.tools.all).toContain('query_database')
    expect(archive!.tools.all).not.toContain('execute_database_mutation')
    // The exposure for the run covers both databases, yet equals the list of the writable one,
    // since a single writable connector brings in the write tools.
    expect(snapshot.runtimeExposure.tools.database).toEqual(crm!.tools.all)
    expect(snapshot.capabilities.artifacts).toHaveLength(1)
    // The lines are joined into one string, so they must follow each other directly and in this
    // order.
    expect(test.tools.renderWorkspaceCapabilityPrompt(snapshot)).toContain(
      [
        '- CRM (postgresql, status: connected, scope: global, database: sales)',
        '  - connectorInstanceId: crm',
        '  - allowed schemas: public',
        '  - policy: readwrite, writes require confirmation; DDL forbidden; max rows 500',
      ].join('\n'),
    )
  })

  it('widen the list of a trusted run only', async () => {
    test.held.databases = [database('crm')]
    const snapshot = await snapshotOf()
    const extend = test.tools.extendAllowedToolsForWorkspaceCapabilities
    expect(extend(['Read'], snapshot, {})).toContain('mcp__database__query_database')
    // An empty list stays empty: the capabilities widen a list that already allows something, and
    // don't start one.
    expect(extend([], snapshot, {})).toEqual([])
    expect(extend(['Read'], snapshot, { untrustedChannel: true })).toEqual(['Read'])
  })
})

it('tells an empty workspace from one whose stores cannot be read, and builds both', async () => {
  const empty = await snapshotOf()
  expect(empty.summary).toMatchObject({ total: 0, availableTypes: [] })
  expect(empty.capabilities.systemTools.map(({ name, status }) => [name, status])).toEqual([
    ['mail', 'available'],
    ['database', 'disabled'],
  ])
  // The snapshot still holds two system tools, but the prompt has no section for them, so it stays
  // empty.
  expect(test.tools.renderWorkspaceCapabilityPrompt(empty)).toBe('')
  // The silent log is what sets an empty workspace apart from the degraded one below, whose total
  // is also 0.
  expect(test.env.logged).toEqual([])

  test.held.gates['mail.send'] = false
  // Getters replace the plain values, so the failure happens at the moment a store is read and not
  // while the test is being set up.
  Object.defineProperty(test.held, 'databases', { get: () => fail('store') })
  Object.defineProperty(test.held, 'mcpServers', { get: () => fail('registry') })
  const degraded = await snapshotOf()
  expect(degraded.summary.total).toBe(0)
  expect(degraded.capabilities.systemTools[0]!.status).toBe('disabled')
  // The whole log is compared, so each failing store must warn once, the database before the tool
  // servers, and nothing else may be logged.
  expect(test.env.logged).toEqual([
    'warn [WorkspaceCapabilityContext] Database provider degraded: store',
    'warn [WorkspaceCapabilityContext] MCP provider degraded: registry',
  ])
})

it('shows of a configured tool server neither address nor headers', async () => {
  // The headers are merged in with Object.assign because McpServerEntry doesn't declare them, and
  // a plain literal would be rejected by the type check. The same marker stands in address and
  // headers, so one search finds either.
  test.held.mcpServers = {
    search: Object.assign(
      { url: 'https://x.test/?key=s3cret', useProxy: true },
      { headers: { a: 's3cret' } },
    ),
  }
  const snapshot = await snapshotOf()
  // The entry states neither type nor transport, so "http" is derived from the url alone.
  expect(snapshot.capabilities.mcpServers).toMatchObject([
    { id: 'mcp:search', type: 'http', runtime: 'remote', connectionMode: 'compatibility-proxy' },
  ])
  // Searches the serialised snapshot as a whole, so the marker is found in whatever group it might
  // turn up.
  expect(JSON.stringify(snapshot)).not.toContain('s3cret')
})

describe('skills', () => {
  // Each skill is a case of its own: "audit" lies only in the pool, "weekly" is also mounted by
  // the workspace, and "lost" has no files anywhere.
  const employee = { employeeId: 'emp-1', name: '小林', skills: ['audit', 'weekly', 'lost'] }
  const pooled = (name: string) => join(test.env.paths.getSystemSkillsDir(), name)
  const own = (name: string) => join(WORKSPACE, '.claude', 'skills', name)

  beforeEach(() => {
    // The last name is a path and not a skill name. It has to be filtered out before it is joined
    // to a folder, and the expected lists below don't contain it.
    test.held.mounted = new Set(['weekly', 'pool-only', '../../secrets'])
    // Keyed by folder, so the same name can have several copies. "weekly" has one in the workspace
    // and one in the pool; "imported" lacks the cloud mark and so must not appear in the toolbox.
    test.held.skills = new Map<string, Record<string, unknown>>([
      [own('weekly'), { description: 'the copy of\nthis workspace', effort: 'high', ledger: true }],
      [pooled('weekly'), { description: 'the copy of the pool', cloud: true }],
      [pooled('pool-only'), { title: 'From the pool', effort: 'wrong' }],
      [
        pooled('audit'),
        { description: 'audits', artifacts: [{ artifactType: 'evidence.workspace', required: true }] },
      ],
      [pooled('org-tool'), { description: 'never shown', cloud: true }],
      [pooled('imported'), { description: 'imported by hand' }],
      ['/picked', { description: 'picked' }],
    ])
  })

  it('stand once each, with the copy that is in force', async () => {
    const { skills, summary } = await test.tools.resolveWorkspaceSkillPresence({
      workspacePath: WORKSPACE,
      employee,
      invokedSkills: [
        { name: 'picked', baseDir: '/picked' },
        { name: 'audit', baseDir: '/elsewhere' },
      ],
    })
    // The order is that of collection: mounted, then granted, then picked. "pool-only" has the
    // scope global, as only the pool has its files, and "audit" keeps its employee entry although
    // it was also picked from another folder.
    expect(skills.map(({ name, scope, axis, missing }) => [name, scope, axis, missing])).toEqual([
      ['weekly', 'workspace', 'workspace', false],
      ['pool-only', 'global', 'workspace', false],
      ['audit', 'employee', 'employee', false],
      ['lost', 'employee', 'employee', true],
      ['picked', 'invocation', 'invocation', false],
    ])
    // "weekly" is counted once, under workspace, and the shadowed list still tells that the
    // employee has it too.
    expect(summary).toEqual({
      total: 5,
      byAxis: { workspace: 2, employee: 2, invocation: 1 },
      missing: ['lost'],
      shadowed: [
        {
          name: 'weekly',
          shadowedBy: 'workspace',
          effectiveAxis: 'workspace',
          grantedTo: { employeeId: 'emp-1', name: '小林' },
        },
      ],
    })
  })

  it('carry what they declare', async () => {
    const { capabilities, orgToolbox } = await snapshotOf({ employee })
    const [weekly, poolOnly] = capabilities.skills
    // The line break in the description has become a space, which proves both the clean-up and the
    // choice of the workspace's copy.
    expect(weekly).toMatchObject({
      description: 'the copy of this workspace',
      effort: 'high',
      requiresLedger: true,
    })
    expect(poolOnly).toMatchObject({ displayName: 'From the pool', declarationErrors: ['wrong'] })
    // A wrong effort leaves no property behind, and the error above is the only trace of it.
    expect(poolOnly).not.toHaveProperty('effort')
    // "weekly" has the cloud mark too, but is already at hand, so only "org-tool" is left to
    // offer.
    expect(orgToolbox?.names).toEqual(['org-tool'])
  })

  it('are described the same way whatever is asked and whenever', async () => {
    const first = await test.tools.buildWorkspaceCapabilityContext({ workspacePath: WORKSPACE, employee })
    const later = await test.tools.buildWorkspaceCapabilityContext({ workspacePath: WORKSPACE, employee })
    expect(later.prompt).toBe(first.prompt)
    // A timestamp would make otherwise equal prompts differ from one run to the next.
    expect(first.prompt).not.toMatch(/\d{4}-\d\d-\d\dT/)
    expect(first.prompt).toContain('### Employee skills（数字员工「小林」能力背包）')
    expect(first.prompt).toContain('- ⚠ lost: 背包中已授予，但技能文件当前不可用')
    expect(first.prompt).toContain('### Org toolbox（组织工具库存）\norg-tool\n')
    expect(first.prompt).not.toContain('never shown')
  })

  it('demand the outputs of their contracts, except those that need a trigger', async () => {
    // Builds a new snapshot at each call, so that changes to the held skills show in the next
    // prompt.
    const promptOf = async () => test.tools.renderWorkspaceCapabilityPrompt(await snapshotOf({ employee }))
    const gated = await promptOf()
    // The type is gated, so the skill line names its spec, while the contract section, having
    // nothing else to list, is missing altogether.
    expect(gated).toContain('artifact-specs/evidence.workspace.md')
    expect(gated).not.toContain('### 产出物契约')

    // The required type is gated and drops out, which leaves only the optional one. The text must
    // therefore close with the wording for optional outputs and never speak of a hard requirement.
    const artifacts = [
      { artifactType: 'evidence.workspace', required: true },
      { artifactType: 'some.report' },
    ]
    test.held.skills.set(pooled('audit'), { artifacts })
    expect(await promptOf()).toMatch(/### 产出物契约.*`some.report`.*除上述类型外，不确定时优先内联$/s)
    expect(await promptOf()).not.toContain('硬性要求')

    test.held.skills.set(pooled('audit'), { artifacts: [{ artifactType: 'some.report', required: true }] })
    // The s flag lets the dots run across lines, and $ without the m flag matches only the very
    // end, so the contract section has to be the last one in the prompt.
    expect(await promptOf()).toMatch(
      /一旦在本次运行中实际执行.*硬性要求，不是可选项，必须创建 `some.report`.*除上述硬性要求外，不确定时优先内联$/s,
    )
  })
})

// Each row gives the title, the machine, the options of the run and whether the installation hint
// is expected. Only the first row expects it.
it.each([
  ['on the own computer', { managed: false }, {}, true],
  ['on a managed machine', { managed: true }, {}, false],
  ['for the assistant', { managed: false }, { actorType: 'mivo' }, false],
])('explains how to install what is missing %s', async (_, machine, run, explained) => {
  Object.assign(test.held, machine)
  const { prompt } = await test.tools.buildWorkspaceCapabilityContext({ connectorActivation: {}, ...run })
  // The connector is named in all three cases; what varies is only the hint about installing.
  expect(prompt).toContain('not yet activated: crm')
  expect(prompt.includes('request_runtime_install')).toBe(explained)
})

/**
 * The return type never lets the call stand as the whole body of a getter, whatever type the
 * property has.
 */
function fail(message: string): never {
  throw new Error(message)
}
