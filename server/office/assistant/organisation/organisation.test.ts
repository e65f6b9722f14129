/*
 * Runs the registry store, the audit log, the permission rules and the workspace routes against
 * files in a test environment that is made anew for each test. Tests steer the code through
 * env.variables and env.paths, which the store and the logger consult on each call, so a path can
 * change midway. Several tests are one long sequence on the same file, where later expectations
 * rest on what earlier lines left behind; their statements can't be reordered freely.
 */
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Fastify from 'fastify'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { RequestUser } from '../../../base/http/requestUser.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { checkPermission, resolvePermissionMode } from './administration.ts'
import { createMivoAuditLogger } from './mivoAuditLogger.ts'
import { createMivoGovernanceService } from './mivoGovernanceService.ts'
import { createMivoStore } from './mivoStore.ts'
import { createOrganisationRoutes } from './organisationRoutes.ts'
import type { EmployeeRecord, Registry } from './registry.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

describe('the registry', () => {
  // Makes a change for store.update. The record holds nothing but an id, hence the cast.
  const hire = (id: string) => (registry: Registry) => {
    registry.employees[id] = { id } as EmployeeRecord
  }

  test('keeps every change, in order, whatever fails in between', async () => {
    // The test creates neither folder, so the first write has to.
    const path = join(env.root, 'new', 'folder', 'organisation.json')
    env.variables.MIVO_REGISTRY_PATH = path
    const store = createMivoStore(env)
    // Edits a loaded registry without an update; the next load must not show it.
    hire('nobody')(await store.load())
    expect((await store.load()).employees).toEqual({})
    // Stands first in the line and edits before it fails, so its edit must be dropped and the
    // updates behind it must still run.
    const refused = store.update(async (registry) => {
      hire('nobody')(registry)
      throw new Error('no room')
    })
    // Ids with a prefix keep their insertion order as object keys, while bare integers would be
    // sorted; so comparing the keys with this list also checks the order of the updates.
    const hired = Array.from({ length: 20 }, (_, index) => `emp-${index}`)
    await Promise.all([
      expect(refused).rejects.toThrow('no room'),
      // A second store on the same file stands in the same line.
      ...hired.map((id, index) => (index % 2 ? store : createMivoStore(env)).update(hire(id))),
    ])
    expect(Object.keys((await store.load()).employees)).toEqual(hired)
    const text = readFileSync(path, 'utf8')
    expect(text).toBe(JSON.stringify(JSON.parse(text), null, 2))
  })

  test('is read whatever its version', async () => {
    const store = createMivoStore(env)
    const path = env.paths.getMivoRegistryPath()
    // Wrongly shaped employees and assignments come back empty, the unknown key is dropped, and
    // version 1 is raised to 2.
    writeFileSync(path, '{"version":1,"extra":1,"employees":"none","assignments":{},"cloud":{"1":{}}}')
    expect(await store.load()).toEqual({
      version: 2,
      skills: {},
      agents: {},
      employees: {},
      assignments: [],
      workspaces: {},
      cloud: { 1: {} },
    })
    // Even a change that does nothing writes the normalized registry, which is how "extra" leaves
    // the file.
    await store.update(() => {})
    expect(readFileSync(path, 'utf8')).not.toContain('extra')
    writeFileSync(path, '{"version":3}')
    expect((await store.load()).version).toBe(3)
  })

  test('a damaged one steps aside for what stood there last, and without that stays as it is', async () => {
    const path = env.paths.getMivoRegistryPath()
    const torn = '{"employees":{"emp-1"'
    writeFileSync(path, torn)
    // No copy has been kept yet, so there is nothing to restore from and the update must fail
    // without touching the file.
    await expect(createMivoStore(env).update(hire('emp-2'))).rejects.toThrow(`没有改动它：${path}`)
    expect(readFileSync(path, 'utf8')).toBe(torn)

    // People write there, too.
    writeFileSync(path, '{"employees":{"emp-1":{"id":"emp-1"}}}')
    // Loading a sound file is enough to keep a copy of it, and the restore below depends on that
    // copy.
    await createMivoStore(env).load()
    writeFileSync(path, torn)
    // A new store remembers nothing, so emp-1 can only come from the copy on disk.
    const store = createMivoStore(env)
    expect(Object.keys((await store.update(hire('emp-2'))).employees)).toEqual(['emp-1', 'emp-2'])
    // Empty text and a bare null count as damage too, not as an empty organisation, and load
    // repairs them just as update does.
    for (const text of ['', 'null']) {
      writeFileSync(path, text)
      expect(Object.keys((await store.load()).employees)).toEqual(['emp-1', 'emp-2'])
    }
    // The names end in the time of the event, so files are found by prefix and compared by
    // content.
    const listAside = (why: string) => {
      const kept = env.paths.getSorvaneDir()
      const names = readdirSync(kept).filter((name) => name.startsWith(`registry.json.${why}-`))
      return names.map((name) => readFileSync(join(kept, name), 'utf8'))
    }
    expect(listAside('damaged')).toEqual([torn, '', 'null'])

    // A removed file, unlike a damaged one, starts an empty registry; the copy with emp-2 is
    // renamed instead of being overwritten.
    rmSync(path)
    expect(Object.keys((await store.update(hire('emp-3'))).employees)).toEqual(['emp-3'])
    expect(listAside('removed')).toEqual([expect.stringContaining('emp-2')])
  })
})

test('the log is told newest first, and a torn line costs that line alone', async () => {
  const logger = createMivoAuditLogger(env)
  expect(await logger.list()).toEqual({ success: true, total: 0, items: [] })
  const log = (action: string, timestamp?: string) =>
    logger.log({
      action,
      actor: '1',
      scope: 'mivo',
      summary: '',
      metadata: {},
      ...(timestamp && { timestamp }),
    })
  await log('first', '2026-01-01T00:00:00.000Z')
  // No newline follows the torn text, so the total of 3 below also shows that the next entry began
  // on a line of its own.
  appendFileSync(env.paths.getMivoAuditLogPath(), '{"action":"torn')
  await log('second')
  await log('third')
  // A limit of 0 is raised to 1. Newest first the entries are third, second, first, so offset 2
  // lands on the first.
  const { total, items } = await logger.list({ limit: 0, offset: 2 })
  expect({ total, items }).toMatchObject({
    total: 3,
    items: [{ action: 'first', timestamp: '2026-01-01T00:00:00.000Z' }],
  })
  // A folder in place of the file makes reading and appending fail: list reports the error, log
  // rejects.
  env.variables.MIVO_AUDIT_LOG_PATH = env.root
  expect(await logger.list()).toMatchObject({
    success: false,
    total: 0,
    error: expect.stringContaining('EISDIR'),
  })
  await expect(log('lost')).rejects.toThrow('EISDIR')
})

test('a mode allows what its level reaches, and some things only when confirmed', () => {
  const modes = ['Admin', 'root', undefined, 'assist']
  // The installed mode is matched without regard to case and caps what is asked: Admin comes down
  // to manage, unknown or absent modes take the installed one, and assist stays as the lower.
  expect(modes.map((asked) => resolvePermissionMode(asked, 'MANAGE'))).toEqual([
    ...['manage', 'manage', 'manage', 'assist'],
  ])
  expect(resolvePermissionMode('root', 'root')).toBe('manage')
  expect(checkPermission('create_skill', 'assist')).toEqual({ allowed: true })
  expect(checkPermission('hire_employee', 'assist')).toEqual({
    allowed: false,
    error: '当前权限模式(assist)不允许执行 hire_employee',
  })
  // Objects inherit a "constructor", so only an own-key lookup lets this name fall under the
  // default rule.
  expect(checkPermission('constructor', 'manage')).toEqual({ allowed: true })
  // Even the highest mode doesn't replace the confirmation.
  expect(checkPermission('retire_employee', 'admin')).toEqual({
    allowed: false,
    requiresConfirm: true,
    error: 'retire_employee 需要显式确认(confirm=true)',
  })
  expect(checkPermission('retire_employee', 'manage', true)).toEqual({ allowed: true })
})

test('workspaces are registered over HTTP, as whoever is signed in', async () => {
  const store = createMivoStore(env)
  const logger = createMivoAuditLogger(env)
  const app = Fastify()
  // Stands in for the sign-in; the id 7 comes back as the actor "7" in the audit log.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 7 } as RequestUser
  })
  await app.register(createOrganisationRoutes(env, createMivoGovernanceService(store, logger), logger))
  const post = async (path: string, payload: object) => {
    const answer = await app.inject({ method: 'POST', url: `/api/mivo/workspaces/${path}`, payload })
    return { status: answer.statusCode, ...answer.json() }
  }

  const first = (await post('register', { id: 'sales', name: '销售', owners: ['1'], path: '/sales' })).data
  expect(first).toMatchObject({ status: 'active', description: '', profile: {}, capabilities: [] })
  expect(await post('sales/status', { status: 'paused' })).toMatchObject({
    data: { id: 'sales', status: 'paused' },
  })
  // The empty owners, the absent path and the null status each keep what is registered, so the
  // workspace stays paused.
  const again = { id: 'sales', name: 'Sales', owners: [], description: 'all', status: null }
  expect((await post('register', again)).data).toMatchObject({
    name: 'Sales',
    owners: ['1'],
    path: '/sales',
    description: 'all',
    status: 'paused',
    createdAt: first.createdAt,
  })
  // With status left out altogether, the paused workspace becomes active again.
  expect((await post('register', { id: 'sales', name: 'Sales' })).data).toMatchObject({ status: 'active' })
  expect((await post('register', { id: '__proto__', name: 'odd' })).data).toMatchObject({ id: '__proto__' })

  expect(await post('none/status', { status: 'paused' })).toEqual({
    status: 400,
    success: false,
    error: 'workspace 不存在',
  })
  // The body asks for a lower mode than registering needs, and the request is held to it.
  expect(await post('register', { id: 'sales', name: 'x', permissionMode: 'assist' })).toMatchObject({
    status: 403,
    success: false,
    code: 'FORBIDDEN',
  })
  // Four registrations and one status change make 5; the two refused requests left no entry, and
  // the limit doesn't reduce the total.
  const audit = (await app.inject('/api/mivo/audit?limit=1&offset=0')).json()
  expect(audit.data).toMatchObject({ total: 5, items: [{ action: 'register_workspace', actor: '7' }] })
  await app.close()
})
