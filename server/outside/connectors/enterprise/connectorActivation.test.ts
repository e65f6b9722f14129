/*
 * Runs activation, workspace bindings and database access against the connectors that
 * createTestConnectors builds anew before each test. ENTRIES are published for org-1 first; a test
 * then changes given.held to switch the organisation or archive a workspace. Mounts are read
 * through planOf, databases through the bound list. The steps within a test build on what earlier
 * ones stored, so they cannot be reordered freely.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { encodeProjectKey } from '../../../workspaces/catalogue/projectKey.ts'
import { folderIdOf } from '../../../workspaces/catalogue/renamedArchives.ts'
import { createPlace } from '../../../workspaces/place/index.ts'
import { createBindingStore } from '../bindings/bindingStore.ts'
import { createTestConnectors } from '../testConnectors.ts'

/**
 * The entries differ in shape on purpose of coverage: jira-mcp has an id instead of a key and
 * spells its activation with an underscore, yet is expected to behave as an on-demand connector
 * under that id.
 */
const ENTRIES = [
  { key: 'hr', activation: 'always' },
  { key: 'github-mcp', activation: 'on-demand', description: '代码' },
  { id: 'jira-mcp', activation: 'on_demand', policy: 'required', name: 'Jira' },
  { name: 'without a key' },
]

let given: ReturnType<typeof createTestConnectors>
beforeEach(async () => {
  given = createTestConnectors()
  // Activations are stamped with the bound organisation and count only under it, so it has to be
  // set before a test activates anything.
  given.held.orgId = 'org-1'
  await given.connectors.syncConnectorAvailability({ orgId: 'org-1', entries: ENTRIES })
})
afterEach(() => given.end())

const planOf = async (workspacePath: string, sessionId = '') => {
  const plan = await given.connectors.resolveConnectorActivationState({ workspacePath, sessionId })
  // Sorted, so that the expectations do not depend on the order in which keys entered the plan.
  return [...plan.mountKeys].sort()
}

test('a connector is mounted where it was activated, and nowhere else', async () => {
  const { connectors, held } = given
  expect(await planOf('/sales')).toEqual(['hr'])
  // The trailing slash is deliberate: the plans below ask for '/sales' and must find this record.
  await connectors.activateConnector({ key: 'github-mcp', workspacePath: '/sales/' })
  await connectors.activateConnector({
    key: 'jira-mcp',
    scope: 'session',
    workspacePath: '/sales',
    sessionId: 's-1',
  })
  // Three views of the same two records: s-2 shares the workspace but not the conversation, so it
  // lacks jira-mcp; s-1 in '/other' keeps jira-mcp, because a session activation is not tied to a
  // path.
  expect(await planOf('/sales', 's-1')).toEqual(['github-mcp', 'hr', 'jira-mcp'])
  expect(await planOf('/sales', 's-2')).toEqual(['github-mcp', 'hr'])
  expect(await planOf('/other', 's-1')).toEqual(['hr', 'jira-mcp'])
  // Answered from the policies that the latest plan left behind, so a plan must have been resolved
  // before this.
  expect([
    connectors.isConnectorActivationConfirmationExempt('jira-mcp'),
    connectors.isConnectorActivationConfirmationExempt('hr'),
  ]).toEqual([true, false])

  // Without a sessionId the activation in s-1 does not count, which is why jira-mcp is offered as
  // not activated and its tool rule is pruned below. 'Read' belongs to no connector and stays.
  const plan = await connectors.resolveConnectorActivationState({ workspacePath: '/sales' })
  expect(connectors.renderActivatedConnectorPrompt(plan)).toBe('[企业连接器 · 本空间已启用] github-mcp')
  expect(connectors.renderUnactivatedConnectorPrompt(plan)).toContain('\n- jira-mcp：Jira\n')
  const rules = ['Read', 'mcp__hr__find', 'mcp__jira-mcp__search']
  expect(connectors.pruneAllowedToolsForSkippedConnectors(rules, plan)).toEqual(['Read', 'mcp__hr__find'])

  // The next organisation publishes something of the same name.
  held.orgId = 'org-2'
  // The published records are untouched, so hr stays; only the activations stamped org-1 stop
  // counting. They count again once the organisation is switched back.
  expect(await planOf('/sales', 's-1')).toEqual(['hr'])
  held.orgId = 'org-1'
  const place = { workspacePath: '/sales', sessionId: 's-1' }
  // No scope is asked for, so the answer names the single one that was removed. Asking again is no
  // error, just removed: false.
  expect(await connectors.deactivateConnector({ key: 'github-mcp', ...place })).toMatchObject({
    scope: 'workspace',
  })
  expect(await connectors.deactivateConnector({ key: 'github-mcp', ...place })).toMatchObject({
    removed: false,
  })
  await expect(connectors.deactivateConnector({ key: 'hr', ...place })).rejects.toThrow('由公司策略常驻')

  expect(await planOf('/sales', 's-1')).toEqual(['hr', 'jira-mcp'])
  const deleted = { projectName: 'sales', sessionIds: ['s-1'], userId: '1' }
  // The workspace activation is gone already, so this shows that the end of the conversation takes
  // the session's one with it.
  await given.env.departures.conversation.tell(deleted)
  expect(await planOf('/sales', 's-1')).toEqual(['hr'])
})

test('only what is published can be activated, and only in workspaces that are there', async () => {
  const { connectors, held } = given
  await expect(connectors.activateConnector({ key: 'gone', workspacePath: '/sales' })).rejects.toThrow(
    '可用集',
  )
  // With neither path nor session the scope falls to workspace, whose target is then empty.
  await expect(connectors.activateConnector({ key: 'github-mcp' })).rejects.toThrow('需要 workspacePath')
  held.archived = '/sales'
  await expect(connectors.activateConnector({ key: 'github-mcp', workspacePath: '/sales' })).rejects.toThrow(
    'ARCHIVED',
  )
  held.archived = ''
  await connectors.activateConnector({ key: 'github-mcp', workspacePath: '/sales' })
  const listKeys = (asked?: string[]) =>
    connectors.listWorkspaceActivatedConnectorKeys({ workspacePath: '/sales', ...(asked && { asked }) })
  // Connectors in every run are left out unless asked for, hence hr only in the second list. The
  // unpublished 'gone' is ignored although it is asked for.
  expect([await listKeys(), await listKeys(['gone', 'hr'])]).toEqual([['github-mcp'], ['github-mcp', 'hr']])
  // A later workspace in the same place begins without.
  await connectors.revokeWorkspaceBindings('/sales')
  expect(await planOf('/sales')).toEqual(['hr'])
  await connectors.syncConnectorAvailability({ orgId: 'org-1', entries: [] })
  const plan = await connectors.resolveConnectorActivationState({ workspacePath: '/sales' })
  expect(plan).toMatchObject({ enforced: false, available: [] })
})

test('a database serves where it is bound, and writes only where both sides allow it', async () => {
  const { connectors, env } = given
  // A second store over the same environment, whose workspace check lets everything pass, so the
  // test can write bindings directly.
  const bindings = createBindingStore(env, { playbooks: { assertWorkspaceAvailable() {} } })
  const database = { host: 'db', database: 'crm', username: 'u', password: 'p' }
  const { id } = await connectors.createDatabaseInstance(database)
  const find = async (workspacePath: string) =>
    (await connectors.listBoundDatabases({ workspacePath })).databases.map(({ isWritable }) => isWritable)
  expect(await find('/sales')).toEqual([true])
  // The id stays the same, so each call changes one record and need only name what differs.
  const bind = (more: object) => bindings.upsertBinding({ id: 'b', instanceId: id, ...more })
  await bind({ scope: 'project', workspacePath: '/sales/', permissions: { mode: 'readonly' } })
  expect([await find('/sales'), await find('/other')]).toEqual([[false], []])
  await bind({ permissions: { mode: 'readwrite', operations: ['read', 'write'] } })
  expect(await find('/sales')).toEqual([true])
  await connectors.updateDatabaseInstance(id, { policy: { mode: 'readonly' } })
  expect(await find('/sales')).toEqual([false])

  // Once expired, the binding no longer confines the database to '/sales', so '/other' sees it,
  // still read-only by the instance's own policy. A disabled binding, by contrast, hides it in
  // both places.
  await bind({ policy: { expiresAt: '2020-01-01T00:00:00Z' } })
  expect(await find('/other')).toEqual([false])
  await bind({ policy: { expiresAt: null }, status: 'disabled' })
  expect([await find('/sales'), await find('/other')]).toEqual([[], []])
})

test('databases and activations go with the folder that people rename, and not with its name', async () => {
  const { connectors, env } = given
  const at = (name: string) => join(env.root, name)
  const folders = new Map<string, string>()
  for (const name of ['sales', 'next', 'home']) {
    mkdirSync(at(name))
    folders.set((await folderIdOf(at(name)))!, at(name))
  }
  await connectors.activateConnector({ key: 'github-mcp', workspacePath: at('sales') })
  const database = { host: 'db', database: 'crm', username: 'u', password: 'p' }
  await connectors.createDatabaseInstance({ ...database, scope: 'workspace', workspacePath: at('next') })
  const place = createPlace(env)
  await place.noteFolders(folders)
  // The first rename frees the name that the second one takes, so 'sales' now means the folder
  // that used to be 'next'.
  renameSync(at('sales'), at('sales 2025'))
  renameSync(at('next'), at('sales'))
  await place.followAtStart()

  const arrivals = await place.listArrivals()
  // The order matters: what belongs to 'sales' must move away before the records of 'next' arrive
  // under that name, or both would move on together.
  expect(arrivals.map(({ from }) => from)).toEqual([at('sales'), at('next')])
  const placeOf = (folder: string) => ({ projectName: encodeProjectKey(folder), folder })
  for (const { from, to } of arrivals) {
    await env.arrivals.workspace.tell({ ...placeOf(to), formerly: placeOf(from) })
  }
  const countDatabases = async (name: string) =>
    (await connectors.listBoundDatabases({ workspacePath: at(name) })).databases.length
  expect([await planOf(at('sales 2025')), await planOf(at('sales'))]).toEqual([['github-mcp', 'hr'], ['hr']])
  // The database was made in 'next', so it is now found under 'sales', while the activation has
  // gone to 'sales 2025'.
  expect([await countDatabases('sales 2025'), await countDatabases('sales')]).toEqual([0, 1])
})
