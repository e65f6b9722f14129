import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
let key: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
})
afterEach(async () => {
  expect(it.held.now).toBe(0)
  await it.end()
})

const turn = (id: string) => turnOf(id, 'words', { cwd: it.folderOf(key) })
const refuseRecords = (reason: 'scope-mismatch' | 'store-unavailable') => {
  it.needs.rooms.sessionRoomStore.deleteSession = () => ({ ok: false, persisted: false, reason })
}

test('a session goes with its transcript, and is recorded as deleted last', async () => {
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  const shared = it.writeTranscript(key, 's2', [...turn('s2'), ...turn('s3')])
  const { deleteSession } = it.needs.rooms.sessionRoomStore
  it.needs.rooms.sessionRoomStore.deleteSession = (input) => {
    expect(existsSync(transcript)).toBe(false)
    return deleteSession(input)
  }
  for (const id of ['s1', 's2']) await it.sessions.deleteSession(key, id, 1)
  expect(it.roomsDeleted[0]).toEqual({ workspaceId: key, userId: '1', conversationId: 's1' })
  expect(existsSync(shared)).toBe(true)
  await expect(it.sessions.deleteSession(key, '../s1', 1)).rejects.toMatchObject({ statusCode: 400 })
})

test('rooms that can not be used keep no session, except one whose words stay with those of others', async () => {
  refuseRecords('store-unavailable')
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  it.writeTranscript(key, 's2', [...turn('s2'), ...turn('s3')])
  await it.sessions.deleteSession(key, 's1', 1)
  expect(existsSync(transcript)).toBe(false)
  await expect(it.sessions.deleteSession(key, 's2', 1)).rejects.toThrow('store-unavailable')
  expect((await it.sessions.getSessions(key, 5, 0, 1)).sessions.map(({ id }) => id).sort()).toEqual([
    's2',
    's3',
  ])
  refuseRecords('scope-mismatch')
  await expect(it.sessions.deleteSession(key, 'of somebody else', 1)).rejects.toThrow('scope-mismatch')
})

test('what is still at work keeps a session whole', async () => {
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  it.needs.runs.clearRuns = async () => {
    throw new Error('still at work')
  }
  await expect(it.sessions.deleteSession(key, 's1', 1)).rejects.toThrow('still at work')
  expect([existsSync(transcript), it.roomsDeleted.length]).toEqual([true, 0])
})

test('a title that comes too late is written for nobody', async () => {
  it.writeTranscript(key, 's1', turn('s1'))
  await it.sessions.deleteSession(key, 's1', 1)
  await it.sessions.updateSessionMetadata(key, 's1', { displayName: 'too late' }, 1)
  expect(await it.sessions.loadSessionMetadata(key, 1)).toEqual({})
})
