/*
 * Opens database files of the first release through the store and checks what becomes of them: one
 * that can be brought forward, and one whose table has a column the store doesn't know. Each test
 * writes its own file under the root of a new environment, then works through the store, and reads
 * the backup directly with SQLite.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { ASSISTANT, EMPLOYEE, SCOPE } from '../testRooms.ts'
import { createSessionRoomStore } from './sessionRoomStore.ts'

let env: TestEnvironment
let filename: string

beforeEach(() => {
  env = createTestEnvironment()
  filename = join(env.root, 'rooms.db')
})
afterEach(() => env.end())

/**
 * Only emp-1 has a cursor in the file below. The figures of 'employee:gone' have no row to go to
 * and are passed over when they are copied.
 */
const USAGE = JSON.stringify({
  input_tokens: 7,
  catchup_deliveries: { 'employee:emp-1': { chars: 30, truncated: true }, 'employee:gone': { chars: 1 } },
})

/** A file of the first release: chat alone, and the delivery figures with the answers. */
function writeFirstRelease(extraColumn = '') {
  const file = new Sqlite(filename)
  // The table has no message_kind and no reasoning_content, and its cursors have no figures. With
  // user_version 1 the steps for versions below 2 and below 5 both run.
  file.exec(`
    CREATE TABLE room_messages (
      message_id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL, workspace_id TEXT NOT NULL, user_id TEXT NOT NULL,
      seq INTEGER NOT NULL, author_kind TEXT NOT NULL CHECK (author_kind IN ('user', 'employee', 'mivo')),
      author_id TEXT, author_name TEXT, to_kind TEXT, to_id TEXT, content TEXT NOT NULL, status TEXT NOT NULL,
      reply_to_message_id TEXT, run_ref TEXT, sources_json TEXT, usage_json TEXT, retrieved_at TEXT, model TEXT,
      persona_version TEXT, latency_ms INTEGER, created_at TEXT NOT NULL, completed_at TEXT, relayed_at TEXT,
      mirror_of TEXT ${extraColumn});
    CREATE TABLE room_participant_cursors (
      conversation_id TEXT, participant_key TEXT, last_delivered_seq INTEGER, updated_at TEXT,
      PRIMARY KEY (conversation_id, participant_key));
    INSERT INTO room_participant_cursors VALUES ('talk', 'employee:emp-1', 2, 'then');
    PRAGMA user_version = 1`)
  const insert = file.prepare(
    `INSERT INTO room_messages (message_id, conversation_id, workspace_id, user_id, seq, author_kind, author_id,
       content, status, usage_json, created_at, relayed_at)
     VALUES (?, 'talk', 'sales', '1', ?, ?, ?, ?, 'complete', ?, '2025-05-01T10:00:00.000Z', ?)`,
  )
  insert.run('q', 1, 'user', '1', '问', null, null)
  // Relayed a day after it was created, and the copying prefers that time: the 30 chars are booked
  // under 2025-05-02.
  insert.run('a', 2, 'mivo', null, '答', USAGE, '2025-05-02T10:00:00.000Z')
  file.close()
}

function open() {
  // Lets go of the file first, so that a second open() in a test starts from what is on disk and
  // not from the connection used before.
  env.databases.close(filename)
  return createSessionRoomStore(env, filename)
}

const CARD = {
  scope: SCOPE,
  messageId: 'card',
  messageKind: 'work_result',
  author: EMPLOYEE,
  content: '{}',
} as const

test('a file of the first release is brought forward once, with a copy of what it was', () => {
  writeFirstRelease()
  const store = open()
  expect([store.supportsHostCards, store.supportsBlockerCards, store.supportsWorkNotices]).toEqual([
    ...[true, true, true],
  ])
  const listed = store.listMessages({ scope: SCOPE })
  expect(listed).toMatchObject({
    messages: [
      { message_id: 'q', content: '问', message_kind: 'chat', reasoning_content: '' },
      { message_id: 'a', content: '答', message_kind: 'chat', usage_json: USAGE },
    ],
  })
  // The copy was taken before the change and must hold both messages in their order.
  const backup = new Sqlite(`${filename}.before-message-kind.bak`, { readonly: true })
  expect(backup.prepare('SELECT content FROM room_messages ORDER BY seq').pluck().all()).toEqual(['问', '答'])
  backup.close()

  const again = open()
  expect(again.appendHostCard(CARD)).toMatchObject({ ok: true })
  // Question and answer are from the day before and the card is no chat, so no rows remain. A
  // count of 1 shows that opening the file again did not add the old delivery a second time.
  const figures = again.listMetricRows({ userId: 1, since: '2025-05-02T00:00:00.000Z' })
  expect(figures).toMatchObject({ rows: [], deliveries: [{ count: 1, chars: 30, truncated: 1 }] })
  // The kinds came in one step, so there was no table with only some of them to be copied later.
  expect(existsSync(`${filename}.before-work-notice.bak`)).toBe(false)
})

test('a table that can not be copied goes on as it is, with chat alone', () => {
  // The added column goes into the table definition as it is, hence the leading comma.
  writeFirstRelease(', unknown_column TEXT')
  const store = open()
  expect([store.available, store.supportsHostCards]).toEqual([true, false])
  expect(store.appendHostCard(CARD)).toMatchObject({ reason: 'unsupported' })
  // The file has messages 1 and 2; the question takes 3 and the begun answer 4.
  const inbound = { authorId: '1', text: 'Q' }
  expect(store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound })).toMatchObject({
    message: { seq: 4, message_kind: 'chat' },
  })
  // Asking for cards is no error where the table has no kinds: consumeCatchup then falls back to
  // chat.
  const offered = store.consumeCatchup({ scope: SCOPE, participant: EMPLOYEE, messageKinds: ['work_result'] })
  expect(offered).toMatchObject({ ok: true })
  // Two old messages and two new ones. '2025' is compared as text and sorts before any full
  // timestamp of that year; the condition on message_kind is left out for a table without kinds.
  expect(store.listMetricRows({ userId: '1', since: '2025' })).toMatchObject({ rows: { length: 4 } })
})
