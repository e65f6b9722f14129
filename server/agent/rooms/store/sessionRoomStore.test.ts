/*
 * Exercises the session room store through its own operations, with a database file under env.root
 * unless a test chooses another place. The environment, file name and store are set anew before
 * each test, and helpers write a question with its answer, read the conversation back or stand in
 * for a restart. Refusals come back as values with a reason, so the tests compare that reason and
 * often count the rows afterwards to see that nothing was left behind.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { ASSISTANT, EMPLOYEE, SCOPE } from '../testRooms.ts'
import { createSessionRoomStore, type SessionRoomStore } from './sessionRoomStore.ts'

let env: TestEnvironment
let filename: string
let store: SessionRoomStore

beforeEach(() => {
  env = createTestEnvironment()
  filename = join(env.root, 'rooms.db')
  store = createSessionRoomStore(env, filename)
})
afterEach(() => env.end())

const inbound = { authorId: '1', text: 'Q' }

/**
 * The given fields replace whole defaults, so a new inbound has to carry its author as well. A
 * refusal is thrown here; tests that expect one call the store directly.
 */
function begin(fields: object = {}) {
  const begun = store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound, ...fields })
  if (!begun.ok) throw new Error(begun.reason)
  return { question: begun.inbound!, reply: begun.message }
}

/** The store as the next process finds it. */
function reopen() {
  // The close matters: opening the file afresh runs the layout update, which ends replies that
  // still stream.
  env.databases.close(filename)
  store = createSessionRoomStore(env, filename)
}

/**
 * A refused listing gives an empty array too, so a length of 0 alone does not prove that the room
 * could be read.
 */
const rows = () => {
  const listed = store.listMessages({ scope: SCOPE })
  return listed.ok ? listed.messages : []
}

test('a question and its answer take the next places together, or none', () => {
  const first = begin()
  expect([first.question.seq, first.reply.seq]).toEqual([1, 2])
  expect(first.question).toMatchObject({ author_id: '1', to_kind: 'mivo', content: 'Q', status: 'complete' })
  expect(first.reply).toMatchObject({ status: 'streaming', reply_to_message_id: first.question.message_id })

  // This id is already in the table. Had the new question been kept although its answer was
  // refused, there would be three rows and the next question would get place 4 instead of 3.
  const taken = { messageId: first.reply.message_id }
  expect(store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound, ...taken })).toMatchObject({
    reason: 'invalid-transition',
  })
  expect(rows()).toHaveLength(2)
  expect(begin().question.seq).toBe(3)
})

test('what does not fit together is refused and leaves nothing', () => {
  const { question, reply } = begin()
  const elsewhere = { ...SCOPE, conversationId: 'other' }
  // Each entry spoils the valid input built in the loop. Malformed authors, scopes and inbounds
  // come first, then a conversation that belongs to another user or workspace. The last three try
  // to answer a question put to someone else, an answer, and a question from another conversation.
  const attempts: [object, string][] = [
    [{ author: { kind: 'user', id: '1' } }, 'invalid-input'],
    [{ author: { kind: 'mivo', id: 'x' } }, 'invalid-input'],
    [{ author: { kind: 'employee' } }, 'invalid-input'],
    [{ scope: { ...SCOPE, conversationId: '' } }, 'invalid-input'],
    [{ inbound: { text: 'Q' } }, 'invalid-input'],
    [{ inbound, replyToMessageId: question.message_id }, 'invalid-input'],
    [{ scope: { ...SCOPE, userId: '2' } }, 'scope-mismatch'],
    [{ scope: { ...SCOPE, workspaceId: 'home' } }, 'scope-mismatch'],
    [{ author: EMPLOYEE, inbound: null, replyToMessageId: question.message_id }, 'invalid-reply'],
    [{ inbound: null, replyToMessageId: reply.message_id }, 'invalid-reply'],
    [{ scope: elsewhere, inbound: null, replyToMessageId: question.message_id }, 'invalid-reply'],
  ]
  for (const [fields, reason] of attempts) {
    const input = { scope: SCOPE, author: ASSISTANT, inbound, ...fields }
    // The fields serve as the message of the assertion, so a failure names the attempt.
    expect(store.beginMessage(input), JSON.stringify(fields)).toMatchObject({ ok: false, reason })
  }
  expect(rows()).toHaveLength(2)
})

test('an answer ends once, and only for its owner', () => {
  const { question, reply } = begin()
  const target = { scope: SCOPE, messageId: reply.message_id }
  const stranger = { ...target, scope: { ...SCOPE, userId: '2' } }
  // A stranger hears the same reason as for an answer that has already ended, not scope-mismatch.
  expect(store.cancelMessage(stranger)).toMatchObject({ reason: 'invalid-transition' })
  // The question was complete from the start, so there is nothing to cancel.
  expect(store.cancelMessage({ ...target, messageId: question.message_id })).toMatchObject({ ok: false })
  expect(store.canStreamMessage(target)).toEqual({ canStream: true })

  const ended = store.completeMessage({ ...target, content: 'A', usage: { retrieved: false }, latencyMs: 5 })
  expect(ended).toMatchObject({
    persisted: true,
    message: { status: 'complete', content: 'A', latency_ms: 5 },
  })
  expect(store.canStreamMessage(target)).toEqual({ canStream: false })
  expect(store.failMessage(target)).toMatchObject({ reason: 'invalid-transition' })
  expect(rows()[1]).toMatchObject({ content: 'A', usage_json: '{"retrieved":false}' })
})

test('an end that could not be saved ends the answer all the same, also after a restart', () => {
  const { reply } = begin()
  const target = { scope: SCOPE, messageId: reply.message_id }
  const file = env.databases.open(filename)
  // From here on updates of messages fail while inserts and reads still work. The error text plays
  // the part of content that must not reach the log.
  file.exec(
    `CREATE TRIGGER full BEFORE UPDATE ON room_messages BEGIN SELECT RAISE(ABORT, 'secret text'); END`,
  )
  expect(store.completeMessage({ ...target, content: 'A' })).toMatchObject({ ok: true, persisted: false })
  expect(rows()[1]).toMatchObject({ status: 'streaming', content: '' })
  // The row still says streaming, so this answer can't come from the file: the store remembers the
  // end in unsavedEnds.
  expect(store.canStreamMessage(target)).toEqual({ canStream: false })
  expect(store.cancelMessage(target)).toMatchObject({ reason: 'invalid-transition' })
  expect(env.logged.join('\n')).toMatch(/terminal not saved/)
  expect(env.logged.join('\n')).not.toMatch(/secret text|'A'/)

  // The trigger has to go before reopening, since the layout update itself writes to the streaming
  // row and would fail as a whole.
  file.exec('DROP TRIGGER full')
  reopen()
  // Nothing in the file tells of the completion, so the new store finds a streaming row and marks
  // it as interrupted.
  expect(rows()[1]).toMatchObject({ status: 'degraded', usage_json: '{"degraded_reason":"interrupted"}' })
  expect(rows()[1]!.completed_at).not.toBeNull()
})

test('a file that is not ours is left alone', () => {
  const newer = join(env.root, 'newer.db')
  const file = new Sqlite(newer)
  file.pragma('user_version = 999')
  file.close()
  const text = join(env.root, 'text.db')
  writeFileSync(text, 'This is a letter and no database. '.repeat(50))
  // The third path lies below a plain file, where no database can be created; there are no bytes
  // to compare for it.
  for (const path of [newer, text, join(text, 'below.db')]) {
    const before = path.startsWith(`${text}/`) ? null : readFileSync(path)
    // Emptied for each path, so that the count below covers this store alone: one line, although
    // it is asked several times.
    env.logged.length = 0
    const other = createSessionRoomStore(env, path)
    expect([other.available, other.supportsHostCards]).toEqual([false, false])
    expect(other.listMessages({ scope: SCOPE })).toEqual({
      ok: false,
      persisted: false,
      reason: 'store-unavailable',
    })
    expect(env.logged).toHaveLength(1)
    if (before) expect(readFileSync(path).equals(before)).toBe(true)
  }
})

test('a file that could not be opened is tried again after a while', () => {
  let now = 0
  writeFileSync(filename, 'half a file that is no database. '.repeat(50))
  store = createSessionRoomStore(env, filename, { now: () => now })
  expect(store.available).toBe(false)
  rmSync(filename)
  // The obstacle is gone, but the clock has not moved, so the failed opening still holds.
  expect(store.available).toBe(false)
  now += 30_000
  expect(store.available).toBe(true)
  expect(begin().question.seq).toBe(1)
})

test('what is said after the file was deleted is kept in a new one', () => {
  begin()
  // The store is not told of the deletion and has to notice it by itself. If it went on with the
  // old connection, the next exchange could vanish with the removed file.
  rmSync(filename)
  begin()
  reopen()
  // Two rows and not four: the first exchange went with the deleted file.
  expect(rows()).toHaveLength(2)
})

test('of a long room only the end is read, and of that only what was answered', () => {
  for (const text of ['一', '二', '三', '四']) {
    const { reply } = begin({ inbound: { authorId: '1', text: `${text}？` } })
    const end = { scope: SCOPE, messageId: reply.message_id, content: text }
    if (text === '三') store.failMessage(end)
    else store.completeMessage(end)
  }
  // The exchanges fill places 1 to 8, so 9 covers them all. 四 and its question have 3 characters,
  // the failed 三 is passed over, and 二 with its question brings the sum to 6. The exchange that
  // crosses the limit of 5 is thus kept whole, and 一 is left out.
  const listed = store.listRecentExchanges({ scope: SCOPE, beforeSeq: 9, chars: 5 })
  expect(listed).toMatchObject({ messages: ['二？', '二', '四？', '四'].map((content) => ({ content })) })
})

test('rooms can live in memory', () => {
  // No reopening here, because a database in memory ends with its connection.
  store = createSessionRoomStore(env, ':memory:')
  begin()
  expect(rows()).toHaveLength(2)
})

test('a host card is written once, by who may sign it', () => {
  const author = { kind: 'workspace', id: 'sales' }
  const card = {
    scope: SCOPE,
    messageId: 'res-1',
    messageKind: 'work_result',
    author,
    content: '{}',
  } as const
  expect(store.appendHostCard(card)).toMatchObject({ ok: true, replayed: false, message: { seq: 1 } })
  // The same card again is answered with the stored row and takes no new place.
  expect(store.appendHostCard(card)).toMatchObject({ ok: true, replayed: true, message: { seq: 1 } })
  // A known id counts as a repetition only in the same conversation and with the same kind. The
  // table's own checks would let the assistant sign a work_result, so that refusal has to come
  // from the store.
  const refused: [object, string][] = [
    [{ scope: { ...SCOPE, conversationId: 'other' } }, 'invalid-transition'],
    [{ messageKind: 'work_blocker' }, 'invalid-transition'],
    [{ messageKind: 'chat' }, 'invalid-input'],
    [{ messageId: 'n', author: ASSISTANT }, 'invalid-input'],
    [{ messageId: 'n', messageKind: 'work_notice', author: EMPLOYEE }, 'invalid-input'],
  ]
  for (const [fields, reason] of refused) {
    expect(store.appendHostCard({ ...card, ...fields }), JSON.stringify(fields)).toMatchObject({ reason })
  }
  expect(rows()).toHaveLength(1)
})

test('a deleted room never opens again, and its takeover fails', () => {
  begin()
  const takeover = { scope: SCOPE, inboundMessageId: 'm1', kind: 'follow', trigger: 'mouth' } as const
  store.createTakeover(takeover)
  expect(store.deleteSession({ scope: { ...SCOPE, userId: '2' } })).toMatchObject({
    reason: 'scope-mismatch',
  })
  expect(rows()).toHaveLength(2)

  expect(store.deleteSession({ scope: SCOPE })).toMatchObject({
    deleted: 2,
    failedTakeovers: [{ state: 'failed', failureReason: 'room_deleted' }],
  })
  // Deleting again succeeds with nothing left to do, so a caller may repeat it.
  expect(store.deleteSession({ scope: SCOPE })).toMatchObject({ ok: true, deleted: 0, failedTakeovers: [] })
  expect(store.isSessionDeleted({ scope: SCOPE })).toBe(true)
  // The reason differs by operation: a new message hears not-owner, cards and takeovers hear
  // session-deleted.
  expect(store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound })).toMatchObject({
    reason: 'not-owner',
  })
  const notice = { messageId: 'n', messageKind: 'work_notice', author: ASSISTANT, content: '{}' } as const
  expect(store.appendHostCard({ scope: SCOPE, ...notice })).toMatchObject({ reason: 'session-deleted' })
  expect(store.createTakeover({ ...takeover, inboundMessageId: 'm2' })).toMatchObject({
    reason: 'session-deleted',
  })
})

test("deleting a workspace leaves other users' and workspaces' rooms", () => {
  begin()
  // One differs from SCOPE in the user, the other in the workspace, so a deletion that checked
  // just one of the two would show.
  const others = [
    { ...SCOPE, conversationId: 'b', userId: '2' },
    { ...SCOPE, conversationId: 'c', workspaceId: 'home' },
  ]
  for (const scope of others) begin({ scope })
  const ofAll = [SCOPE, ...others]
  for (const scope of ofAll) store.consumeCatchup({ scope, participant: EMPLOYEE })
  expect(store.deleteWorkspace({ scope: SCOPE })).toMatchObject({ ok: true, deleted: 2 })
  const counts = ofAll.map((scope) => {
    // A refused listing puts false into the counts and so can't pass for an empty room.
    const listed = store.listMessages({ scope })
    return listed.ok && listed.messages.length
  })
  expect(counts).toEqual([0, 2, 2])
  // Unlike a room deleted by itself, this conversation can begin again, from place 1.
  expect(begin().question.seq).toBe(1)
})

test('a conversation has one takeover at a time, which moves only from where it is expected', () => {
  const asked = { scope: SCOPE, inboundMessageId: 'm1', kind: 'follow', trigger: 'mouth' } as const
  const created = store.createTakeover(asked)
  if (!created.ok) throw new Error(created.reason)
  const { takeoverId } = created.takeover
  expect(takeoverId).toMatch(/^tko_/)
  // The same inbound message gets the takeover it already has; a different one is refused while
  // that is open.
  expect(store.createTakeover(asked)).toMatchObject({ replayed: true, takeover: { takeoverId } })
  expect(store.createTakeover({ ...asked, inboundMessageId: 'm2' })).toMatchObject({
    reason: 'takeover-busy',
  })
  expect(store.getTakeover({ userId: '2', takeoverId })).toEqual({ ok: true, takeover: null })

  const waiting = { questionMessageId: 'q', receiptMessageId: 'r1' }
  store.setTakeoverState({ takeoverId, to: 'awaiting_user', patch: waiting })
  // The second receipt is there to lose: r1 stays once it is set, while the hand session fills an
  // empty field.
  const answered = { handSessionRef: 'hand', receiptMessageId: 'r2' }
  expect(store.setTakeoverState({ takeoverId, to: 'running', patch: answered })).toMatchObject({
    changed: true,
    takeover: { questionMessageId: 'q', receiptMessageId: 'r1', handSessionRef: 'hand', finishedAt: null },
  })
  // The repeated w1 is recorded once, and an effect without a ref is kept as well.
  for (const ref of ['w1', 'w1', null]) {
    store.markTakeoverCommitted({ takeoverId, effect: { type: 'claim', ref } })
  }
  // The state is running, so the expected undo_window does not match; that is reported as
  // unchanged, not refused.
  expect(store.setTakeoverState({ takeoverId, from: ['undo_window'], to: 'undone' })).toMatchObject({
    changed: false,
  })
  const done = store.setTakeoverState({ takeoverId, to: 'done' })
  expect(done).toMatchObject({
    changed: true,
    takeover: { committed: true, committedEffects: [{ ref: 'w1' }, { ref: null }] },
  })
  expect(store.setTakeoverState({ takeoverId, to: 'failed' })).toMatchObject({
    changed: false,
    takeover: { state: 'done' },
  })
  expect(store.listTakeoversByStateForHost({ states: ['done'] })).toMatchObject({
    takeovers: [{ takeoverId }],
  })
  // A finished takeover no longer counts as active, so m2, refused before, is now accepted.
  expect(store.createTakeover({ ...asked, inboundMessageId: 'm2' })).toMatchObject({ replayed: false })
})
