/*
 * Runs owner notify and the outbox together against a test store, with a clock moved by hand and a
 * channel that only records. Item and attention rows go straight into the tables, consider turns
 * them into a delivery row, and outbox.tick hands on what is due. Presence, bodies, clock and
 * channel answers are shared variables, reset before each test and read at the moment of use, so a
 * test can change them between two ticks.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { clampDeclaration, type OwnersBody, UNREGISTERED_BODIES } from '../bodies/kinds.ts'
import { computeWeek } from '../metrics/weekFigures.ts'
import {
  type AttentionRow,
  type CompanionStore,
  createCompanionStore,
  type DeliveryRow,
  type ItemRow,
} from '../store/index.ts'
import { type Channel, createChannels, type Notice, type NoticeResult } from './channel.ts'
import { createOutbox, type OutboxParts } from './outbox.ts'
import { createOwnerNotify } from './ownerNotify.ts'
import type { PresenceState } from './presence.ts'
import { createQuietHours } from './quietHours.ts'
import { readRecentReported } from './recentReported.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

let env: TestEnvironment
let store: CompanionStore
let nowMs: number
let presence: PresenceState
let bodies: OwnersBody[]
let sent: Notice[]
/** What the channel answers next; it takes everything once there is nothing left. */
let answers: (Error | NoticeResult)[]

/**
 * The priority is set after the clamp and decides the order: rankBodies puts 10 before 20, so
 * bdy_first is tried first.
 */
const phone = (bodyId: string, priority = 10): OwnersBody => ({
  bodyId,
  ownerUserId: '1',
  kind: 'ios',
  wakePlatform: 'apns',
  lastSeenAt: null,
  effective: {
    ...clampDeclaration({ ...UNREGISTERED_BODIES[0]!.effective, kind: 'ios', wake: 'envelope_fetch' })!,
    priority,
  },
  registered: true,
  channelId: 'direct',
  reachable: true,
})

const channel: Channel = {
  id: 'direct',
  access: 'direct',
  serves: () => true,
  reachable: () => true,
  async deliver(notice) {
    // Recorded before the answer is known, so sent counts attempts, failed ones included, and not
    // arrivals.
    sent.push(notice)
    const answer = answers.shift() ?? { ok: true, ref: 'stream:1' }
    if (answer instanceof Error) throw answer
    return answer
  },
}

/**
 * Both halves share one store and one clock, but overrides in given reach only the outbox.
 * Presence and bodies are read through functions, so values assigned after open still count.
 */
function open(given: Partial<OutboxParts> = {}) {
  const parts = {
    store,
    presenceOf: () => ({ state: presence, unsureSince: null }),
    bodiesOf: () => bodies,
    quietHours: createQuietHours(env),
    now: () => nowMs,
  }
  const outbox = createOutbox(env.log, {
    ...parts,
    channels: createChannels([channel]),
    readPromise: () => null,
    lineFor: async () => '周报等你拿个主意。',
    badgeOf: () => 1,
    beforeDeliver: async () => null,
    ...given,
  })
  // With wake doing nothing, consider only writes its row, and a test has to call tick itself.
  const notify = createOwnerNotify(env.log, { ...parts, wake: () => {}, decisionClock: { hold: () => {} } })
  return { outbox, notify }
}

/**
 * Unless overridden, the item needs attention and its revision 1 is unseen, which by day means a
 * notice at once for an absent owner. Its times come from nowMs, so set the clock first.
 */
function addItem(itemId: string, item: Partial<ItemRow> = {}, attention: Partial<AttentionRow> = {}): void {
  const at = new Date(nowMs).toISOString()
  insertRow<ItemRow>(store.prepare, 'tp_items', {
    item_id: itemId,
    kind: 'work',
    owner_user_id: '1',
    source_ref: '{}',
    source_version: 'v',
    title: '周报',
    phase: 'waiting',
    waiting_for: 'decision',
    attention: 'needed',
    must: 0,
    opened_at: at,
    seq: 1,
    updated_at: at,
    ...item,
  })
  insertRow<AttentionRow>(store.prepare, 'tp_attention', {
    item_id: itemId,
    registered_at: at,
    revision: 1,
    meaning_fp: 'm',
    seq: 1,
    ...attention,
  })
}

/**
 * Writes past the notify code, so a test that raises the revision has to call consider itself
 * afterwards.
 */
const change = (itemId: string, columns: Partial<AttentionRow>) => {
  const set = Object.keys(columns).map((column) => `${column} = @${column}`)
  store
    .prepare(`UPDATE tp_attention SET ${set.join(', ')} WHERE item_id = @itemId`)
    .run({ ...columns, itemId })
}
const attentionOf = (itemId: string) =>
  store.prepare<AttentionRow>('SELECT * FROM tp_attention WHERE item_id = ?').get(itemId)!
/**
 * Rows can share a created_at while the clock stands still; rowid then keeps the order of
 * insertion, on which [0] and at(-1) rely.
 */
const deliveries = () =>
  store.prepare<DeliveryRow>('SELECT * FROM tp_deliveries ORDER BY created_at, rowid').all()
const statuses = () => deliveries().map(({ purpose, status }) => `${purpose} ${status}`)

beforeEach(() => {
  env = createTestEnvironment()
  store = createCompanionStore(env)
  // Ten in the morning where the owner lives.
  nowMs = Date.parse('2026-11-11T02:00:00Z')
  presence = 'away'
  bodies = [phone('bdy_first'), phone('bdy_second', 20)]
  sent = []
  answers = []
})
afterEach(() => env.end())

test('a notice goes out once, and says nothing of its item to whoever carries it', async () => {
  const { outbox, notify } = open()
  addItem('work:1')
  notify.consider('work:1')
  // Finds the primary delivery of revision 1 and answers already_handled, so no second row is
  // added.
  notify.consider('work:1')
  await Promise.all([outbox.tick(), outbox.tick()])
  await outbox.tick()
  expect(sent).toHaveLength(1)
  expect(Object.keys(sent[0]!.envelope)).toHaveLength(7)
  expect(JSON.stringify(sent[0]!.envelope)).not.toContain('周报')
  expect(sent[0]!.projection).toMatchObject({ title: '周报', ozaLine: '周报等你拿个主意。' })
  expect(notify.sweep()).toBe(0)
})

test('who sits before the screen is left to see it there, and what they have seen is no news', async () => {
  const { outbox, notify } = open()
  presence = 'present'
  for (const itemId of ['work:1', 'work:2']) {
    addItem(itemId)
    notify.consider(itemId)
  }
  // This reaches the not_before set by the two minutes of grace, and yet both stay held while the
  // owner is present.
  nowMs += 2 * MINUTE
  await outbox.tick()
  expect(statuses()).toEqual(['primary held', 'primary held'])
  change('work:1', { seen_revision: 1 })
  presence = 'away'
  nowMs += 2 * MINUTE
  await outbox.tick()
  expect(statuses()).toEqual(['primary superseded', 'primary sent'])

  change('work:2', { revision: 2 })
  answers = [{ ok: false, retryable: true, reason: 'timeout' }]
  notify.consider('work:2')
  await outbox.tick()
  expect(deliveries().at(-1)).toMatchObject({ status: 'failed', last_error: 'timeout' })
  change('work:2', { seen_revision: 2 })
  nowMs += HOUR
  await outbox.tick()
  // One notice for revision 1 and the failed attempt for revision 2, which isn't repeated once
  // that revision has been seen.
  expect(sent).toHaveLength(2)
  expect(deliveries().at(-1)!.status).toBe('superseded')
})

test.each([
  ['refuses', { ok: false, retryable: true, reason: 'timeout' } as const],
  ['throws', new Error('broken')],
])('a channel that %s is tried four times, and then the next device has its turn', async (_, failure) => {
  answers = [failure, failure, failure, failure]
  const { outbox, notify } = open()
  addItem('work:1')
  notify.consider('work:1')
  const pauses: number[] = []
  for (let attempt = 1; attempt < 4; attempt++) {
    await outbox.tick()
    const [{ next_attempt_at, attempts, status }] = deliveries() as [DeliveryRow]
    expect({ attempts, status }).toEqual({ attempts: attempt, status: 'failed' })
    pauses.push(Date.parse(next_attempt_at!) - nowMs)
    await outbox.tick()
    expect(sent).toHaveLength(attempt)
    nowMs = Date.parse(next_attempt_at!)
  }
  expect(pauses).toEqual([30 * SECOND, 2 * MINUTE, 10 * MINUTE])
  // The clock stands at the end of the third pause: the fourth attempt fails, and the second
  // device follows without a further wait.
  await outbox.tick()
  await outbox.tick()
  expect(statuses()).toEqual(['primary expired', 'escalation sent'])
  expect(sent.map(({ body }) => body.bodyId)).toEqual([...Array(4).fill('bdy_first'), 'bdy_second'])
})

test('what nobody looks at is told on one more device, but not at night', async () => {
  const { outbox, notify } = open()
  nowMs = Date.parse('2026-11-11T13:50:00Z')
  addItem('work:1')
  notify.consider('work:1')
  await outbox.tick()
  nowMs += 14 * MINUTE
  await outbox.tick()
  expect(sent).toHaveLength(1)
  // The first notice went out at 21:50 local time. It is now 22:06, so the second one is written
  // but held until 08:00, midnight UTC.
  nowMs += 2 * MINUTE
  await outbox.tick()
  expect(deliveries().at(-1)).toMatchObject({ status: 'held', not_before: '2026-11-12T00:00:00.000Z' })
  nowMs = Date.parse('2026-11-12T00:00:00Z')
  await outbox.tick()
  nowMs += HOUR
  await outbox.tick()
  expect(sent.map(({ body }) => body.bodyId)).toEqual(['bdy_first', 'bdy_second'])
})

test('a notice that falls due at night waits for the morning, unless its decision would not', async () => {
  const { outbox, notify } = open()
  // For a present owner decide doesn't ask about quiet hours: at 22:03 local time it sets 22:05,
  // so the tick has to check them again.
  presence = 'present'
  nowMs = Date.parse('2026-11-11T14:03:00Z')
  addItem('work:1')
  // This is 08:30 local time. wouldMiss adds an hour to the end of the quiet hours, and 08:30 is
  // before 09:00, so this decision can't wait; work:1 has must 0 and can.
  const at = '2026-11-12T00:30:00Z'
  addItem('decision:1', { kind: 'decision', must: 1, decide_by: JSON.stringify({ at, ifNot: '' }) })
  for (const itemId of ['work:1', 'decision:1']) notify.consider(itemId)
  presence = 'away'
  nowMs += 2 * MINUTE
  await outbox.tick()
  expect(sent.map(({ envelope }) => envelope.itemId)).toEqual(['decision:1'])
  expect(deliveries()[0]).toMatchObject({ status: 'held', not_before: '2026-11-12T00:00:00.000Z' })
})

test('what was promised comes although its owner is there, and is settled with it', async () => {
  const { outbox, notify } = open()
  presence = 'present'
  const closed = { phase: 'closed', outcome: 'done', waiting_for: null, attention: 'none' }
  // closed_at has to be less than a day old, or consider would answer no_news despite the promise.
  addItem('turn:1', { ...closed, closed_at: new Date(nowMs).toISOString() }, { owed_kind: 'promised' })
  notify.consider('turn:1')
  // The first round ends with the 60 seconds of finish grace, and the check opening the second
  // shows that nothing went out yet. After three minutes it has gone, with the owner still
  // present.
  for (const wait of [MINUTE, 2 * MINUTE]) {
    expect(sent).toHaveLength(0)
    nowMs += wait
    await outbox.tick()
  }
  expect(sent).toHaveLength(1)
  expect(attentionOf('turn:1').owed_settled).toBe('sent')
  // Nothing was promised about another one.
  addItem('turn:2', { ...closed, closed_at: new Date(nowMs).toISOString() })
  expect(notify.consider('turn:2')).toEqual({ reason: 'no_attention' })
  const week = { ownerUserId: '1', fromMs: nowMs - HOUR, toMs: nowMs + HOUR }
  expect(computeWeek(store, week).brief).toBe(1)
})

test('an owed notice that never arrived goes to the next device', async () => {
  // Not retryable, so a single failure expires the delivery, where a timeout would get four
  // attempts.
  answers = [{ ok: false, retryable: false, reason: 'address_invalid' }]
  const { outbox, notify } = open()
  const closed = { phase: 'closed', outcome: 'done', waiting_for: null, attention: 'none' }
  addItem('turn:1', { ...closed, closed_at: new Date(nowMs).toISOString() }, { owed_kind: 'promised' })
  notify.consider('turn:1')
  await outbox.tick()
  // A failed delivery must leave the debt open for the next device to settle.
  expect(attentionOf('turn:1').owed_settled).toBeNull()
  await outbox.tick()
  expect(statuses()).toEqual(['primary expired', 'escalation sent'])
  expect(attentionOf('turn:1').owed_settled).toBe('sent')
})

test('a notice in flight is never sent again, whether the server was killed or its disk was full', async () => {
  const { outbox, notify } = open()
  addItem('work:1', {}, { owed_kind: 'delegated' })
  notify.consider('work:1')
  // The trigger lets the channel take the notice and then aborts the update that would record it
  // as sent.
  store
    .prepare(`CREATE TRIGGER full BEFORE UPDATE ON tp_deliveries WHEN new.status = 'sent'
    BEGIN SELECT raise(ABORT, 'full'); END`)
    .run()
  await outbox.tick()
  await outbox.tick()
  expect(deliveries()[0]).toMatchObject({ status: 'queued', channel_ref: 'inflight' })

  // The next process knows only that it was on its way.
  store.prepare('DROP TRIGGER full').run()
  const { outbox: next } = open()
  await next.tick()
  // Counts the one row left in flight. It ends as sent, marked interrupted_unknown, without the
  // channel being asked a second time.
  expect(next.recover()).toBe(1)
  await next.tick()
  expect(deliveries()[0]).toMatchObject({ status: 'sent', last_error: 'interrupted_unknown' })
  expect(sent).toHaveLength(1)
})

test('a reminder comes at its hour, and waits until somebody can be reached', async () => {
  const { outbox } = open()
  const remind_at = new Date(nowMs + HOUR).toISOString()
  addItem('work:1', {}, { seen_revision: 1, remind_at })
  const reachable = bodies
  bodies = []
  nowMs += 2 * HOUR
  await outbox.tick()
  // With nobody to reach, the overdue remind_at has to stay, or the reminder would be lost.
  expect(attentionOf('work:1').remind_at).toBe(remind_at)
  bodies = reachable
  await outbox.tick()
  await outbox.tick()
  expect(sent.map(({ purpose }) => purpose)).toEqual(['reminder'])
  expect(attentionOf('work:1').remind_at).toBeNull()
})

test('the time of a decision begins with its notice, and not when that fails', async () => {
  answers = [new Error('broken')]
  const clock: string[] = []
  const { outbox, notify } = open({
    async beforeDeliver() {
      clock.push('starts')
      // The outbox has to call undo when the delivery fails, which puts 'is held' between the two
      // starts.
      return { decideBy: { at: '2026-11-11T04:00:00Z', ifNot: '先不做' }, undo: () => clock.push('is held') }
    },
  })
  addItem('decision:1', { kind: 'decision' })
  notify.consider('decision:1')
  await outbox.tick()
  nowMs += MINUTE
  await outbox.tick()
  expect(clock).toEqual(['starts', 'is held', 'starts'])
  // The item has no decide_by of its own; this deadline comes from what beforeDeliver returned.
  expect(sent.at(-1)!.projection.decideBy).toEqual({ at: '2026-11-11T04:00:00Z', ifNot: '先不做' })
})

test('what was told or seen lately is listed, and a new turn of events is not seen yet', async () => {
  const { outbox, notify } = open()
  const title = '老早的事'
  addItem('work:old', { title }, { seen_revision: 1, seen_at: new Date(nowMs).toISOString() })
  // One day past the default of seven, so work:old drops out.
  nowMs += 8 * 24 * HOUR
  addItem('work:1')
  notify.consider('work:1')
  await outbox.tick()
  const seenAt = new Date(nowMs + MINUTE).toISOString()
  // Seen only as revision 1 while it stands at 2, so seen is false.
  addItem('work:2', { title: '合同' }, { revision: 2, seen_revision: 1, seen_at: seenAt })
  addItem('work:3', {}, { seen_revision: null })
  expect(readRecentReported(store, '1', { nowMs })).toEqual([
    { itemId: 'work:1', title: '周报', at: new Date(nowMs).toISOString(), seen: false },
    { itemId: 'work:2', title: '合同', at: seenAt, seen: false },
  ])
})
