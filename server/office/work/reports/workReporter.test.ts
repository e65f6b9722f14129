import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRooms } from '../../../agent/rooms/index.ts'
import { createTestNeighbours } from '../../../agent/rooms/testRooms.ts'
import { blocker, createTestStore, EXPIRES_AT, scope } from '../store/testStore.ts'
import { createNoticeWriter } from './noticeWriter.ts'
import { createWorkReporter, type WorkReporterNeeds } from './workReporter.ts'

const ROOM = { workspaceId: 'mivo', conversationId: 'origin-1', userId: '1' }

function createTestReporter() {
  const it = createTestStore()
  const rooms = createRooms(it.env, createTestNeighbours(it.env).needs)
  const state = { localEpoch: scope.localEpoch, projects: [{ name: 'mivo' }], busy: [] as object[] }
  const needs = {
    assistant: { recordLocalFact: vi.fn() },
    catalogue: { listProjectsMetadata: vi.fn(async () => state.projects) },
    identity: { currentEpoch: () => ({ localEpoch: state.localEpoch }) },
    rooms,
    runs: { listActiveConversations: () => state.busy },
    sockets: { broadcastToUser: vi.fn() },
  }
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
    finish() {
      const { workId } = it.acceptRunning()
      it.store.commitResult(workId, { to: 'failed', body: { reason: 'timeout' } })
      return workId
    },
    reportOf: (workId: string) => it.store.getWorkForHost(workId)!.report.state,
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

test.each<[why: string, prepare: () => void]>([
  ['the conversation was deleted', () => it.rooms.deleteSession({ scope: ROOM })],
  ['its workspace is gone', () => (it.state.projects = [])],
  ['the installation has another owner', () => (it.state.localEpoch = 'epoch-2')],
])('a result is kept back when %s, and told once it was asked for again', async (_, prepare) => {
  const workId = it.finish()
  prepare()
  expect(await it.reporter.tick()).toEqual({ held: 1 })
  expect([it.reportOf(workId), it.cards()]).toEqual(['held_origin_unavailable', []])
  expect(it.needs.assistant.recordLocalFact).toHaveBeenCalledOnce()
  const elsewhere = { workspaceId: 'mivo', conversationId: 'other' }
  Object.assign(it.state, { projects: [{ name: 'mivo' }], localEpoch: scope.localEpoch })
  it.store.setReportLocation(scope, workId, elsewhere)
  it.store.setReportState(workId, { to: 'pending' })
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect(it.cards({ ...elsewhere, userId: '1' })).toEqual(['work_result'])
})

test('neither the journal nor the pages keep a card from being written, and one failure no other card', async () => {
  it.needs.assistant.recordLocalFact.mockImplementation(() => {
    throw new Error('journal full')
  })
  it.needs.sockets.broadcastToUser.mockImplementation(() => {
    throw new Error('no page')
  })
  const works = [it.finish(), it.finish()]
  it.needs.catalogue.listProjectsMetadata.mockRejectedValueOnce(new Error('busy'))
  expect(await it.reporter.tick()).toEqual({ retry: 1, published: 1 })
  expect(await it.reporter.tick()).toEqual({})
  it.clock.pass(60_000)
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect(works.map(it.reportOf)).toEqual(['published', 'published'])
  expect(it.cards()).toHaveLength(2)
})

test('a result that can’t be read holds up no other', async () => {
  const damaged = it.store.getWorkForHost(it.finish())!.resultOutcomeId
  const { getOutcome } = it.store
  it.store.getOutcome = (id) => (id === damaged ? null : getOutcome(id))
  const workId = it.finish()
  expect(await it.reporter.tick()).toEqual({ retry: 1, published: 1 })
  expect(it.reportOf(workId)).toBe('published')
})

test('a work that goes on before its card is written is not told of as it was', async () => {
  const { workId } = it.acceptRunning()
  const wait = { attemptEndState: 'blocked', expiresAt: EXPIRES_AT } as const
  it.store.parkWaiting(workId, { ...wait, blocker: blocker('missing_input') })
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
  expect([await it.reporter.tick(), it.cards()]).toEqual([{}, []])

  // A pause is the user's own doing: the assistant confirms it, and nobody is reminded.
  it.store.parkWaiting(workId, { ...wait, attemptEndState: 'paused', blocker: blocker('paused') })
  expect(await it.reporter.tick()).toEqual({ published: 1 })
  expect([await it.reporter.tick(), it.cards()]).toEqual([{}, ['work_notice']])
  expect(it.needs.assistant.recordLocalFact).toHaveBeenCalledOnce()
})
