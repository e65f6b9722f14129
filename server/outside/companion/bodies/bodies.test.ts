/*
 * Tests what bodies may do and what they get to see, on a real store with a clock that the tests
 * set themselves. `addItem` writes an item together with its attention row; `openActions` and
 * `openViews` then work on the same store, so what one marks as seen changes what the other shows.
 * The functions around them are fakes with fixed answers, apart from the decision clock, which
 * records its calls in `startedClocks`. Several expectations count on the order of the `seq`
 * numbers, so an additional write before them would shift the results.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { BodyDeclaration } from '../../../../contracts/body/declaration.ts'
import type { Now } from '../../../../contracts/body/now.ts'
import { PHONE } from '../../../../contracts/body/testPhone.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { type AttentionRow, type CompanionStore, createCompanionStore, type ItemRow } from '../store/index.ts'
import { addDelivery } from '../telling/deliveryStates.ts'
import { type ActingBody, createBodyActions } from './actions.ts'
import { fileBlocksOf } from './files/manifest.ts'
import { allow } from './gate.ts'
import { clampDeclaration } from './kinds.ts'
import type { BodyRecord } from './registry.ts'
import { createTips } from './tips.ts'
import { createBodyViews } from './views/index.ts'
import { createItemsForBodies } from './views/itemsForBodies.ts'

const HOUR = 3_600_000
/**
 * Claims more than a phone gets, so that `clampDeclaration` has something to take away.
 */
const claimed = { ...PHONE, homeBase: true, expressions: ['icon_state'] } as BodyDeclaration
const phone = clampDeclaration(claimed)!
const robot = clampDeclaration({ ...claimed, kind: 'robot', access: 'managed' })!
/**
 * Has just the fields that the actions and views under test need, hence the cast.
 */
const body = { bodyId: 'bdy_1', ownerUserId: '1', effective: phone } as BodyRecord

let env: TestEnvironment
let store: CompanionStore
let nowMs: number
let startedClocks: unknown[]
beforeEach(() => {
  env = createTestEnvironment()
  store = createCompanionStore(env)
  nowMs = Date.parse('2026-11-12T04:00:00Z')
  startedClocks = []
})
afterEach(() => env.end())

/**
 * Both rows share one `seq`, so the first item of a test gets 1, the second 2. The kind is the
 * part of the id before the colon: "decision:1" becomes a decision. Fields that a test passes
 * replace the defaults. Revision 2 is the default so that there is an older one to have seen.
 */
function addItem(itemId: string, item: Partial<ItemRow> = {}, attention: Partial<AttentionRow> = {}): void {
  const at = new Date(nowMs).toISOString()
  store.inTransaction(() => {
    const seq = store.nextSeq()
    insertRow<ItemRow>(store.prepare, 'tp_items', {
      item_id: itemId,
      kind: itemId.split(':')[0]!,
      owner_user_id: '1',
      source_ref: '{"decisionId":"d"}',
      source_version: 'v',
      title: '周报',
      speaker: '{"workspace":"费用","employee":"小王"}',
      phase: 'waiting',
      waiting_for: 'decision',
      attention: 'needed',
      brakes: '["pause"]',
      opened_at: at,
      seq,
      updated_at: at,
      ...item,
    })
    insertRow<AttentionRow>(store.prepare, 'tp_attention', {
      item_id: itemId,
      registered_at: at,
      revision: 2,
      meaning_fp: 'm',
      seq,
      ...attention,
    })
  })
}

const openActions = () =>
  createBodyActions({
    store,
    items: createItemsForBodies(store),
    log: env.log,
    // Read at each call, so moving `nowMs` also takes effect in actions that were opened before.
    now: () => nowMs,
    scheduleNow() {},
    // With no late lines, a repeated sighting changes nothing, and `seen` answers false.
    markLateSeen: () => 0,
    applyBrake: async ({ action }) => ({ ok: true, line: action }),
    startDecisionClock: (sourceRef) => startedClocks.push(sourceRef),
    reconcileOne: async () => 'same',
    reportPresence() {},
    acceptSay: () => ({ requestId: 'r', received: true, at: '' }),
    saveUpload: async () => ({ uploadId: 'u', bytes: 1, mime: '' }),
    sayAccepted() {},
  })

const openViews = () =>
  createBodyViews({
    store,
    items: createItemsForBodies(store),
    log: env.log,
    now: () => nowMs,
    nowOf: () => ({}) as Now,
    readPromise: () => null,
    orgOf: () => ({ filesToPhone: true }),
    textOf: async () => null,
    tipFor: () => null,
    sayResultsOf: () => [],
    reconcileOne: async () => 'same',
  })

const attentionOf = (itemId: string) =>
  store.prepare<AttentionRow>('SELECT * FROM tp_attention WHERE item_id = ?').get(itemId)!

// The robot starts from the phone's claims and even asks for managed access, but gets the values
// of its kind. Its weak identity then keeps it from saying anything, though not from reporting
// presence.
test('a body gets what its kind may have at most, whatever it says of itself', () => {
  expect(robot).toMatchObject({
    access: 'direct',
    homeBase: false,
    venue: 'public',
    identity: 'weak',
    density: 'state',
    ceiling: 'notify',
    seenSignal: 'none',
  })
  expect(allow('say', robot)).toEqual({ ok: false, code: 'identity_weak' })
  expect(allow('presence', robot)).toEqual({ ok: true })
  expect(phone.homeBase).toBe(false)
})

// Each refused row departs from the allowed first one in a single point, so the code can be traced
// to that point. A ceiling that the gate doesn't know counts as a refusal, not as permission.
test.each([
  [{}, true, undefined],
  [{}, false, 'capability_denied'],
  [{ venue: 'public' }, true, 'capability_denied'],
  [{ density: 'card' }, true, 'capability_denied'],
  [{ contentLeavesInstance: true }, true, 'capability_denied'],
  [{ identity: 'medium' }, true, 'identity_weak'],
  [{ ceiling: 'a grade of a later version' }, true, 'capability_denied'],
])('files go to a phone with %j, where the organisation says %s: %s', (change, filesToPhone, code) => {
  // Changed after the clamping, so that it is the gate that decides here.
  const answer = allow('fetch', { ...phone, ...change } as BodyDeclaration, { org: { filesToPhone } })
  expect(answer).toEqual(code ? { ok: false, code } : { ok: true })
})

test('who has seen an older revision has news to see, and their time to decide hasn’t begun', () => {
  addItem('decision:1')
  const { seen } = openActions()
  // The item is at revision 2, so 1 is recorded as seen but isn't the present one, and no clock
  // starts.
  expect(seen(body, 'decision:1', 1)).toBe(true)
  expect(attentionOf('decision:1')).toMatchObject({ seen_revision: 1, seen_on: 'bdy_1' })
  expect(startedClocks).toEqual([])
  // 9 is cut down to 2, which is the present revision of a waiting decision, so the clock starts.
  // `addItem` took `seq` 1 and the first sighting 2, which leaves 3 for this one.
  expect(seen(body, 'decision:1', 9)).toBe(true)
  expect(attentionOf('decision:1')).toMatchObject({ seen_revision: 2, seq: 3 })
  expect(startedClocks).toEqual([{ decisionId: 'd' }])
  // Null stands for revision 2, which has been seen already.
  expect(seen(body, 'decision:1', null)).toBe(false)
  const theirs: ActingBody = { ...body, ownerUserId: '2' }
  expect(() => seen(theirs, 'decision:1', 1)).toThrow(expect.objectContaining({ code: 'not_found' }))
})

test('"later" is a time within a week, and "ok" takes it back', () => {
  addItem('work:1')
  const { ack } = openActions()
  // An hour ago, eight days ahead, and no time at all, for which NaN stands.
  for (const ahead of [-HOUR, 8 * 24 * HOUR, Number.NaN]) {
    const until = Number.isNaN(ahead) ? null : new Date(nowMs + ahead).toISOString()
    expect(() => ack(body, 'work:1', 'later', until)).toThrow(
      expect.objectContaining({ code: 'invalid_request' }),
    )
  }
  // 13:00 at +08:00 is 05:00 in UTC, one hour after the test's clock. The revision stays 2,
  // because a reply isn't news about the item.
  ack(body, 'work:1', 'later', '2026-11-12T13:00:00+08:00')
  expect(attentionOf('work:1')).toMatchObject({ remind_at: '2026-11-12T05:00:00.000Z', revision: 2 })
  ack(body, 'work:1', 'ok', null)
  expect(attentionOf('work:1')).toMatchObject({ acked: 'ok', remind_at: null })
})

test('only the brakes that an item offers can be pulled', async () => {
  addItem('work:1')
  const { brake } = openActions()
  expect(await brake(body, 'work:1', 'pause')).toEqual({ ok: true, line: 'pause' })
  // "cancel" isn't in the item's list, which by default holds only "pause".
  await expect(brake(body, 'work:1', 'cancel')).rejects.toMatchObject({ code: 'capability_denied' })
})

test('a phone that knows more than the server begins anew, and gets no history', () => {
  const day = 24 * HOUR
  const old = { phase: 'closed', outcome: 'done', waiting_for: null } as const
  // The three items get `seq` 1, 2 and 3. A closed one is left out after 31 days but not after 29,
  // while an open one is sent even after 400.
  addItem('work:old', { ...old, closed_at: new Date(nowMs - 31 * day).toISOString() })
  addItem('work:late', { ...old, closed_at: new Date(nowMs - 29 * day).toISOString() })
  addItem('work:open', { opened_at: new Date(nowMs - 400 * day).toISOString() })
  const { sync, epoch } = openViews()
  // Answers whether the phone has to begin anew, followed by the ids it gets. Unless a test names
  // another epoch, the phone knows the present one.
  const idsOf = (since: number, known = epoch()) => {
    const { full, items } = sync(body, since, known)
    return [full, ...items.map(({ itemId }) => itemId)]
  }
  expect(idsOf(0)).toEqual([false, 'work:late', 'work:open'])
  // What the phone has up to 2 isn't sent again, and with 3 it has everything.
  expect(idsOf(2)).toEqual([false, 'work:open'])
  expect(idsOf(3)).toEqual([false])
  // No `seq` goes beyond 3, so a phone that says 4 can't have it from this store. It gets the full
  // list, still without the old item. Another epoch has the same effect, even with a number that
  // would fit.
  expect(idsOf(4)).toEqual([true, 'work:late', 'work:open'])
  expect(idsOf(3, 'another')).toEqual([true, 'work:late', 'work:open'])
})

test('a notice that comes too late says so, and nothing else', async () => {
  addItem('decision:1')
  const { display } = openViews()
  expect(await display(body, 'decision:1', 2)).toMatchObject({
    current: true,
    category: 'needs_you',
    subtitle: '费用 · 小王',
  })
  // Neither title nor speaker is given away once the notice is out of date, be it because of an
  // older revision or because the item was seen meanwhile.
  const over = { current: false, body: '这件事已经处理了。', subtitle: null, category: 'info' }
  expect(await display(body, 'decision:1', 1)).toMatchObject({ ...over, revision: 1 })
  openActions().seen(body, 'decision:1', null)
  expect(await display(body, 'decision:1', null)).toMatchObject(over)
})

test('who is woken for what they wait for hears of it, also when nothing is left to do', async () => {
  const done = { phase: 'closed', outcome: 'done', waiting_for: null, attention: 'none' } as const
  addItem('answer:1', { ...done, closed_at: new Date(nowMs).toISOString() })
  const { display } = openViews()
  // Asks for the item's present revision, so the answer depends on deliveries and sightings alone.
  const isNews = async () => (await display(body, 'answer:1', 2)).current
  const tell = (purpose: 'primary' | 'reminder') =>
    addDelivery(store, nowMs, { item_id: 'answer:1', revision: 2, purpose, status: 'sent' })
  // The answer is finished and needs no attention, so without a delivery there is nothing to show.
  expect(await isNews()).toBe(false)
  tell('primary')
  expect(await display(body, 'answer:1', 2)).toMatchObject({ current: true, body: '你问的写好了。' })
  openActions().seen(body, 'answer:1', null)
  expect(await isNews()).toBe(false)
  // Puts the reminder an hour after the sighting. It makes the same revision news again, although
  // that was already seen.
  nowMs += HOUR
  tell('reminder')
  expect(await isNews()).toBe(true)
})

test('files that a phone can’t take are named, three of them', () => {
  // With four files the text names the first three, and the number in it counts all four.
  const skipped = ['a', 'b', 'c', 'd'].map((name) => ({ name: `${name}.zip`, reason: 'type' as const }))
  expect(fileBlocksOf({ files: [], skipped }, true)).toEqual([
    { type: 'paragraph', text: '「a.zip」「b.zip」「c.zip」等 4 个文件回电脑看。' },
  ])
})

test('each tip is given once, and its page keeps it', () => {
  const { tipFor } = createTips(store, () => true, env.log)
  const kindFor = (itemId: string) =>
    tipFor('1', phone, { itemId, kind: 'work', phase: 'closed', outcome: 'done' })?.kind
  // The first three items use up the three tips, so the fourth gets none. Asked again, "work:1"
  // has its own tip as before, not the next one and not nothing.
  expect(['work:1', 'work:2', 'work:3', 'work:4', 'work:1'].map(kindFor)).toEqual([
    'amend',
    'share',
    'widget',
    undefined,
    'amend',
  ])
})
