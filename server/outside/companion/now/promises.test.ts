/*
 * Checks how promise times are worked out, first on the pure functions of promiseTimes, then with
 * the promises run against a test store and a clock that the test moves by hand. Every late or
 * broken saying is recorded with the clock's time, so a test can compare exact moments. The tests
 * write an item, move the clock or the phase, let the promises look again, and then read the
 * states left in the table.
 */
import { afterEach, expect, test } from 'vitest'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { ItemFact } from '../items/itemFact.ts'
import { createCompanionStore, type ItemRow } from '../store/index.ts'
import { createPromises, type LateSaying } from './promises.ts'
import { historyPromise, leadMs, slotPromise } from './promiseTimes.ts'

const HOUR = 60 * 60_000
/** In Shanghai; the 11th of November 2026 is a Wednesday. */
const at = (day: number, time: string) => Date.parse(`2026-11-${day}T${time}:00+08:00`)

/**
 * Does nothing until a house is made, since the first test opens none; the hook looks the variable
 * up only when it runs.
 */
let end = async () => {}
afterEach(() => end())

test('a promise is a moment at which people look', () => {
  // 16:00 leaves exactly the two hours that a day needs, and 16:01 falls just short. From Sunday
  // the 15th, Monday is named by its weekday, as "明早" is said only on a working day.
  const cases: [day: number, time: string, due: number, label: string][] = [
    [11, '07:30', at(11, '18:00'), '今天下班前'],
    [11, '16:00', at(11, '18:00'), '今天下班前'],
    [11, '16:01', at(12, '09:00'), '明早'],
    [13, '17:00', at(16, '09:00'), '周一早上'],
    [15, '20:00', at(16, '09:00'), '周一早上'],
  ]
  for (const [day, time, due, label] of cases) {
    const slot = slotPromise(at(day, time))
    expect([Date.parse(slot.dueAt), slot.label], `${day} ${time}`).toEqual([due, label])
  }
  const ten = at(11, '10:00')
  const hour = Array.from({ length: 5 }, () => HOUR)
  // Five samples of one hour give 1.5 hours, rounded up to 2: due at 12:00, well before 17:00, an
  // hour ahead of the slot.
  expect(historyPromise(ten, hour, slotPromise(ten))).toMatchObject({ label: '2 小时内', basis: 'history' })
  expect(historyPromise(ten, hour.slice(1), slotPromise(ten))).toBeNull()
  // Due at 17:30, which is less than an hour before the slot at 18:00, so the slot stands.
  expect(historyPromise(at(11, '15:30'), hour, slotPromise(at(11, '15:30')))).toBeNull()
  const made = (hours: number) => ({
    made_at: new Date(0).toISOString(),
    due_at: new Date(hours * HOUR).toISOString(),
  })
  // A fifth of eight hours is 96 minutes, capped at 30; a fifth of one hour is 12 minutes.
  expect([leadMs(made(8)), leadMs(made(1))]).toEqual([HOUR / 2, HOUR / 5])
})

function createHouse(startMs: number) {
  const env = createTestEnvironment()
  end = env.end
  const store = createCompanionStore(env)
  const clock = { now: startMs }
  const said: [kind: LateSaying['kind'], time: number][] = []
  const promises = createPromises({
    store,
    onLate: ({ kind }) => void said.push([kind, clock.now]),
    onChanged() {},
    log: env.log,
    now: () => clock.now,
  })
  const openedAt = new Date(startMs).toISOString()
  const row: ItemRow = {
    item_id: 'work:w',
    kind: 'work',
    owner_user_id: '1',
    source_ref: '{}',
    source_version: '',
    title: '周报',
    speaker: '{}',
    phase: 'doing',
    outcome: null,
    waiting_for: null,
    attention: 'none',
    must: 0,
    gist: null,
    brief: null,
    decide_by: null,
    page: null,
    brakes: null,
    opened_at: openedAt,
    closed_at: null,
    seq: 1,
    updated_at: openedAt,
  }
  // The watch joins promises to this row and reads the phase from it, not from the fact that was
  // written.
  insertRow(store.prepare, 'tp_items', row)
  insertRow(store.prepare, 'tp_attention', {
    item_id: 'work:w',
    registered_at: openedAt,
    revision: 1,
    meaning_fp: '',
    seq: 1,
  })
  // Leaves tp_items as it is; only the promises hear of the fact.
  const write = (fact: Partial<ItemFact>, registered = false) =>
    promises.onItemWritten({
      itemId: 'work:w',
      kind: 'work',
      registered,
      nowMs: clock.now,
      fact: { ownerUserId: '1', speaker: {}, phase: 'doing', openedAt, ...fact } as ItemFact,
    })
  const become = (phase: string) => store.prepare('UPDATE tp_items SET phase = ?').run(phase)
  return { store, clock, said, promises, write, become }
}

const STATES = 'SELECT state FROM tp_promises ORDER BY rowid'

test('somebody who waits hears it before the time is over: late, late, and then that it is broken', () => {
  const it = createHouse(at(11, '10:00'))
  expect(it.write({}, true)).toBe(true)
  // Steps by one minute, as the last promise is given up only a minute before its time: due at
  // 18:00, broken at 17:59.
  for (; it.clock.now < at(14, '00:00'); it.clock.now += 60_000) {
    it.promises.tick()
    if (it.promises.unspokenOverdueRows().length > 0) throw new Error(new Date(it.clock.now).toISOString())
  }
  expect(it.said).toEqual([
    ['late', at(11, '17:30')],
    ['late', at(12, '08:30')],
    ['broken', at(12, '17:59')],
  ])
  expect(it.store.prepare(STATES).pluck().all()).toEqual(['revised', 'revised', 'broken'])
  const item = { item_id: 'work:w', title: '周报', phase: 'doing' }
  expect(it.promises.readPromise(item)).toMatchObject({
    unseenLate: true,
    lateLine: '周报，我没能按时给你回音。',
  })
  // Each of the three rows carries its own saying, so all are marked at once.
  expect(it.promises.markLateSeen('work:w', new Date().toISOString())).toBe(3)
  expect(it.promises.readPromise(item)).toMatchObject({ unseenLate: false, view: { late: true } })
})

test('while a work waits for somebody its time stands still, and what ends in time is kept', () => {
  const it = createHouse(at(11, '10:00'))
  it.write({}, true)
  it.become('waiting')
  it.clock.now = at(12, '12:00')
  it.promises.tick()
  expect(it.said).toEqual([])
  it.become('doing')
  it.promises.watchItem('work:w')
  // The promise was due the evening before, but stayed open while waiting. The first look after
  // that revises it, to 18:00 the same day.
  expect(it.said).toEqual([['late', at(12, '12:00')]])
  it.write({ phase: 'closed', closedAt: new Date(at(12, '13:00')).toISOString() })
  expect(it.store.prepare(STATES).pluck().all()).toEqual(['revised', 'kept'])

  // What has come to nothing was told to nobody.
  it.write({}, true)
  it.write({ phase: 'closed', outcome: 'expired', closedAt: new Date(it.clock.now).toISOString() })
  expect(it.store.prepare(STATES).pluck().all()).toEqual(['revised', 'kept'])

  const old = createHouse(at(11, '10:00'))
  // Two hours exceed the 30 minutes within which a newly registered work still gets a promise.
  old.clock.now += 2 * HOUR
  expect(old.write({}, true)).toBe(false)
})
