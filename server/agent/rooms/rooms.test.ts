/*
 * Tests how a room is resolved, who takes part in it, how its messages are merged by time with a
 * transcript, and how a user's conversations are paged. createTestRooms builds the rooms anew
 * before a test and end() closes them after it, so what a test replaces or deletes is done to its
 * own set. The store and the needs are used to prepare a state, and what the rooms then answer is
 * compared with it.
 */
import { utimesSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { admitRoomParticipant, getRoomJoinableParticipants } from './participants.ts'
import { createRoomPopulationReader } from './roomMetrics.ts'
import { ASSISTANT, createTestRooms, EMPLOYEE, SCOPE } from './testRooms.ts'

let it: ReturnType<typeof createTestRooms>
beforeEach(() => {
  it = createTestRooms()
})
afterEach(() => it.end())

/**
 * Makes a new resolver on every call, because the first test changes the needs and the store
 * between calls and wants an answer from the state at that moment.
 */
const resolve = (sessionId = 'talk', userId: number | string = 1, projectName = 'sales') =>
  it.rooms.createSessionRoomResolver()({ projectName, sessionId }, userId)

test('a room is a conversation that exists, belongs to the user and was not deleted', async () => {
  expect(await resolve()).toMatchObject({
    ...SCOPE,
    displayName: '销售空间',
    employeeId: EMPLOYEE.id,
    employeeName: '小林',
    origin: null,
    participants: [
      { kind: 'user', id: '1', role: 'founder', joinedAt: '2026-01-01T00:00:00.000Z' },
      { kind: 'employee', id: EMPLOYEE.id, role: 'founder' },
    ],
  })
  expect(await resolve('bound-only')).toBeNull()
  expect(await resolve('talk', 2)).toBeNull()
  const guard = it.needs.runs.sanitizeCommandSessionOptions
  // The guard's answer is kept except for the session id. The resolver is thus told of a
  // conversation other than the one asked for, and has to answer null instead of opening that one.
  it.needs.runs.sanitizeCommandSessionOptions = async (...input) => {
    const answer = await guard(...input)
    return { ...answer, options: { ...answer.options, sessionId: 'another' } }
  }
  expect(await resolve()).toBeNull()
  // Put back before the deletion, or the last null would be owed to the replaced guard and prove
  // nothing about deleteSession.
  it.needs.runs.sanitizeCommandSessionOptions = guard
  it.store.deleteSession({ scope: SCOPE })
  expect(await resolve()).toBeNull()
})

test('founders are derived, and no stored guest can pose as one', () => {
  const guest = { role: 'guest', joinedAt: '2026-02-02T00:00:00Z' }
  // Of these eight entries three come through. The first entry of the assistant wins over the
  // later one, although that one has the earlier date. A date that can't be read, an assistant
  // with an id, a stored founder and a plain string are dropped.
  const participants = [
    { ...guest, kind: 'user', id: '1' },
    { ...guest, kind: 'employee', id: ' emp-2 ', name: ' 小王 ', brainRef: 'b1' },
    { ...guest, kind: 'mivo', joinedAt: '2026-02-01T00:00:00Z' },
    { ...guest, kind: 'mivo', joinedAt: '2026-01-01T00:00:00Z' },
    { ...guest, kind: 'employee', id: 'emp-3', joinedAt: 'soon' },
    { ...guest, kind: 'mivo', id: 'x' },
    { ...guest, kind: 'employee', id: 'emp-4', role: 'founder' },
    'rubbish',
  ]
  // Without a user id the founder is 'default', so the stored guest '1' is somebody else and
  // stays. With no createdAt the founder's time is lastActivity, taken as it stands. Guests follow
  // by time; the two that joined at the same moment come out with the employee first, though the
  // user was stored first.
  const derived = it.rooms.deriveSessionParticipants({ lastActivity: 'then' }, { participants }, null)
  expect(derived).toEqual([
    { kind: 'user', id: 'default', name: null, role: 'founder', joinedAt: 'then', brainRef: null },
    { ...derived[1], kind: 'mivo', id: null, joinedAt: '2026-02-01T00:00:00.000Z' },
    {
      kind: 'employee',
      id: 'emp-2',
      name: '小王',
      role: 'guest',
      brainRef: 'b1',
      joinedAt: '2026-02-02T00:00:00.000Z',
    },
    { ...derived[3], kind: 'user', id: '1', role: 'guest' },
  ])
  expect(it.rooms.deriveSessionParticipants({}, { participants }, 1, false)).toHaveLength(1)
  // Now the founder is user 1 himself, so the guest with that id falls away: founder, assistant
  // and emp-2 make three.
  expect(it.rooms.deriveSessionParticipants({}, { participants }, 1)).toHaveLength(3)
  // Normalizing a single guest throws on an assistant with a brain, where deriving a list leaves
  // bad entries out.
  expect(() => it.rooms.normalizeGuestParticipant({ ...guest, kind: 'mivo', brainRef: 'b' })).toThrow(
    'Invalid participant brain',
  )
})

test('only who may be asked in is admitted, with the time at which they joined', () => {
  const joinedAt = '2026-01-01T00:00:00.000Z'
  const [assistant] = getRoomJoinableParticipants()
  const room = { participants: [{ ...assistant!, joinedAt }] }
  // The request names only a kind; the time comes from the entry that the room already has.
  expect(admitRoomParticipant(room, { kind: 'mivo' })).toMatchObject({ kind: 'mivo', joinedAt })
  expect(admitRoomParticipant(room, EMPLOYEE)).toBeNull()
  // Without a list of employees the same one was turned away above. Given this entry as the third
  // argument, the call admits them, and as a guest.
  const employee = { ...assistant!, ...EMPLOYEE, kind: 'employee' as const }
  expect(admitRoomParticipant(room, EMPLOYEE, [employee])).toMatchObject({ id: EMPLOYEE.id, role: 'guest' })
})

test('who began a conversation joined it then, however long it goes on', async () => {
  // Without createdAt the founder's time has to come from somewhere else.
  delete it.metadata.talk!.createdAt
  const [transcript = ''] = await it.needs.sessions.getSessionTranscriptFiles('sales', 'talk', '1')
  // The times are in seconds and fall in May 2033. A founder dated by the last change of the
  // transcript would have joined in the future, and the comparison with the clock would fail.
  utimesSync(transcript, 2_000_000_000, 2_000_000_000)
  const founder = (await resolve())!.participants[0]!
  expect(Date.parse(founder.joinedAt)).toBeLessThanOrEqual(Date.now())
})

test('a conversation is shown with its room by time', () => {
  // The name stored here is not the one shown: the merged reply is expected under the name Oza.
  const begun = it.store.beginMessage({
    scope: SCOPE,
    author: { ...ASSISTANT, name: 'Earlier name' },
    inbound: { authorId: '1', text: '多少？' },
  })
  if (!begun.ok) throw new Error(begun.reason)
  const { message_id: messageId, created_at: timestamp } = begun.message
  const takeover = { inboundMessageId: begun.inbound!.message_id, receiptMessageId: messageId } as const
  it.store.createTakeover({ scope: SCOPE, ...takeover, kind: 'follow', trigger: 'mouth' })
  const draft = { type: 'handoff_confirm', draftId: 'd1', lines: ['交给'], actions: [{}] }
  const author = ASSISTANT
  const notice = { scope: SCOPE, messageId: 'n', messageKind: 'work_notice', author } as const
  it.store.appendHostCard({ ...notice, content: JSON.stringify(draft) })
  // Content that is no JSON must not break the timeline; the notice stays in its place with empty
  // text and workNotice null.
  it.store.appendHostCard({ ...notice, messageId: 'damaged', content: '{' })
  it.needs.work.continuousWorkStore.getHandoffDraftForHost = () => ({})

  // The summary has the very timestamp of the reply and is expected right after it, which fixes
  // the order of equal times.
  const merge = (scope = SCOPE) =>
    it.rooms.mergeRoomTimeline(
      [{ timestamp: '2020-01-01', uuid: 'said' }],
      [{ summary: 1, timestamp }],
      scope,
    )
  expect(merge()).toMatchObject([
    { uuid: 'said' },
    { type: 'user', content: '多少？', to: { kind: 'mivo', id: null } },
    { type: 'assistant', status: 'streaming', author: { name: 'Oza' }, takeover: { state: 'undo_window' } },
    { summary: 1 },
    { messageKind: 'work_notice', content: '交给', workNotice: { actions: [] } },
    { messageKind: 'work_notice', content: '', workNotice: null },
  ])
  // Another user gets the two entries passed in and nothing from the room.
  expect(merge({ ...SCOPE, userId: '2' })).toHaveLength(2)

  const file = it.env.databases.open(`${it.env.paths.getSorvaneDir()}/session-rooms.db`)
  // Makes each update of a message fail, so the end of the answer can't be saved and its row stays
  // at 'streaming'. The timeline still has to show it as ended, with a text that asks for the
  // question to be put again.
  file.exec(`CREATE TRIGGER full BEFORE UPDATE ON room_messages BEGIN SELECT RAISE(ABORT, 'full'); END`)
  it.store.completeMessage({ scope: SCOPE, messageId, content: '一百万' })
  expect(merge()[2]).toMatchObject({ status: 'degraded', content: '这条回答没有保存，请重新提问。' })
})

test("a user's conversations are walked once for several readers, and again after a while", async () => {
  let now = 0
  const pages: number[] = []
  let fails = false
  const read = createRoomPopulationReader({
    now: () => now,
    loadProjects: async () => [{ name: 'sales' }],
    async loadSessions(_name, limit, offset) {
      if (fails) throw new Error('unreadable')
      pages.push(offset)
      const sessions = Array.from({ length: limit }, (_, index) => ({ id: `${offset + index}`, title: 'x' }))
      // Only the first page announces another, so a walk takes two pages of 100 and yields 200
      // sessions.
      return { sessions, hasMore: offset === 0 }
    },
  })
  const first = read(1)
  // The promise itself is shared, so a second reader who comes during the walk starts none of his
  // own; 1 and '1' are the same user.
  expect(read('1')).toBe(first)
  const { sessions } = await first
  expect(sessions).toHaveLength(200)
  expect(sessions[0]).toEqual({ id: '0', participants: [] })
  expect(pages).toEqual([0, 100])
  expect(read(1)).toBe(first)
  // At 15 seconds the kept result has run out, and the next read walks again.
  now = 15_000
  fails = true
  await expect(read(1)).rejects.toThrow('unreadable')
  fails = false
  // The clock has not moved since the failure, yet this read walks again: a failed walk is not
  // kept. It left no page behind either, as the throw comes before the push.
  await read(1)
  expect(pages).toEqual([0, 100, 0, 100])
})
