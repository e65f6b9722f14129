/*
 * Checks what the work service shows of finished, stopped, undone and untold works to their user,
 * a client page and a room. A test first brings a work to the wanted point with finish or hangs,
 * and polls, since the work runs on beside the test. Then it changes one shared thing, such as the
 * undone set, the epoch or the report state, and looks again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { says, type TestTurn } from '../../routines/testRoutines.ts'
import type { RoomWorkSnapshot } from './clientViews.ts'
import { createTestService, type TestService } from './testService.ts'

let it: TestService
// Each test gets a service of its own, so counts such as the single request in the last test are
// not raised by an earlier one.
beforeEach(async () => {
  it = await createTestService()
})
afterEach(() => it.end())

/**
 * Names its session and then stays pending, so the work remains active until something stops it.
 * The session has to be told first, because the tests wait for 's1' before they go on.
 */
const hangs: TestTurn = (_request, tell) => {
  tell({ type: 'session-created', sessionId: 's1' })
  return new Promise(() => {})
}
/**
 * Turns a refusal into its code and a success into null, so a call that should have been refused
 * shows up as null in the compared list.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => null,
    ({ code }) => code,
  )

/**
 * Returns once the work has succeeded; the delivery of its run is then found under d- followed by
 * the runId.
 */
async function finish(sessionId: string) {
  const begun = await it.begin(it.declares({}, {}, says('Done', sessionId)))
  await expect.poll(() => it.phaseOf(begun.workId)).toBe('succeeded')
  return begun
}

test('of a work’s results only its own are read, by its user, and as what they are', async () => {
  const { service, ctx } = it
  const { workId, runId } = await finish('s1')
  const other = await finish('s2')
  const read = (deliveryId: string, more = {}, deliveryRevision = 1) =>
    service.readWorkResult(ctx('', more), { workId, deliveryId, deliveryRevision })
  expect(await read(`d-${runId}`)).toMatchObject({ state: 'published', text: '一共 42 笔' })
  // Set after the permitted read, which would otherwise count, and before the list below, whose
  // calls start as soon as the array is built.
  const readDeliveryRevision = vi.spyOn(it.needs.deliveries, 'readDeliveryRevision')
  // In the order of the expected codes: another work's delivery, a revision that does not exist,
  // another user, then two contexts that are refused although the work is their user's own.
  const refused = [
    read(`d-${other.runId}`),
    read(`d-${runId}`, {}, 2),
    read(`d-${runId}`, { userId: 2 }),
    read(`d-${runId}`, { proactive: true }),
    read(`d-${runId}`, { untrusted: true }),
  ]
  expect(await Promise.all(refused.map(codeOf))).toEqual([
    'WORK_NOT_FOUND',
    'WORK_NOT_FOUND',
    'WORK_NOT_FOUND',
    'WORK_PERMISSION_REQUIRED',
    'WORK_PERMISSION_REQUIRED',
  ])
  // The refusals come before the text is fetched, not after.
  expect(readDeliveryRevision).not.toHaveBeenCalled()

  // What an attempt has published before it was stopped is there, and no result.
  const stopped = await it.begin(hangs)
  await expect.poll(() => it.store.getActiveExecutionSession(stopped.workId)).toBe('s1')
  // Entered for the run while it still hangs, so no result names it; that is why it appears below
  // as a reference and not as published.
  it.deliveries.set('part', { runId: stopped.runId, deliveryId: 'part', revision: 1 })
  await service.cancelWork(ctx(), { workId: stopped.workId }, { source: 'user_button' })
  const { work } = (await service.getWork(ctx(), stopped.workId)) as { work: object }
  expect(work).toMatchObject({ versions: [{ deliveries: [{ deliveryId: 'part', state: 'reference' }] }] })
  const part = { workId: stopped.workId, deliveryId: 'part', deliveryRevision: 1 }
  expect(await service.readWorkResult(ctx(), part)).toMatchObject({
    note: expect.stringContaining('这一版不是这件工作的最终结果'),
  })
})

test('a result that its user has undone is no longer called done', async () => {
  const { service, ctx } = it
  const { workId, runId } = await finish('s1')
  // Reads the same work through both views, so that the label for the model and the one for the
  // page can be compared at each step.
  const look = async () => {
    const { work } = (await service.getWork(ctx(), workId)) as { work: Record<string, unknown> }
    const { work: shown } = (await service.getWorkForClient(ctx(), workId)) as typeof asClient
    return [work.displayLabel, work.deliveries, shown.displayLabel, shown.result.phaseLabel]
  }
  // Lends look its shape through typeof, which is gone at run time, so it may stand below its use.
  const asClient = { work: { displayLabel: '', result: { phaseLabel: '' } } }
  const delivery = { deliveryId: `d-${runId}`, deliveryRevision: 1 }
  const published = [expect.objectContaining({ ...delivery, state: 'published' })]
  const before = await look()
  // The first label is compared with itself and so left open; what counts is that the page shows
  // the same one.
  expect(before).toEqual([before[0], published, before[0], '已完成'])
  it.undone.add(delivery.deliveryId)
  const withdrawn = [expect.objectContaining({ ...delivery, state: 'withdrawn' })]
  expect(await look()).toEqual(['成果已撤销', withdrawn, '成果已撤销', '成果已撤销'])
  // Taking the mark away brings back the old labels and states, so undoing is worked out at each
  // look and not written into the work.
  it.undone.clear()
  expect(await look()).toEqual(before)
})

test('a room knows the work that is done in it, and those that it has given away', async () => {
  const { service, ctx, store } = it
  // Reduces a snapshot to ids: the work bound to the room, the one lately finished there, and
  // those handed out from it; null if the room has no snapshot.
  const snapshotOf = async (conversationId: string, workspaceId: string) => {
    const room = { conversationId, workspaceId, isMivoRoom: workspaceId === 'mivo' }
    const snapshot = await service.roomWorkSnapshot(ctx(), room)
    if (!snapshot.available) return null
    const { boundWork, recentFinishedWork, handedOutWorks } = snapshot as RoomWorkSnapshot & {
      available: true
    }
    return [boundWork?.workId, recentFinishedWork?.workId, handedOutWorks.map(({ workId }) => workId)]
  }
  // In a colleague's the assistant takes nothing on.
  const room = { conversationId: 's0', workspaceId: 'finance', isMivoRoom: false }
  expect(await service.roomWorkSnapshot(ctx('', { userId: 2 }), room)).toEqual({ available: false })
  const done = await finish('s0')
  const { workId } = await it.begin(hangs)
  await expect.poll(() => store.getActiveExecutionSession(workId)).toBe('s1')
  expect(await snapshotOf('s1', 'finance')).toEqual([workId, undefined, []])
  expect(await snapshotOf('s0', 'finance')).toEqual([undefined, done.workId, []])
  // Both works were begun by the same helper, yet the finished one is not listed here: a room's
  // handed-out works are those still going.
  expect(await snapshotOf('origin-1', 'mivo')).toEqual([undefined, undefined, [workId]])
  // The same room answered a moment ago; without an epoch its snapshot is unavailable.
  it.epoch.current = null
  expect(await snapshotOf('s1', 'finance')).toBeNull()
})

test('a result that could not be told is sent again, and never made again', async () => {
  const { service, ctx, store } = it
  const { workId } = await finish('s1')
  const actions = async () =>
    ((await service.getWorkForClient(ctx(), workId)) as { work: { allowedActions: string[] } }).work
      .allowedActions
  // The elements are awaited in order, so the actions are read before the retry. With nothing held
  // back, the retry answers with a status and does not throw.
  expect([await actions(), (await service.retryReport(ctx(), { workId })).status]).toEqual([[], 'not_held'])
  // Puts the report straight into the held state, so no failing conversation has to be played.
  store.setReportState(workId, { to: 'held_origin_unavailable' })
  expect(await actions()).toEqual(['retry_report'])
  expect(await service.retryReport(ctx(), { workId })).toMatchObject({
    status: 'requeued',
    reportStatus: 'pending',
  })
  // The count of one request shows that the retry sent the report without running the work a
  // second time.
  expect([it.phaseOf(workId), it.requests.length]).toEqual(['succeeded', 1])
})
