/*
 * Runs the work reporter against a test store and real rooms, with fakes for the journal,
 * catalogue, identity, sessions and sockets. Each test brings works into some state, calls tick()
 * by hand and compares its summary of actions with the cards in the room and the report states in
 * the store. The fakes read one mutable `state` object, so a test changes the surroundings between
 * ticks by assigning to it. Time moves only through the store's clock, which decides when a failed
 * report is tried again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRooms } from '../../../agent/rooms/index.ts'
import { createTestNeighbours } from '../../../agent/rooms/testRooms.ts'
import { createTakeBackWorks } from '../returnedMember.ts'
import { blocker, createTestStore, EXPIRES_AT, scope } from '../store/testStore.ts'
import { createNoticeWriter } from './noticeWriter.ts'
import { createWorkReporter, type WorkReporterNeeds } from './workReporter.ts'

const ROOM = { workspaceId: 'mivo', conversationId: 'origin-1', userId: '1' }

function createTestReporter() {
  const it = createTestStore()
  const rooms = createRooms(it.env, createTestNeighbours(it.env).needs)
  // The fakes look these values up at each call, so a test may replace a whole property, such as
  // `projects`, after the reporter was created.
  const state = {
    localEpoch: scope.localEpoch,
    projects: [{ name: 'mivo' }],
    busy: [] as object[],
    conversation: {},
  }
  const needs = {
    assistant: { recordLocalFact: vi.fn() },
    catalogue: {
      broadcastProjectsUpdated: async () => {},
      listProjectsMetadata: vi.fn(async () => state.projects),
    },
    identity: { currentEpoch: () => ({ localEpoch: state.localEpoch }) },
    rooms,
    runs: { listActiveConversations: () => state.busy },
    sessions: {
      getSessionMetadata: async () => state.conversation,
      // Skips the two ids and merges the change into the present conversation, which lets a test
      // see what the reporter wrote.
      updateSessionMetadata: async (...[, , change]: [string, string, object]) =>
        void Object.assign(state.conversation, change),
    },
    sockets: { broadcastToUser: vi.fn() },
  }
  // Spreading `it` hands over the same store and clock that the tests use. A store method replaced
  // later in a test is therefore the one the reporter calls.
  const reporter = createWorkReporter(it.env, needs as unknown as WorkReporterNeeds, {
    ...it,
    notices: createNoticeWriter(needs),
    namesOf: async () => ({ workspaceName: '费用', employeeName: null }),
  })
  return {
    ...it,
    rooms: rooms.sessionRoomStore,
    state,
    needs,
    reporter,
    // Leaves a work with a failed result that nobody has been told of, which is what the next tick
    // looks for.
    finish() {
      const { workId } = it.acceptRunning()
      it.store.commitResult(workId, { to: 'failed', body: { reason: 'timeout' } })
      return workId
    },
    reportOf: (workId: string) => it.store.getWorkForHost(workId)!.report.state,
    // Gives the kinds of the messages in a room. A room that can't be listed, such as a deleted
    // one, counts as having none.
    cards(room = ROOM) {
      const listed = rooms.sessionRoomStore.listMessages({ scope: room })
      return listed.ok ? listed.messages.map((row) => row.message_kind) : []
    },
  }
}

let it: ReturnType<typeof createTestReporter>
beforeEach(() => {
  it = createTestReporter()
})
afterEach(() => it.env.end())

// Each case triggers another check in findObstacle. These don't pass by themselves, so the report
// is held and not retried.
test.each<[why: string, prepare: () => void]>([
  ['the conversation was deleted', () => it.rooms.deleteSession({ scope: ROOM })],
  ['its workspace is gone', () => (it.state.projects = [])],
  ['the installation has another owner', () => (it.state.localEpoch = 'epoch-2')],
])('a result is kept back when %s, and told once it was asked for again', async (_, prepare) => {
  const workId = it.finish()
  prepare()
  expect(await it.reporter.tick()).toEqual({ held: 1 })
  expect([it.reportOf(workId), it.cards()]).toEqual(['held_origin_unavailable', []])
  // The fact is recorded before the obstacle is looked for, so the duty knows of the result even
  // though no card was written.
  expect(it.needs.assistant.recordLocalFact).toHaveBeenCalledOnce()
  const elsewhere = { workspaceId: 'mivo', conversationId: 'other' }
  Object.assign(it.state, { projects: [{ name: 'mivo' }], localEpoch: scope.localEpoch })
  it.store.setReportLocation(scope, workId, elsewhere)
  // A held report isn't among the states that a tick lists. Without this step the second tick
  // would find nothing, even with the surroundings restored.
  it.store.setReportState(workId, { to: 'pending' })
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect(it.cards({ ...elsewhere, userId: '1' })).toEqual(['work_result'])
})

test('what has ended or waits while its member is away is told once they are back, and to nobody else', async () => {
  // This one is held for a deleted conversation while the first epoch still applies. It is the
  // control that must stay held to the end.
  const closed = it.finish()
  it.rooms.deleteSession({ scope: ROOM })
  expect(await it.reporter.tick()).toEqual({ held: 1 })
  const here = { workspaceId: 'mivo', conversationId: 'origin-2' }
  const begin = (request: string) => it.acceptRunning({ origin: { ...here, requestRef: request } }).workId
  const [ended, waits, runs] = ['a', 'b', 'c'].map(begin) as [string, string, string]
  const { workId: unbegun } = it.accept({ origin: { ...here, requestRef: 'd' } })

  // From here the current epoch differs from that of the works, so the result and the blocker that
  // follow are both held.
  it.state.localEpoch = 'epoch-2'
  it.store.commitResult(ended, { to: 'failed', body: { reason: 'timeout' } })
  const wait = { attemptEndState: 'blocked', expiresAt: EXPIRES_AT } as const
  it.store.parkWaiting(waits, { ...wait, blocker: blocker('missing_input') })
  expect(await it.reporter.tick()).toEqual({ held: 2 })

  const prevEpochs = [
    { localEpoch: 'epoch-1', orgId: 'o-1', sub: 's-1' },
    { localEpoch: 'epoch-2', orgId: 'o-2', sub: 's-1' },
  ]
  it.state.localEpoch = 'epoch-3'
  // Stands for a member signing in: takes back works for the given organisation and subject, then
  // ticks once to show what gets told.
  const comes = async (orgId: string, sub: string) => {
    const identity = { currentEpoch: () => ({ localEpoch: 'epoch-3', orgId, sub, prevEpochs }) as never }
    const assistant = {
      // Only the first work has a closed follow-up, which sets it apart from the others when works
      // are taken back.
      followupClosedAt: ({ workId }: { workId: string }) => (workId === closed ? '9999' : null),
    }
    createTakeBackWorks(it.env, { identity, assistant }, it)()
    return it.reporter.tick()
  }
  const listed = () =>
    it.store
      .listOwnerWorks({ ...scope, localEpoch: 'epoch-3' }, { endedSince: '' })
      .map((work) => work.workId)
  // Subject and organisation must both match the same earlier epoch. Here one of them is wrong
  // each time, so nothing is told or listed.
  expect([await comes('o-1', 's-2'), await comes('o-3', 's-1'), listed()]).toEqual([{}, {}, []])
  // The ended work and the waiting one give two cards. The third still runs and has nothing to
  // tell, and coming back again repeats nothing.
  expect([await comes('o-1', 's-1'), await comes('o-1', 's-1')]).toEqual([{ published: 2 }, {}])
  expect(it.cards({ ...here, userId: '1' }).sort()).toEqual(['work_blocker', 'work_result'])
  // What was ordered before and hasn't begun is refused in its own epoch.
  expect(listed().sort()).toEqual([closed, ended, waits, runs].sort())
  // Uses the old scope, since this work wasn't taken along. Its refusal becomes a result that the
  // next return brings over.
  it.store.requestCancel(scope, unbegun, { source: 'refused' })
  expect(await comes('o-1', 's-1')).toEqual({ published: 1 })
  expect(it.reportOf(closed)).toBe('held_origin_unavailable')
})

test('a conversation that was put away is in use again when it gets a result', async () => {
  it.state.conversation = { archivedAt: '2027-01-01T00:00:00.000Z' }
  it.finish()
  // Publishing a card with a fact also clears `archivedAt`, which the next line checks.
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect(it.state.conversation).toEqual({ archivedAt: null })
})

test('neither the journal nor the pages keep a card from being written, and one failure no other card', async () => {
  it.needs.assistant.recordLocalFact.mockImplementation(() => {
    throw new Error('journal full')
  })
  it.needs.sockets.broadcastToUser.mockImplementation(() => {
    throw new Error('no page')
  })
  const works = [it.finish(), it.finish()]
  // Only the first report of the tick meets this error. It is caught for that report alone, so the
  // second is still published.
  it.needs.catalogue.listProjectsMetadata.mockRejectedValueOnce(new Error('busy'))
  expect(await it.reporter.tick()).toEqual({ retry: 1, published: 1 })
  // The failed report waits 5000 ms before its next try, so an immediate tick does nothing.
  // Passing 60,000 ms brings it well past that.
  expect(await it.reporter.tick()).toEqual({})
  it.clock.pass(60_000)
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect(works.map(it.reportOf)).toEqual(['published', 'published'])
  expect(it.cards()).toHaveLength(2)
})

test('a result that can’t be read holds up no other', async () => {
  const damaged = it.store.getWorkForHost(it.finish())!.resultOutcomeId
  const { getOutcome } = it.store
  // Hides one outcome only. The fact for it fails quietly, and the failure to build its card
  // becomes a retry.
  it.store.getOutcome = (id) => (id === damaged ? null : getOutcome(id))
  const workId = it.finish()
  expect(await it.reporter.tick()).toEqual({ retry: 1, published: 1 })
  expect(it.reportOf(workId)).toBe('published')
})

test('a work that goes on before its card is written is not told of as it was', async () => {
  const { workId } = it.acceptRunning()
  const wait = { attemptEndState: 'blocked', expiresAt: EXPIRES_AT } as const
  it.store.parkWaiting(workId, { ...wait, blocker: blocker('missing_input') })
  // Supplies the work while the reporter waits for the project list. The second due() then finds
  // the blocker no longer open, so no outdated card is written.
  it.needs.catalogue.listProjectsMetadata.mockImplementationOnce(async () => {
    it.store.supplyWork({
      workId,
      source: 'mivo_turn',
      body: { material: true, items: [] },
      resume: { runId: 'run-2', trigger: 'supplement' },
    })
    return it.state.projects
  })
  expect(await it.reporter.tick()).toEqual({ retry: 1 })
  // The retry leaves nothing behind: the blocker isn't listed any more, so the next tick is empty.
  expect([await it.reporter.tick(), it.cards()]).toEqual([{}, []])

  // A pause is the user's own doing: the assistant confirms it, and nobody is reminded.
  it.store.parkWaiting(workId, { ...wait, attemptEndState: 'paused', blocker: blocker('paused') })
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect([await it.reporter.tick(), it.cards()]).toEqual([{}, ['work_notice']])
  // The one call came from the first blocker, recorded before its card was dropped. A pause has no
  // fact to record.
  expect(it.needs.assistant.recordLocalFact).toHaveBeenCalledOnce()
})
