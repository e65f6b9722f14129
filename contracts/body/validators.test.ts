/*
 * Checks what the contracts for devices accept and refuse. Most tests take a valid sample, spread
 * it into a copy with one change and look at the validator's verdict, so a refusal can be put down
 * to that change. `item` and `now` are shared by several tests and must stay valid and unmodified.
 * The grade comparison and the file kinds are tested directly as functions.
 */
import { expect, test } from 'vitest'
import { notStrongerThan } from './declaration.ts'
import { fileKindOf } from './fileKindOf.ts'
import { ENVELOPE_KEYS } from './notification.ts'
import { PUBLIC_NOW_KEYS } from './now.ts'
import { PHONE } from './testPhone.ts'
import {
  validateDeclaration,
  validateEnvelope,
  validateFileShared,
  validateFileTicket,
  validateItem,
  validateItemDetail,
  validateNow,
  validatePublicNow,
  validateSayRequest,
  validateSync,
} from './validators.ts'

const at = '2026-11-14T08:30:00.000Z'
/**
 * Keeps all rules between fields: the id begins with `work:`, and as the item is still being done,
 * it needs no `closedAt` or `waitingFor` and has no outcome.
 */
const item = {
  itemId: 'work:cw_1',
  kind: 'work',
  revision: 1,
  seq: 4,
  title: '周报',
  speaker: { workspace: '费用审核', employee: null },
  phase: 'doing',
  outcome: null,
  waitingFor: null,
  attention: 'none',
  must: false,
  gist: null,
  ozaLine: '周报在做。',
  brief: [],
  promise: { dueAt: at, label: '今天下班前', state: 'open', late: false },
  decideBy: null,
  page: { mode: 'native' },
  brakes: ['pause', 'cancel'],
  seen: null,
  openedAt: at,
  closedAt: null,
}
/**
 * Holds only the required fields; tests add the optional ones themselves.
 */
const now = {
  protocol: 1,
  asOf: at,
  ttlSec: 90,
  tier: 'working',
  workState: 'thinking',
  gaze: false,
  counts: { needsYou: 0, doing: 1, handedBack: 0, notes: 0 },
  quietHours: false,
  speakerNameShown: true,
  line1: '我这边没有要你管的。',
  line2: '手上 1 件在做。',
  line2Target: null,
}

/**
 * Gives undefined when there are no issues, so a value that is wrongly accepted fails the
 * comparison too.
 */
const messagesOf = (result: { ok: boolean; issues?: { message: string }[] }) =>
  result.issues?.map(({ message }) => message)

test('a declaration that the server may still refuse for its kind or protocol is well formed', () => {
  // Protocol 0 lies below `PROTOCOL_MIN`, yet the schema only asks for a whole number from 0 up,
  // and for a kind only its spelling counts.
  for (const change of [{}, { protocol: 0 }, { protocol: 9 }, { kind: 'toaster' }, { homeBase: true }]) {
    expect(validateDeclaration({ ...PHONE, ...change }).ok, JSON.stringify(change)).toBe(true)
  }
  expect(validateDeclaration({ ...PHONE, venue: 'street' })).toMatchObject({
    ok: false,
    issues: [{ path: 'venue' }],
  })
  expect(validateDeclaration({ ...PHONE, root: true }).ok).toBe(false)
})

test('grades are compared from the weakest to the strongest', () => {
  expect(notStrongerThan('ceiling', 'light_reply', 'summary')).toBe(true)
  // Equal grades pass, since what is needed may be at most what the device has.
  expect(notStrongerThan('ceiling', 'summary', 'summary')).toBe(true)
  // `page` has grade 3 and `card` grade 2, so the need exceeds what is there.
  expect(notStrongerThan('density', 'page', 'card')).toBe(false)
  expect(() => notStrongerThan('identity', 'weak', 'certain')).toThrow(RangeError)
})

// Each change breaks exactly one rule. Closing with an outcome, for example, leaves only
// `closedAt` missing.
test.each([
  ['itemId 前缀必须是 kind', { kind: 'decision' }],
  ['收口的事项必须有 closedAt', { phase: 'closed', outcome: 'done' }],
  ['未收口的事项没有 outcome', { outcome: 'done' }],
  ['等待中的事项必须有 waitingFor', { phase: 'waiting' }],
])('%s', (message, change) => {
  expect(messagesOf(validateItem({ ...item, ...change }))).toEqual([message])
  // The detail schema extends the plain fields and has to apply the same rules again; a null paper
  // adds no issue of its own.
  expect(messagesOf(validateItemDetail({ ...item, ...change, paper: null }))).toEqual([message])
})

test('a sync carries items, the state and what became of the things said', () => {
  const said = {
    requestId: 'req-00001',
    route: 'note',
    itemId: null,
    line1: '记下了。',
    line2: null,
    pending: false,
  }
  const sync = { epoch: 'e1', seq: 4, full: true, now, items: [item], removed: [], sayResults: [said] }
  expect(validateSync(sync)).toEqual({ ok: true, value: sync })
  expect(validateSync({ ...sync, items: [{ ...item, path: '/etc' }] }).ok).toBe(false)
  // One more than `SYNC_PAGE_MAX` allows.
  expect(validateSync({ ...sync, items: Array(201).fill(item) }).ok).toBe(false)
})

test('a page’s files have ids that name no path', () => {
  const file = { type: 'file', fileId: 'fil_abcd1234', name: 'a.xlsx', mime: 'x/y', bytes: 1, preview: true }
  const paper = {
    byline: 'Oza',
    title: '周报',
    gist: null,
    blocks: [file],
    source: null,
    followUps: [],
    canAskMore: false,
  }
  const detail = { ...item, paper }
  expect(validateItemDetail(detail)).toEqual({ ok: true, value: detail })
  // The part after `fil_` has nine characters, which is long enough, so it is the dots and slashes
  // that get it refused.
  const traversing = { ...paper, blocks: [{ ...file, fileId: 'fil_../../etc' }] }
  expect(validateItemDetail({ ...item, paper: traversing }).ok).toBe(false)
})

test('a device in a public place learns nothing of what there is to do', () => {
  expect(
    validateNow({ ...now, newcomer: true, starters: [{ id: 's1', text: '做周报', route: 'task' }] }).ok,
  ).toBe(true)
  // Starters may be left out, but a list that is present needs one to three entries.
  expect(validateNow({ ...now, starters: [] }).ok).toBe(false)
  const shown = Object.fromEntries(
    Object.entries(now).filter(([key]) => PUBLIC_NOW_KEYS.some((known) => known === key)),
  )
  // Five of the twelve fields remain. This guards against a key being added to the public
  // selection unnoticed.
  expect(Object.keys(shown)).toHaveLength(5)
  expect(validatePublicNow(shown).ok).toBe(true)
  expect(validatePublicNow({ ...shown, line1: now.line1 }).ok).toBe(false)
})

test('what passes through outside services carries no content', () => {
  const envelope = {
    deliveryId: 'dlv_abcd1234efgh',
    bodyId: 'bdy_abcd1234efgh5678',
    itemId: 'work:cw_1',
    revision: 1,
    attention: 'needed',
    badge: 5000,
    collapseKey: 'work:cw_1',
  }
  // Compares the order as well, so the sample must list its keys as the schema does.
  expect(Object.keys(envelope)).toEqual(ENVELOPE_KEYS)
  expect(validateEnvelope(envelope).ok).toBe(true)
  expect(validateEnvelope({ ...envelope, title: '周报' }).ok).toBe(false)
  expect(validateEnvelope({ ...envelope, deliveryId: 'not-a-delivery' }).ok).toBe(false)
})

test('something has to be said, under an id that tells repeats', () => {
  const requestId = 'req-00001'
  // The expected value shows the defaults filled in: no attachments, and null for voice and
  // context. `starter` has no default and stays absent.
  expect(validateSayRequest({ requestId, text: '做周报', via: 'share' })).toEqual({
    ok: true,
    value: { requestId, text: '做周报', attachments: [], voice: null, context: null, via: 'share' },
  })
  // A voice upload alone counts as something said, though the text defaults to an empty string.
  expect(validateSayRequest({ requestId, voice: { uploadId: 'upl_1' } }).ok).toBe(true)
  // In turn: an id of five characters where eight are needed, text that is empty once trimmed,
  // eleven attachments where ten are allowed, and an unknown field.
  for (const refused of [
    { requestId: 'short', text: '做周报' },
    { requestId, text: '  ' },
    { requestId, text: '做周报', attachments: Array(11).fill('upl_1') },
    { requestId, text: '做周报', ownerUserId: '7' },
  ]) {
    expect(validateSayRequest(refused).ok, JSON.stringify(refused).slice(0, 80)).toBe(false)
  }
})

test('a file is opened under the preview path, and shared without naming anybody', () => {
  const ticket = {
    ticket: 'tkt_abcd1234',
    url: '/api/companion/v1/files/preview/tkt_abcd1234',
    expiresAt: at,
  }
  expect(validateFileTicket(ticket).ok).toBe(true)
  // The second address does begin with the preview path but climbs out of it again, so comparing
  // the beginning alone wouldn't be enough.
  for (const url of [
    '/api/companion/v1/items',
    '/api/companion/v1/files/preview/../../items',
    `https://x${ticket.url}`,
  ]) {
    expect(validateFileTicket({ ...ticket, url }).ok, url).toBe(false)
  }
  expect(validateFileShared({ target: 'messaging' }).ok).toBe(true)
  expect(validateFileShared({ target: 'a@example.com' }).ok).toBe(false)
})

test('a device is offered only files that it can open', () => {
  // Case doesn't matter for the extension, and a bare `pdf` has no dot and therefore no extension.
  const kinds = ['a.xlsx', '报告.PDF', 'a.zip', 'a.html', 'pdf'].map(fileKindOf)
  expect(kinds).toEqual(['spreadsheet', 'pdf', null, null, null])
})
