/*
 * Runs session deletion against a workspace made anew for each test, and checks what is gone, what
 * stays and in which order. The tests share the fixture and the workspace key. Several replace a
 * function in the fixture's needs before they delete, to watch a step or to make it fail at a
 * chosen point. What is left of transcripts, metadata and room records then shows how far the
 * deletion came.
 */
import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createSessionRoomStore } from '../../agent/rooms/store/sessionRoomStore.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
let key: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
})
afterEach(async () => {
  // Holds after rejected deletions too: `deleteSession` releases the room and the runs in a
  // `finally`.
  expect(it.held.now).toBe(0)
  await it.end()
})

const turn = (id: string) => turnOf(id, 'words', { cwd: it.folderOf(key) })
/**
 * The refusal is a returned value, not a throw, so the deletion itself decides by the reason
 * whether to go on.
 */
const refuseRecords = (reason: 'scope-mismatch' | 'store-unavailable') => {
  const refuse = () => ({ ok: false, persisted: false, reason }) as const
  Object.assign(it.needs.rooms.sessionRoomStore, { beginDeletion: refuse, deleteSession: refuse })
}

test('a session goes with its transcript, and is recorded as deleted last', async () => {
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  // With turns of `s3` in it the file does not belong to `s2` alone, so deleting `s2` leaves it in
  // place.
  const shared = it.writeTranscript(key, 's2', [...turn('s2'), ...turn('s3')])
  const { deleteSession } = it.needs.rooms.sessionRoomStore
  // Runs inside the deletion: an expectation that fails here rejects the awaited call below.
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
  // Written first, to show that the refusal comes before any metadata is removed.
  await it.sessions.updateSessionMetadata(key, 's2', { displayName: 'kept' }, 1)
  await expect(it.sessions.deleteSession(key, 's2', 1)).rejects.toThrow('store-unavailable')
  expect(await it.sessions.loadSessionMetadata(key, 1)).toMatchObject({ s2: { displayName: 'kept' } })
  expect((await it.sessions.getSessions(key, 5, 0, 1)).sessions.map(({ id }) => id).sort()).toEqual([
    's2',
    's3',
  ])
  refuseRecords('scope-mismatch')
  // An id without a transcript or a begun deletion is unproven, so the rooms are asked before
  // anything is removed. Reaching this step would mean that the refusal came too late.
  it.needs.live.removeCommandOutputs = () => expect.unreachable()
  await expect(it.sessions.deleteSession(key, 'of somebody else', 1)).rejects.toThrow('scope-mismatch')
})

test('a session is not said to be gone from where there is no workspace, such as under its former name', async () => {
  const gone = it.sessions.deleteSession(`${key}-formerly`, 's1', 1)
  await expect(gone).rejects.toMatchObject({ statusCode: 404 })
  expect(it.roomsDeleted).toEqual([])
})

test('what is still at work keeps a session whole', async () => {
  const transcript = it.writeTranscript(key, 's1', turn('s1'))
  // `clearRuns` is awaited before transcripts are even looked for, so its failure leaves
  // everything in place.
  it.needs.runs.clearRuns = async () => {
    throw new Error('still at work')
  }
  await expect(it.sessions.deleteSession(key, 's1', 1)).rejects.toThrow('still at work')
  expect([existsSync(transcript), it.roomsDeleted.length]).toEqual([true, 0])
})

test('a title that comes too late is written for nobody', async () => {
  it.writeTranscript(key, 's1', turn('s1'))
  await it.sessions.deleteSession(key, 's1', 1)
  // Resolves without writing: the note made by `noteDeletion` is withdrawn only when a deletion
  // fails.
  await it.sessions.updateSessionMetadata(key, 's1', { displayName: 'too late' }, 1)
  expect(await it.sessions.loadSessionMetadata(key, 1)).toEqual({})
})

test('a deletion that was cut off goes on at the next start, or when the owner asks again', async () => {
  const { rooms, live, progress } = it.needs
  rooms.sessionRoomStore = createSessionRoomStore(it.env)
  const forgotten: string[] = []
  it.env.departures.conversation.add(({ sessionIds }) => forgotten.push(`cards of ${sessionIds}`))
  progress.telemetry.forgetWords = async ({ sessionId, userId }) => {
    if (userId === '1') forgotten.push(`words of ${sessionId}`)
  }
  const { removeToolLogs } = live
  // The position gives the id: `s1` is finished by the start, `s2` by its owner asking again.
  const goOn = [() => it.sessions.finishSessionDeletions(), () => it.sessions.deleteSession(key, 's2', 1)]
  for (const [index, finish] of goOn.entries()) {
    const id = `s${index + 1}`
    const transcript = it.writeTranscript(key, id, turn(id))
    await it.sessions.updateSessionMetadata(key, id, { displayName: 'secret' }, 1)
    // Fails after the transcript is removed but before anybody is told, so the begun deletion
    // stays recorded as proof.
    live.removeToolLogs = () => Promise.reject(new Error('cut off'))
    await expect(it.sessions.deleteSession(key, id, 1)).rejects.toThrow('cut off')
    expect([existsSync(transcript), forgotten.splice(0)]).toEqual([false, []])
    live.removeToolLogs = removeToolLogs

    // The begun deletion is of user 1, so it proves nothing for user 2, and nothing of user 1 may
    // be forgotten.
    await it.sessions.deleteSession(key, id, 2)
    expect(forgotten.splice(0)).toEqual([])
    await finish()
    expect(forgotten.splice(0)).toEqual([`cards of ${id}`, `words of ${id}`])
    expect(await it.sessions.loadSessionMetadata(key, 1)).toEqual({})
    expect(rooms.sessionRoomStore.listBegunDeletions()).toEqual({ ok: true, scopes: [] })
  }
})
