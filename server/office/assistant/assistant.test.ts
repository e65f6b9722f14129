/*
 * Covers two separate things with in-memory data: the migration that renames the assistant's
 * workspaces, and the health record that counts refused AI logins within a time window.
 */
import { expect, test } from 'vitest'
import { createAiHealth } from './aiHealth.ts'
import { runAssistantRenameMigration } from './renameAssistant.ts'

test('the assistant’s workspace gets its present name, unless people have chosen one', async () => {
  const config: Record<string, Record<string, unknown>> = {
    mivo: { displayName: 'Mivo', type: 'mivo' },
    'mivo-old': { displayName: 'Mivo 元智能' },
    'root-mivo': { displayName: 'Mivo 助手', originalPath: '/root/Mivo' },
    own: { displayName: '小欧', type: 'mivo' },
    other: { displayName: 'Mivo' },
  }
  // Hands out the same object for reading and changing, so the migration's edits can be seen in
  // config afterwards.
  const catalogue = {
    loadProjectConfig: async () => config,
    updateProjectConfig: async <T>(change: (entries: typeof config) => T | Promise<T>) => change(config),
  }
  expect(await runAssistantRenameMigration({ catalogue })).toEqual(['mivo', 'mivo-old', 'root-mivo'])
  expect(Object.values(config).map(({ displayName }) => displayName)).toEqual([
    ...['Oza', 'Oza', 'Oza', '小欧', 'Mivo'],
  ])
  // It would be anybody's workspace without its former name.
  expect(config['mivo-old']).toMatchObject({ type: 'mivo' })
  // A second run finds nothing left to rename.
  expect(await runAssistantRenameMigration({ catalogue })).toEqual([])
})

test('three refusals in ten minutes count, until the service answers again', () => {
  const minute = 60_000
  const health = createAiHealth()
  // Recorded one millisecond past minutes 0, 5 and 11. At the check the first is exactly ten
  // minutes old and no longer counts, which leaves two.
  for (const at of [0, 5, 11]) health.recordAiAuthFailure(at * minute + 1)
  expect(health.isAiAuthFailing(11 * minute + 1)).toBe(false)
  // Now the refusals of minutes 5, 11 and 12 lie within ten minutes, which makes three.
  health.recordAiAuthFailure(12 * minute)
  expect(health.isAiAuthFailing(12 * minute)).toBe(true)
  health.recordAiSuccess(12 * minute + 1)
  expect(health.isAiAuthFailing(12 * minute + 1)).toBe(false)
})
