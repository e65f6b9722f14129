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
  it.addSession('sales', 's2', '1')
  it.needs.routines.listRoutines = async (path) => {
    if (path.endsWith('broken')) throw new Error('unreadable')
    return { tasks: [{ enabled: true }, { enabled: false }] }
  }
  const providers = [{ id: 'p1' }, { id: 'p2', label: '公司网关' }]
  it.needs.settings.loadGlobalSettings = async () =>
    ({ agent: { activeProviderId: 'p2', providers } }) as GlobalSettings
  it.needs.memory.listSuppressions = () => {
    throw new Error('must not be opened')
  }
  const before = await it.filesOf('')
  expect(await it.catalogue.collectDesktopWorkspaceInventory(1)).toEqual({
    rootPath: it.root,
    workspaceCount: 3,
    sessionCount: 2,
    routineCount: 2,
    enabledRoutineCount: 1,
    suppressedMemoryCount: 0,
    activeProviderLabel: '公司网关',
    hasAccountDb: true,
  })
  expect(await it.filesOf('')).toEqual(before)
  it.write('.sorvane/memory-governance.db')
  expect(await it.catalogue.collectDesktopWorkspaceInventory(1)).toMatchObject({
    suppressedMemoryCount: null,
  })
  await it.end()
})
