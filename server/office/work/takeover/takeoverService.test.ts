/*
 * Drives the takeover service through its whole life over the test rooms' store, with mocked hands
 * and a clock that the tests move forward themselves. Each test opens a takeover from a spoken
 * promise, then undoes, commits, finishes or fails it, and judges the outcome by the stored state
 * and by the notices in the room. A server's end is played by calling reconcileOnStartup on the
 * same service. The fixture is built anew before each test and ended after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { VerifiedRoom } from '../../../agent/rooms/roomResolver.ts'
import type { TakeoverEffect } from '../../../agent/rooms/store/takeoverView.ts'
import { ASSISTANT, createTestRooms, SCOPE } from '../../../agent/rooms/testRooms.ts'
import { createTestClock } from '../../routines/testRoutines.ts'
import { createNoticeWriter } from '../reports/noticeWriter.ts'
import { createWorkStore } from '../store/index.ts'
import { contract, scope } from '../store/testStore.ts'
import { createTakeoverService, takeoverRunRef } from './takeoverService.ts'

/**
 * The cast is enough here: the service reads the scope's ids from a room and otherwise passes it
 * on to the mocked hands.
 */
const ROOM = SCOPE as unknown as VerifiedRoom
const CLAIM = { type: 'claim', ref: 'wk_1' } satisfies TakeoverEffect

function createTestTakeovers() {
  const it = createTestRooms()
  const clock = createTestClock(new Date().toISOString())
  const { catalogue } = it.needs
  const needs = { catalogue, rooms: it.rooms, sockets: { broadcastToUser: () => 1 } }
  const hand = Promise.withResolvers<void>()
  // Marks a rejection as handled even when no launched job listens to this promise.
  hand.promise.catch(() => {})
  // Every start shares one promise, so a session stays under way until a test rejects it.
  const hands = { start: vi.fn(() => hand.promise), abort: vi.fn(async () => true) }
  const notices = createNoticeWriter(needs)
  const works = createWorkStore(it.env, { companion: { nudgeTouchpoints() {} } }, clock)
  const takeovers = createTakeoverService(it.env, needs, {
    notices,
    clock,
    store: works,
    hands: () => hands,
  })

  // Completes the receipt before returning, for openFromMouth answers "receipt-missing" to one
  // that isn't complete. Called without open, it leaves a promise that no takeover has kept.
  function promise(promises: 'follow' | 'resume') {
    const inbound = { authorId: '1', text: '跟一下' }
    const begun = it.store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound })
    if (!begun.ok) throw new Error(begun.reason)
    const receiptMessageId = begun.message.message_id
    const answer = { content: '好，我来', usage: { promises } }
    it.store.completeMessage({ scope: SCOPE, messageId: receiptMessageId, ...answer })
    const { message_id: messageId, content: text } = begun.inbound!
    return { inbound: { messageId, text, fileRefs: [] }, receiptMessageId }
  }

  return {
    ...it,
    clock,
    works,
    hand,
    hands,
    takeovers,
    promise,
    /** The assistant has said that it takes the job. */
    open(kind: 'follow' | 'resume' = 'follow') {
      return takeovers.openFromMouth({ room: ROOM, kind, ...promise(kind) })
    },
    /** What the assistant has told of its works. */
    told() {
      const listed = it.store.listMessages({ scope: SCOPE })
      const rows = listed.ok ? listed.messages : []
      return rows
        .filter((row) => row.message_kind === 'work_notice')
        .map(({ content }) => JSON.parse(content).lines.join(''))
    },
  }
}

let it: ReturnType<typeof createTestTakeovers>
beforeEach(() => {
  it = createTestTakeovers()
})
afterEach(() => it.end())

async function opened(): Promise<string> {
  const answer = await it.open()
  if (!answer.ok) throw new Error(answer.reason)
  return answer.takeover.takeoverId
}

// The window lasts 10 000 ms plus 2000 ms of grace. At 11 000 an undo still counts; at 13 000 it
// doesn't.
test.each([
  ['at once', 0, 'undone'],
  ['as the window closes', 11_000, 'undone'],
  ['too late', 13_000, 'window_closed'],
])('a job taken back %s: what waits takes effect only if it was too late', async (_, after, status) => {
  const takeoverId = await opened()
  const act = vi.fn(async () => ({ result: 'done', effect: CLAIM }))
  // The handler is attached before the clock moves, and turns the expected error into its code.
  const commit = it.takeovers.commit(takeoverId, act).catch(({ code }) => code)
  it.clock.pass(after)
  await Promise.resolve()
  // Somebody else's attempt comes first, to show that it leaves the takeover as it was for its
  // owner.
  expect(await it.takeovers.undo({ userId: '2', takeoverId })).toEqual({ ok: false, status: 'not_found' })
  expect(await it.takeovers.undo({ userId: '1', takeoverId })).toMatchObject({ status })
  // An undo doesn't wake the waiting commit. Only its timer at 12 000 ms does, and then it finds
  // the state that decides whether act runs.
  it.clock.pass(60_000)
  const isUndone = status === 'undone'
  expect(await commit).toBe(isUndone ? 'WORK_TAKEOVER_UNDONE' : 'done')
  expect([act.mock.calls.length, it.hands.abort.mock.calls.length]).toEqual(isUndone ? [0, 1] : [1, 0])
  // What the session says afterwards is nobody's business.
  it.hand.reject(new Error('aborted'))
  await expect.poll(() => it.takeovers.isUnderWay(takeoverId)).toBe(false)
  // An undone takeover can't move to failed, so the rejected session writes no notice. The late
  // one does fail, and its notice names the claim already noted.
  expect(it.told()).toEqual(isUndone ? [] : [expect.stringContaining('已经开始跟进这件工作')])
})

test('a job that fails while something takes effect tells of it, once', async () => {
  const takeoverId = await opened()
  const effect = Promise.withResolvers<{ result: string; effect: TakeoverEffect }>()
  const commit = it.takeovers.commit(takeoverId, () => effect.promise)
  it.clock.pass(12_000)
  // The commit must be under way before the session fails, or the failure would have nothing to
  // wait for.
  await expect.poll(() => it.takeovers.findActive(SCOPE)?.state).toBe('running')
  it.hand.reject(new Error('timed out'))
  // The state turns to failed first; the notice waits for the pending effect, and the workspace's
  // name is held until the notice is written.
  await expect.poll(() => it.takeovers.isUnderWay(takeoverId)).toBe(false)
  expect(it.told()).toEqual([])
  expect(it.kept).toEqual([SCOPE.workspaceId])
  effect.resolve({ result: 'done', effect: CLAIM })
  expect(await commit).toBe('done')
  await expect.poll(() => it.told()).toEqual([expect.stringContaining('已经开始跟进这件工作')])
  await expect.poll(() => it.kept).toEqual([])
  // Startup tells recent failures again, but under a message id made from the takeover's id, so
  // the notice stands there once.
  await it.takeovers.reconcileOnStartup()
  expect(it.told()).toHaveLength(1)
})

test('a question keeps new jobs away for a day, and the user hears why', async () => {
  const takeoverId = await opened()
  it.takeovers.finish(takeoverId, { to: 'awaiting_user', questionMessageId: 'q', handSessionRef: 's-1' })
  expect(await it.open()).toEqual({ ok: false, reason: 'takeover-busy' })
  expect(it.told()).toEqual([expect.stringContaining('上一件事')])
  // It outlives the server, and goes on with the answer.
  await it.takeovers.reconcileOnStartup()
  expect(await it.open('resume')).toMatchObject({ ok: true, takeover: { takeoverId, handSessionRef: 's-1' } })
  expect(it.hands.start).toHaveBeenLastCalledWith(
    expect.anything(),
    expect.objectContaining({ resume: true }),
  )
  it.takeovers.finish(takeoverId, { to: 'awaiting_user', questionMessageId: 'q', handSessionRef: 's-1' })
  // An answer is awaited for 24 hours from the last update. After 25, resume finds nothing
  // waiting, and the next open first moves the old takeover to done.
  it.clock.pass(25 * 3_600_000)
  expect(await it.open('resume')).toEqual({ ok: false, reason: 'not-awaiting' })
  expect(await it.open()).toMatchObject({ ok: true, takeover: { state: 'undo_window' } })
})

test('what had taken effect when the server ended is not told as undone', async () => {
  const takeoverId = await opened()
  // Stands for an effect whose note was never written: commit isn't called, so the failure notice
  // can learn of this work only from the work store.
  it.works.acceptWork({
    scope,
    origin: { ...SCOPE, requestRef: `takeover:${takeoverId}` },
    requestFingerprint: 'f',
    title: '周汇总',
    target: { workspaceId: 'finance', projectName: 'finance', executor: { kind: 'workspace' } },
    approvalPreset: 'auto',
    contract,
    contractHash: 'hash-1',
    inputs: [],
  })
  await it.takeovers.reconcileOnStartup()
  expect(it.told()).toEqual([expect.stringContaining('已经开始跟进这件工作')])
})

test.each([
  ['its last word', {}, 'done'],
  ['its question', { question: true }, 'awaiting_user'],
])('a job of which %s was said when the server ended has not failed', async (_, more, state) => {
  const takeoverId = await opened()
  const runRef = takeoverRunRef(takeoverId)
  // The word is complete in the room but finish was never called. Startup finds it by its run
  // reference, and its usage decides between done and awaiting_user.
  const begun = it.store.beginMessage({ scope: SCOPE, author: ASSISTANT, runRef })
  if (!begun.ok) throw new Error(begun.reason)
  const { message_id: messageId } = begun.message
  const usage = { takeover: true, ...more }
  it.store.completeMessage({ scope: SCOPE, messageId, content: '交出去了', usage })
  await it.takeovers.reconcileOnStartup()
  expect(it.store.getTakeoverForHost(takeoverId)).toMatchObject({ takeover: { state } })
  expect(it.told()).toEqual([])
  if (state === 'done') return
  // Cut off once more, after the answer.
  await it.open('resume')
  // The last word is still the question already noted on the takeover, so it doesn't count as an
  // end and the resumed job fails.
  await it.takeovers.reconcileOnStartup()
  expect(it.told()).toEqual([expect.stringContaining('没办成')])
})

test('a promise that the server’s end has cut off is taken back at the next start, once', async () => {
  const takeoverId = await opened()
  it.takeovers.finish(takeoverId, { to: 'awaiting_user', questionMessageId: 'q', handSessionRef: 's-1' })
  // The first promise became a takeover, so there is nothing to take back yet.
  await it.takeovers.reconcileOnStartup()
  expect(it.told()).toEqual([])
  it.promise('resume')
  it.promise('follow')
  await it.takeovers.reconcileOnStartup()
  // Each refusal's id comes from its receipt, so a second start adds no third notice.
  await it.takeovers.reconcileOnStartup()
  const broken = expect.stringContaining('没有接成')
  expect(it.told()).toEqual([broken, broken])
  // The question waits still.
  expect(await it.open('resume')).toMatchObject({ ok: true })
})
