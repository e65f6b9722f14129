/*
 * Runs the say router against a companion store of its own for each test, with routing, uploads,
 * push and the clock replaced by variables that a test sets. Requests go in through accept, wait
 * in routed until the test calls end, and are then checked in the tables and in pushed. Routing
 * starts after accept has returned, so tests poll for it before they look at its effects. The last
 * tests call the upload name and line functions directly.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SayResult } from '../../../../contracts/body/say.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { type CompanionStore, createCompanionStore, type InboundRow } from '../store/index.ts'
import type { Outcome, Progress, Routing } from './routing.ts'
import { toLine } from './sayLines.ts'
import { createSayRouter } from './sayRouter.ts'
import { safeUploadName } from './uploads.ts'

const body = { bodyId: 'bdy_1', ownerUserId: '1' }
const say = (requestId: string, text: string, more = {}) => ({ requestId, text, ...more })

let env: TestEnvironment
let store: CompanionStore
let nowMs: number
let pushed: SayResult[]
let isListening: boolean
/** What is being routed, in its order, until the test lets it end. */
let routed: { row: InboundRow; progress: Progress; end(outcome: Outcome): void }[]
let stopByWord: Routing['stopByWord']

const open = () =>
  createSayRouter(env.log, {
    store,
    routing: {
      // Looks the variable up at each call, so a test can replace stopByWord after open().
      stopByWord: (row) => stopByWord(row),
      route: (row, progress) =>
        new Promise((resolve) => {
          // The owner's turn lasts until this promise resolves; uncalled, end holds back whatever
          // that owner said next.
          routed.push({ row, progress, end: resolve })
        }),
    },
    uploads: { resolve: (_, ids) => (ids.includes('upl_of_others') ? null : []), markReferenced() {} },
    // The returned boolean decides whether the router marks a result as handed, which ack later
    // requires.
    push(_, result) {
      if (isListening) pushed.push(result)
      return isListening
    },
    reconcileOne: async () => {},
    queueWaitMs: 60_000,
    judgeTimeoutMs: 60_000,
    now: () => nowMs,
  })

/**
 * The rowid separates rows with an equal received_at, which is usual here because the clock stands
 * still.
 */
const rows = () => store.prepare<InboundRow>('SELECT * FROM tp_inbound ORDER BY received_at, rowid').all()
const states = () => rows().map(({ state, attempt }) => `${state} ${attempt}`)
const isRouting = (count: number) => expect.poll(() => routed).toHaveLength(count)

beforeEach(() => {
  env = createTestEnvironment()
  store = createCompanionStore(env)
  nowMs = Date.parse('2026-11-11T02:00:00Z')
  pushed = []
  routed = []
  isListening = true
  stopByWord = async () => null
})
afterEach(() => env.end())

test('a request that is sent again is the same one, and another under its name is refused', async () => {
  const router = open()
  const first = router.accept(body, say('request-1', '你好'))
  nowMs += 1000
  // The time must be equal too: it comes from the stored row, not from the clock that has moved on
  // by a second.
  expect(router.accept(body, say('request-1', '你好'))).toEqual(first)
  for (const other of [say('request-1', '再见'), say('request-1', '你好', { starter: 's' })]) {
    expect(() => router.accept(body, other)).toThrow(expect.objectContaining({ code: 'request_conflict' }))
  }
  const invalid = [say('short', '你好'), say('request-2', '看看', { attachments: ['upl_of_others'] })]
  for (const request of invalid) {
    expect(() => router.accept(body, request)).toThrow(expect.objectContaining({ code: 'invalid_request' }))
  }
  // Holds only while nothing above awaits: accept defers begin with setImmediate, so the row is
  // not yet judging.
  expect(states()).toEqual(['received 0'])
  await isRouting(1)
})

test('one thing after the other, but whoever says stop isn’t kept waiting', async () => {
  const router = open()
  stopByWord = async ({ payload }) =>
    payload.includes('停') ? { route: 'task', line1: '已停下。', itemId: 'turn:1' } : null
  for (const [at, text] of ['一', '二', '停下'].entries()) router.accept(body, say(`request-${at}`, text))
  await expect.poll(() => pushed.map(({ line1 }) => line1)).toEqual(['已停下。'])
  expect(routed).toHaveLength(1)
  routed[0]!.end({ route: 'answer', line1: '好。' })
  await isRouting(2)
  // The third was settled out of turn through stopByWord, while the second began only once the
  // first had ended.
  expect(states()).toEqual(['routed 0', 'judging 0', 'routed 0'])
})

test('what a device has not confirmed comes with its synchronisation, and a confirmation counts for the last word only', async () => {
  const router = open()
  isListening = false
  router.accept(body, say('request-1', '你好'))
  await isRouting(1)
  routed[0]!.progress.tell('正在写。', 'answer')
  expect(router.resultsFor('bdy_1')).toMatchObject([{ pending: true, line1: '正在写。' }])
  // Reading the results marked this one as handed, but it is still pending, so it can't be
  // confirmed.
  expect(router.ack('bdy_1', 'request-1')).toBe(false)
  routed[0]!.end({ route: 'answer', line1: '写好了。' })
  await expect.poll(states).toEqual(['routed 0'])
  // The device still speaks of what it heard before.
  expect(router.ack('bdy_1', 'request-1')).toBe(false)
  expect(router.resultsFor('bdy_1')).toMatchObject([{ pending: false, line1: '写好了。' }])
  expect(router.ack('bdy_1', 'request-1')).toBe(true)
  expect(router.resultsFor('bdy_1')).toEqual([])
})

test('the next start takes up what is recent, and says of the rest that it was lost', async () => {
  const stopped = open()
  stopped.accept(body, say('request-old', '昨天的事'))
  await isRouting(1)
  nowMs += 11 * 60_000
  // The deferred begin of this request runs after stop(), finds the signal aborted and leaves the
  // row as received.
  stopped.accept(body, say('request-new', '现在的事'))
  stopped.stop()
  routed[0]!.progress.note({ hasActed: true })
  routed[0]!.end({ route: 'answer', line1: '太晚了' })
  // Gives the deferred begin and the late outcome time to run, so the next check proves that
  // neither wrote anything.
  await new Promise(setImmediate)
  expect(states()).toEqual(['judging 0', 'received 0'])
  expect(() => stopped.accept(body, say('request-3', '你好'))).toThrow(
    expect.objectContaining({ code: 'instance_busy' }),
  )

  const router = open()
  // The old request is 11 minutes old, beyond the 10-minute window; the new one has age 0 and is
  // queued with attempt 1.
  expect(router.recover()).toEqual({ requeued: 1, lost: 1 })
  // Counts two because routed still holds the entry from the stopped router.
  await isRouting(2)
  expect(states()).toEqual(['failed 0', 'judging 1'])
  expect(pushed).toMatchObject([{ route: 'refused', line1: '刚才那句我没接住，再说一次？' }])
})

// In the last two cases 115 letters and ".xlsx" make 120 characters, while 83 three-byte letters
// and ".pdf" make 253 bytes in UTF-8; an 84th would make 256.
test.each([
  ['..\\..\\报告.docx', '报告.docx'],
  ['...', 'file'],
  ['a:b*c?.txt', 'abc.txt'],
  [`${'x'.repeat(200)}.xlsx`, `${'x'.repeat(115)}.xlsx`],
  [`${'长'.repeat(115)}.pdf`, `${'长'.repeat(83)}.pdf`],
])('an upload called %j is kept as %j', (given, kept) => {
  expect(safeUploadName(given)).toBe(kept)
})

test('a line is as long as a small screen takes, and never half a character', () => {
  // Each emoji is two UTF-16 units but counts once: 119 and the ellipsis fill the limit of 120.
  expect(toLine(`${'😀'.repeat(130)}`)).toBe(`${'😀'.repeat(119)}…`)
  expect(toLine(' 一行\n 两行 ')).toBe('一行 两行')
  expect(toLine('  ')).toBeNull()
})
