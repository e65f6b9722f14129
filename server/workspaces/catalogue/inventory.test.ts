/*
 * Asks the inventory route of a test catalogue that has its own files and sessions, and compares
 * the files before and after to show that counting changes none.
 */
import Fastify from 'fastify'
import { expect, test } from 'vitest'
import type { GlobalSettings } from '../../host/settings/globalSettings.ts'
import { createTestCatalogue } from './testCatalogue.ts'

test('counts what stays behind, without touching it', async () => {
  const it = createTestCatalogue()
  it.write(
    'sales/.task/tasks.json',
    'sales/a.txt',
    'broken/.task/tasks.json',
    'broken/a.txt',
    '.sorvane/auth.db',
  )
  it.addSession('sales', 's1', '1')
  it.addSession('sales', 's2', '2')
  it.addSession('sales', 's3')
  // `broken` fails, so the expected routines are the two of `sales`, one of them enabled.
  it.needs.routines.listRoutines = async (path) => {
    if (path.endsWith('broken')) throw new Error('unreadable')
    return { tasks: [{ enabled: true }, { enabled: false }] }
  }
  const providers = [{ id: 'p1' }, { id: 'p2', label: '公司网关' }]
  it.needs.settings.loadGlobalSettings = async () =>
    ({ agent: { activeProviderId: 'p2', providers } }) as GlobalSettings
  // There is no memory database yet, so the route has to answer 0 without coming here.
  it.needs.memory.listSuppressions = () => {
    throw new Error('must not be opened')
  }
  const app = Fastify()
  app.register(it.catalogue.openRoutes)
  const ask = async (remoteAddress = '127.0.0.1') =>
    (await app.inject({ url: '/api/desktop/workspace-inventory', remoteAddress })).json()
  // Refused even from this machine while the desktop variable is unset; once it is set, another
  // address is still refused.
  expect(await ask()).toEqual({ error: 'Not found' })
  it.env.variables.KAVRO_DESKTOP_USER_DATA_DIR = '/data'
  expect(await ask('10.0.0.2')).toEqual({ error: 'Not found' })
  const before = await it.filesOf('')
  expect(await ask()).toEqual({
    rootPath: it.root,
    workspaceCount: 3,
    sessionCount: 3,
    routineCount: 2,
    enabledRoutineCount: 1,
    suppressedMemoryCount: 0,
    activeProviderLabel: '公司网关',
    hasAccountDb: true,
  })
  expect(await it.filesOf('')).toEqual(before)
  it.write('.sorvane/memory-governance.db')
  // Now the file exists, the store is asked, and its error shows as null instead of 0.
  expect(await ask()).toMatchObject({ suppressedMemoryCount: null })
  it.env.variables.KAVRO_MULTI_USER_MODE = 'true'
  expect(await ask()).toMatchObject({ sessionCount: 3 })
  await app.close()
  await it.end()
})
