import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
beforeEach(() => {
  it = createTestSessions()
})
afterEach(async () => {
  expect(it.held.now).toBe(0)
  await it.end()
})

test('a session is gone only when the rooms have recorded it', async () => {
  const key = it.addWorkspace('sales')
  const cwd = it.folderOf(key)
  const turn = (id: string) => turnOf(id, 'words', { cwd })
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  const shared = it.writeTranscript(key, 's2', [...turn('s2'), ...turn('s3')])
  const { deleteSession } = it.needs.rooms.sessionRoomStore
  it.needs.rooms.sessionRoomStore.deleteSession = () => ({
    ok: false,
    persisted: false,
    reason: 'scope-mismatch',
  })
  await expect(it.sessions.deleteSession(key, 's1', 1)).rejects.toThrow('scope-mismatch')
  expect(existsSync(transcript)).toBe(true)

  it.needs.rooms.sessionRoomStore.deleteSession = deleteSession
  for (const id of ['s1', 's2']) await it.sessions.deleteSession(key, id, 1)
  expect(it.roomsDeleted[0]).toEqual({ workspaceId: key, userId: '1', conversationId: 's1' })
  expect([transcript, shared].map(existsSync)).toEqual([false, true])
  await expect(it.sessions.deleteSession(key, '../s1', 1)).rejects.toMatchObject({ statusCode: 400 })
})
