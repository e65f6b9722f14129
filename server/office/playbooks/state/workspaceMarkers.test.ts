/*
 * Takes one workspace through a first marker, a repeat, a new release, a second playbook and a
 * damaged file. Each step builds on the file the one before has left.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createWorkspaceMarkers } from './workspaceMarkers.ts'

test('a workspace stays whose it is, and remembers who else has applied something', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const folder = join(env.root, 'desk')
  mkdirSync(folder)
  const file = join(folder, '.claude/mivo-playbook.json')
  const markers = createWorkspaceMarkers(env)
  // This null is kept for a minute; the read after the write sees the marker only because writing
  // drops what was kept.
  expect(markers.readPlaybookMarkerSync(folder)).toBeNull()
  const first = { playbookId: 'desk', workspaceSlug: 'front', manifestHash: 'a' }
  const written = await markers.writePlaybookMarker(folder, first)
  expect(markers.readPlaybookMarkerSync(folder)).toEqual(written)
  // Version, source and the list of others have nothing in them yet, so they are left out.
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')))).toEqual([
    'playbookId',
    'workspaceSlug',
    'manifestHash',
    'createdAt',
  ])
  // An unchanged inode shows that the repeated write didn't replace the file.
  const { ino } = statSync(file)
  await markers.writePlaybookMarker(folder, first)
  expect(statSync(file).ino).toBe(ino)

  const renewed = { playbookId: 'desk', workspaceSlug: 'other', version: '2.0.0', source: 'local' as const }
  // The slug stays "front" though the release says "other", and the hash stays "a" because the
  // release brings none.
  expect(await markers.writePlaybookMarker(folder, renewed)).toEqual({
    ...written,
    version: '2.0.0',
    source: 'local',
  })
  const guest = { playbookId: 'guest', workspaceSlug: 'x', version: '1.0.0', manifestHash: 'b' }
  const applied = [
    { playbookId: 'guest', version: '1.0.0', manifestHash: 'b', appliedAt: expect.any(String) },
  ]
  const both = await markers.writePlaybookMarker(folder, guest)
  expect(both).toMatchObject({ playbookId: 'desk', version: '2.0.0', appliedPlaybooks: applied })
  expect(await markers.writePlaybookMarker(folder, guest)).toEqual(both)

  writeFileSync(file, '{"playbookId":" "}')
  expect(await markers.readPlaybookMarker(folder)).toBeNull()
})
