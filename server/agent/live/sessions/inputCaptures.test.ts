/*
 * Promises settled by hand stand for the ends of turns, so each test decides in which order the
 * turns of a conversation finish. The first test claims several turns under one alias and checks
 * who passes, who waits and who is refused; the second waits under two aliases through timeout,
 * abort and failure. Each keeps one InputCaptures to its end, so a boundary left behind by an
 * early step would block a later one.
 */
import { expect, it, vi } from 'vitest'
import { InputCaptures } from './inputCaptures.ts'

const passed = { ok: true, reason: null }
const timeout = { ok: false, reason: 'timeout' }

it('lets the turns of a conversation pass one after the other', async () => {
  const captures = new InputCaptures()
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const order: string[] = []
  const claim = async (alias: string, boundary: Promise<void>, name: string) => {
    const wait = await captures.claimInputCapture([alias], boundary)
    order.push(name)
    return wait
  }
  expect(await claim('c1', first.promise, 'first')).toEqual(passed)
  const next = claim('c1', second.promise, 'second')
  expect(await claim('c2', new Promise(() => {}), 'other')).toEqual(passed)
  expect(order).toEqual(['first', 'other'])

  // One runs and one waits; the third is told at once, and nobody ever waits for it.
  const onWait = vi.fn()
  // It never settles: had the refused claim been tracked all the same, the last wait of this test
  // would hang.
  const refused = Promise.withResolvers<void>().promise
  expect(await captures.claimInputCapture('c1', refused, { onWait })).toEqual({ ok: false, reason: 'busy' })
  expect(onWait).not.toHaveBeenCalled()
  // Whoever has read the end of the first may say two things more.
  captures.noteTurnTold(first.promise)
  const third = claim('c1', Promise.resolve(), 'third')
  first.resolve()
  expect(await next).toEqual(passed)
  second.resolve()
  expect(await third).toEqual(passed)
  expect(await captures.waitForInputCapture('c1')).toEqual(passed)
})

it('waits for a turn under each of its ids, whichever way that turn ends', async () => {
  const captures = new InputCaptures()
  const { promise, reject } = Promise.withResolvers<void>()
  captures.trackInputCapture('c1', promise)
  captures.trackInputCapture(['s1', null], promise)
  const onWait = vi.fn()
  expect(await captures.waitForInputCapture('s1', { timeoutMs: 5, onWait })).toEqual(timeout)
  expect(onWait).toHaveBeenCalledTimes(1)

  const abort = new AbortController()
  const own = Promise.withResolvers<void>()
  // The claim tracks `own` before it begins to wait, so the abort ends only the waiting and `c1`
  // stays occupied until `own` settles.
  const aborted = captures.claimInputCapture('c1', own.promise, { signal: abort.signal })
  abort.abort()
  expect(await aborted).toEqual({ ok: false, reason: 'aborted' })
  expect(await captures.waitForInputCapture('c1', { signal: abort.signal })).toMatchObject({
    reason: 'aborted',
  })

  // A failed turn is over too: its rejection frees both ids and never reaches those who wait.
  reject(new Error('no space left'))
  expect(await captures.waitForInputCapture('s1', { timeoutMs: 100 })).toEqual(passed)
  // The aborted turn itself is not over yet.
  expect(await captures.waitForInputCapture('c1', { timeoutMs: 5 })).toEqual(timeout)
  own.resolve()
  expect(await captures.waitForInputCapture('c1', { timeoutMs: 100 })).toEqual(passed)
})
