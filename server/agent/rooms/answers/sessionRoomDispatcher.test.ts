/*
 * Drives the rooms through handleRoomMessage with a fake page that records the published events
 * and a fake executor that each test steers by hand. A test typically sends a question without
 * awaiting it, waits until the executor was asked, emits events through what it received, and then
 * compares the page's events with the stored rows. Rooms, page and executor are built anew before
 * each test. Sending resolves once the answer has ended, so awaiting it too early would block a
 * test that still has to emit.
 */
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRooms } from '../index.ts'
import type { RoomParticipant } from '../participants.ts'
import { getSessionRoomDbPath } from '../store/sessionRoomStore.ts'
import {
  createTestExecutor,
  createTestPage,
  createTestRooms,
  EMPLOYEE,
  question,
  SCOPE,
} from '../testRooms.ts'
import { createSessionRoomDispatcher, type SessionRoomDispatcher } from './sessionRoomDispatcher.ts'

/**
 * What adding a participant to the session resolves to; one test holds this promise open to stop
 * an answer halfway.
 */
type Joined = { participant: RoomParticipant; added: boolean }

let it: ReturnType<typeof createTestRooms>
let page: ReturnType<typeof createTestPage>
let answerer: ReturnType<typeof createTestExecutor>

beforeEach(() => {
  it = createTestRooms()
  page = createTestPage()
  answerer = createTestExecutor()
  it.rooms.registerParticipantExecutor('mivo', answerer.executor)
})
// The timers become real again before the rooms are ended, because one test replaces them.
afterEach(() => {
  vi.useRealTimers()
  return it.end()
})

/**
 * Built on each call, so it picks up the page of the current test.
 */
const caller = () => ({ userId: 1, proxy: page.proxy })
const send = (fields: object = {}, to = caller()) => it.rooms.handleRoomMessage(question(fields), to)
/**
 * Goes through the same entry as a question; another userId plays a stranger who still listens on
 * the same page.
 */
const cancel = (messageId: unknown, userId = 1) =>
  it.rooms.handleRoomMessage({ type: 'room-cancel', sessionId: 'talk', messageId }, { ...caller(), userId })

function rows() {
  const listed = it.store.listMessages({ scope: SCOPE })
  return listed.ok ? listed.messages : []
}

test('an answer is streamed, saved with what is known of it, and told to the page', async () => {
  // Marks the employee of this conversation as running, which comes back below as employee_running
  // in the saved usage.
  it.running.push('talk')
  const sent = send({ effort: 'high', fileRefs: ['a.md'] })
  const asked = await answerer.wasAsked()
  expect(asked).toMatchObject({ deepThinking: true, inbound: { seq: 1, fileRefs: ['a.md'] }, catchup: '' })
  // The workspace is kept while the answer is being written and let go once sending has resolved.
  expect(it.kept).toEqual(['sales'])
  asked.emit({ type: 'room-message-reasoning-delta', text: '想' })
  asked.emit({ type: 'room-message-delta', text: '一百' })
  asked.emit({ type: 'room-message-delta', text: '万' })
  asked.emit({
    type: 'room-message-complete',
    text: '一百万',
    usage: { retrieved: false, secret: 1 },
    engine: 'x',
  })
  answerer.finish()
  expect(await sent).toEqual({ ok: true })
  expect(it.kept).toEqual([])

  // The first start carries the question's text, the second belongs to the still empty answer.
  // Deltas are numbered per type: the reasoning delta is 1, and the text deltas begin again at 1
  // and go on to 2.
  expect(page.events.map(({ type, text, deltaSeq }) => [type, text, deltaSeq])).toEqual([
    ['room-message-started', '上月卖了多少？', undefined],
    ['room-message-started', undefined, undefined],
    ['room-participant-joined', undefined, undefined],
    ['room-message-reasoning-delta', '想', 1],
    ['room-message-delta', '一百', 1],
    ['room-message-delta', '万', 2],
    ['room-message-complete', '一百万', undefined],
  ])
  const place = { sessionId: 'talk', projectName: 'sales', clientRequestId: 'r1' }
  for (const event of page.events) expect(event).toMatchObject(place)
  expect(page.events.at(-1)).toMatchObject({ persisted: true, retrieved: false, reasoningContent: '想' })
  expect(page.events.at(-1)).not.toHaveProperty('engine')
  const [, answer] = rows()
  expect(answer).toMatchObject({ status: 'complete', content: '一百万', reasoning_content: '想' })
  // Usage is reduced to known fields: the executor's "secret" is gone, and what it did not report
  // is stored as null.
  expect(JSON.parse(answer!.usage_json!)).toEqual({
    retrieved: false,
    employee_running: true,
    retrieval_provider: null,
    degraded_reason: null,
  })
})

test('a question that can not be taken is refused in words and writes nothing', async () => {
  // Missing parts come first, then conversations that don't exist yet, then ones the caller can't
  // reach, then addressees that can't be asked.
  const refused: [object, string][] = [
    [{ text: ' ' }, 'invalid-request'],
    [{ clientRequestId: 5 }, 'invalid-request'],
    [{ to: null }, 'invalid-request'],
    [{ sessionId: undefined }, 'no-room'],
    [{ sessionId: 'temp-1' }, 'no-room'],
    [{ sessionId: 'unknown' }, 'not-owner'],
    [{ projectName: 'home' }, 'not-owner'],
    [{ to: { kind: 'employee', id: EMPLOYEE.id } }, 'founder-target'],
    [{ to: { kind: 'employee', id: 'emp-2' } }, 'not-participant'],
  ]
  for (const [fields, reason] of refused) {
    expect(await send(fields), JSON.stringify(fields)).toEqual({ ok: false, reason })
    expect(page.events.at(-1)).toMatchObject({ type: 'room-send-rejected', reason })
  }
  // Fresh rooms have no executor registered, so even a valid question is refused, in the words
  // meant for the user.
  const without = createRooms(it.env, it.needs)
  expect(await without.handleRoomMessage(question(), caller())).toEqual({ ok: false, reason: 'no-executor' })
  expect(page.events.at(-1)!.userMessage).toBe('该参与者暂不可用')
  expect(rows()).toEqual([])
})

test('an answer is kept although the folder of its workspace is renamed while it is written', async () => {
  const sent = send()
  const asked = await answerer.wasAsked()
  asked.emit({ type: 'room-message-delta', text: '一百' })
  const file = it.env.databases.open(getSessionRoomDbPath(it.env))
  // Moves both rows from "sales" to "markets" between two deltas, so the rest of the answer has to
  // find its row although the workspace it started in no longer matches.
  file.prepare("UPDATE room_messages SET workspace_id = 'markets'").run()
  asked.emit({ type: 'room-message-delta', text: '万' })
  asked.emit({ type: 'room-message-complete', text: '一百万' })
  answerer.finish()
  await sent
  expect(page.events.at(-2)).toMatchObject({ type: 'room-message-delta', text: '万' })
  expect(page.events.at(-1)).toMatchObject({ type: 'room-message-complete', persisted: true })
  const kept = it.store.listMessages({ scope: { ...SCOPE, workspaceId: 'markets' } })
  expect(kept).toMatchObject({ messages: [{}, { status: 'complete', content: '一百万' }] })
})

test('a question sent again is answered once, and the second page hears of the end', async () => {
  const first = send()
  const asked = await answerer.wasAsked()
  const other = createTestPage()
  const second = send({}, { userId: 1, proxy: other.proxy })
  // Lets the second sending attach itself to the running answer before anything more is emitted.
  await setImmediate()
  // The same request id with other words has another fingerprint, which makes it a conflict and
  // not a repetition.
  expect(await send({ text: 'anders' })).toEqual({ ok: false, reason: 'request-conflict' })
  expect(await send({ clientRequestId: 'r2' })).toEqual({ ok: false, reason: 'busy' })
  asked.emit({ type: 'room-message-delta', text: 'A' })
  asked.emit({ type: 'room-message-complete', text: 'A' })
  answerer.finish()
  expect(await Promise.all([first, second])).toEqual([{ ok: true }, { ok: true }])
  expect(answerer.asked).toHaveLength(1)
  // Deltas are not kept for repeated sendings, so "A" reaches the other page just once, within the
  // completion event.
  const recorded = [
    ...['room-message-started', 'room-message-started', 'room-participant-joined', 'room-message-complete'],
  ]
  expect(other.types()).toEqual(recorded)

  const late = createTestPage()
  // The answer is over by now, so the same four events are replayed from what was recorded and the
  // executor is not asked again.
  expect(await send({}, { userId: 1, proxy: late.proxy })).toEqual({ ok: true })
  expect(late.types()).toEqual(recorded)
  // Whoever was told to wait may ask again, now that the assistant is free.
  const waited = send({ clientRequestId: 'r2' })
  await answerer.wasAsked()
  answerer.finish()
  expect(await waited).toEqual({ ok: true })
})

test('cancelling ends the answer for good, for every page, and only its owner can', async () => {
  const sent = send()
  const asked = await answerer.wasAsked()
  const other = createTestPage()
  const sentAgain = send({}, { userId: 1, proxy: other.proxy })
  await setImmediate()
  asked.emit({ type: 'room-message-reasoning-delta', text: '想' })
  asked.emit({ type: 'room-message-delta', text: '库存' })
  // A stranger's cancel must leave the answer running, hence the look at the signal straight
  // afterwards.
  expect(await cancel(asked.replyMessageId, 2)).toEqual({ ok: false, reason: 'not-owner' })
  expect(asked.signal.aborted).toBe(false)
  expect(await cancel(asked.replyMessageId)).toEqual({ ok: true })
  expect(asked.signal.aborted).toBe(true)
  // Both events come after the end and are ignored; the stored text stays at what had arrived
  // before the cancel.
  asked.emit({ type: 'room-message-delta', text: 'late' })
  asked.emit({ type: 'room-message-complete', text: 'late' })
  // The executor has not returned yet, but nobody waits for it.
  expect(await Promise.all([sent, sentAgain])).toEqual([{ ok: true }, { ok: true }])
  // The rejection is the answer to the stranger's cancel, which was sent through the same page.
  expect(page.types().slice(-2)).toEqual(['room-send-rejected', 'room-message-cancelled'])
  expect(other.types().at(-1)).toBe('room-message-cancelled')
  expect(page.events.at(-1)).toMatchObject({ text: '库存' })
  expect(rows()[1]).toMatchObject({ status: 'cancelled', content: '库存', reasoning_content: '想' })
})

test('a deletion, a second sending and a cancel at the same moment leave nothing behind', async () => {
  // Holds the first question at the point where its two rows exist but the assistant has not
  // joined, so the executor can't have been asked.
  const join = Promise.withResolvers<Joined>()
  it.needs.sessions.upsertSessionParticipant = () => join.promise
  const first = send()
  await expect.poll(() => rows()).toHaveLength(2)
  const messageId = rows()[1]!.message_id

  // None of these is awaited, so the repeated question, the deletion, the cancel and a new
  // question are all under way before the rows are deleted.
  const second = send()
  const release = it.rooms.abortSessionRoom(SCOPE)
  const cancelled = cancel(messageId)
  const during = send({ clientRequestId: 'r2' })
  expect(it.store.deleteSession({ scope: SCOPE })).toMatchObject({ ok: true, deleted: 2 })
  release()
  // The join succeeds after the deletion is over. The first question resumes here and must notice
  // that it was ended, neither announcing the participant nor asking the executor.
  join.resolve({ participant: it.rooms.deriveSessionParticipants({}, {}, 1)[0]!, added: true })

  expect(await first).toEqual({ ok: true })
  for (const late of [second, cancelled, during, send()]) {
    expect(await late).toEqual({ ok: false, reason: 'not-owner' })
  }
  // Gives leftover work a turn to show itself before the test asserts that nothing happened.
  await setImmediate()
  expect(answerer.asked).toEqual([])
  expect(page.types()).not.toContain('room-participant-joined')
  expect(rows()).toEqual([])
})

test('a workspace that is being deleted takes no questions until every deletion is over', async () => {
  const sent = send()
  await answerer.wasAsked()
  const workspace = { workspaceId: 'sales', userId: '1' }
  // Two deletions overlap on the same workspace, and the running answer is cancelled by them.
  const releases = [it.rooms.abortSessionRoom(workspace, true), it.rooms.abortSessionRoom(workspace, true)]
  expect(await sent).toEqual({ ok: true })
  expect(rows()[1]!.status).toBe('cancelled')
  releases[0]!()
  // Releasing the same hold twice counts once: two holds become one, not zero, so the next
  // question is still refused.
  releases[0]!()
  expect(await send({ clientRequestId: 'r2' })).toEqual({ ok: false, reason: 'not-owner' })
  releases[1]!()
  void send({ clientRequestId: 'r3' })
  await answerer.wasAsked()
})

test('whatever goes wrong, the answer ends and the reason stays inside', async () => {
  // In turn: an executor that throws, one that returns without ending its answer, a preparation
  // that refuses with its own reason, and a participant that can't be added.
  const failures: [string, () => void][] = [
    [
      'failed',
      () =>
        it.rooms.registerParticipantExecutor('mivo', {
          run: () => Promise.reject(new Error('private words')),
        }),
    ],
    ['failed', () => it.rooms.registerParticipantExecutor('mivo', { run: async () => {} })],
    [
      'no-transcript',
      () =>
        it.rooms.registerParticipantExecutor('mivo', {
          prepare: async () => ({ ok: false, reason: 'no-transcript' }),
          run: async () => expect.unreachable(),
        }),
    ],
    [
      'failed',
      () => {
        // The executor of the case before is still registered; the reason is "failed" and not
        // "no-transcript" because joining fails first.
        it.needs.sessions.upsertSessionParticipant = () => Promise.reject(new Error('private words'))
      },
    ],
  ]
  for (const [index, [reason, arrange]] of failures.entries()) {
    arrange()
    // Each case needs its own request id, or the recorded end of the previous one would be
    // replayed. The result is ok because the question was taken; the failure is told by the event.
    expect(await send({ clientRequestId: `r${index}` })).toEqual({ ok: true })
    expect(page.events.at(-1)).toMatchObject({ type: 'room-message-error', reason })
    expect(rows().at(-1)).toMatchObject({ status: 'degraded' })
  }
  // The error's own words must not reach the page, the stored rows or the log.
  expect(JSON.stringify([page.events, rows(), it.env.logged])).not.toContain('private words')
})

test('an answer that another server has ended in the file ends on the page, too', async () => {
  const sent = send()
  const asked = await answerer.wasAsked()
  const file = it.env.databases.open(getSessionRoomDbPath(it.env))
  // Ends the row behind the dispatcher's back, so the completion that follows can no longer be
  // saved and the page is told of an error.
  file.exec(`UPDATE room_messages SET status = 'degraded' WHERE status = 'streaming'`)
  asked.emit({ type: 'room-message-complete', text: 'A' })
  answerer.finish()
  expect(await sent).toEqual({ ok: true })
  expect(page.events.at(-1)).toMatchObject({ type: 'room-message-error', persisted: false })
})

test('what happened in the room is taken only when the answer is tried', async () => {
  const author = { kind: 'employee', id: 'emp-2', name: '小王' }
  const begun = it.store.beginMessage({ scope: SCOPE, author })
  if (!begun.ok) throw new Error(begun.reason)
  it.store.completeMessage({ scope: SCOPE, messageId: begun.message.message_id, content: '库存已清点' })

  // A preparation that fails without giving a reason is reported as "context-unavailable".
  it.rooms.registerParticipantExecutor('mivo', { ...answerer.executor, prepare: async () => ({ ok: false }) })
  await send()
  expect(page.events.at(-1)).toMatchObject({ reason: 'context-unavailable' })
  it.rooms.registerParticipantExecutor('mivo', answerer.executor)
  void send({ clientRequestId: 'r2' })
  // The failed attempt did not use the catch-up up, so the next question still brings the
  // colleague's message along.
  expect((await answerer.wasAsked()).catchup).toContain('小王：库存已清点')
})

test('running questions take the places, finished ones make way, and none lasts for ever', async () => {
  const { consumeRoomCatchup, createSessionRoomResolver } = it.rooms
  const parts = { store: it.store, consumeRoomCatchup, resolveRoom: createSessionRoomResolver() }
  // One place and one second make both limits easy to reach.
  const limits = { maxRequests: 1, timeoutMs: 1000 }
  const small: SessionRoomDispatcher = createSessionRoomDispatcher(it.env, it.needs, { ...parts, ...limits })
  small.registerParticipantExecutor('mivo', answerer.executor)
  // Just these two are replaced, so promises and setImmediate go on working while the clock stands
  // still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const first = small.send(question(), caller())
  const asked = await answerer.wasAsked()
  const next = question({ clientRequestId: 'r2' })
  expect(await small.send(next, caller())).toEqual({ ok: false, reason: 'capacity' })
  // Reaches the limit exactly. The executor never finishes, yet the answer ends and its signal
  // fires.
  vi.advanceTimersByTime(1000)
  expect(await first).toEqual({ ok: true })
  expect(asked.signal.aborted).toBe(true)
  expect(page.events.at(-1)).toMatchObject({ type: 'room-message-error', reason: 'timeout' })
  // The first question no longer runs, so it gives up the single place and the one refused before
  // gets through.
  void small.send(next, caller())
  await answerer.wasAsked()
})

test('a server that stops ends its answers in order', async () => {
  const sent = send()
  const asked = await answerer.wasAsked()
  // Closing has to end the answer while it can still be saved, which persisted: true confirms; the
  // executor is never told to finish.
  await it.env.closing.closeAll()
  expect(await sent).toEqual({ ok: true })
  expect(asked.signal.aborted).toBe(true)
  expect(page.events.at(-1)).toMatchObject({ reason: 'interrupted', persisted: true })
})
