/*
 * Tests what the assistant is told about a room: the text of its work facts, with short orders
 * carried out on the way, and the list of the user's own words. `factsOf` puts stubs in place of
 * the work service and the takeovers, while rooms and transcript come from the shared `it`. That
 * is made anew for each test, because the tests write into it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestRooms, SCOPE } from '../../../agent/rooms/testRooms.ts'
import type { RoomWorkSnapshot, WorkBrief } from '../service/index.ts'
import { createReadRoomRequests } from './roomRequests.ts'
import { createBuildRoomWorkFacts } from './roomWorkFacts.ts'

let it: ReturnType<typeof createTestRooms>
beforeEach(() => {
  it = createTestRooms()
})
afterEach(() => it.end())

const boundWork = { workId: 'wk_1', title: '周汇总', displayLabel: '处理中', reportPlace: 'oza' } as WorkBrief
const snapshot = {
  available: true,
  isMivoRoom: false,
  hostingAvailable: true,
  manualPreset: false,
  activeWorksFull: false,
  boundWork: null,
  recentFinishedWork: null,
  handedOutWorks: [],
} as RoomWorkSnapshot

/** What the assistant is told when the user says something there. */
async function factsOf(text: string, { bound = false, isAsking = false } = {}) {
  // A spy, so that a test can tell an order that reached the service from a text that merely
  // claims it.
  const applyRoomBrake = vi.fn(async () => ({
    action: 'stop' as const,
    status: 'canceled',
    note: '已停止。',
  }))
  const service = {
    applyRoomBrake,
    roomWorkSnapshot: async () => ({ ...snapshot, ...(bound && { boundWork }) }) as RoomWorkSnapshot,
  }
  const asking = { kind: 'follow', state: 'awaiting_user', scope: SCOPE, questionMessageId: 'q' } as never
  const takeovers = { findActive: () => (isAsking ? asking : null) }
  const build = createBuildRoomWorkFacts(it.env, it, { service, takeovers })
  const facts = await build({ room: SCOPE, isMivoRoom: false, inbound: { messageId: 'm', text } })
  return { ...facts, isCarriedOut: applyRoomBrake.mock.calls.length > 0 }
}

test.each<[text: string, given: object, isCarriedOut: boolean, told: RegExp]>([
  ['停下', { bound: true }, true, /平台已经处理：已停止。\n.*停止就是结束这件工作/],
  ['别停', { bound: true }, false, /没有触发停止、暂停或继续/],
  ['停下', {}, false, /没有在跟的工作，平台没有做任何操作/],
  // It may answer what the assistant has asked.
  ['继续', { isAsking: true }, false, /没有触发停止、暂停或继续/],
  ['做到哪了', { bound: true }, false, /「周汇总」，现在处理中；结果会回到 Oza 会话.*不回这个会话/],
])('“%s” with %j', async (text, given, isCarriedOut, told) => {
  const facts = await factsOf(text, given)
  expect(facts.isCarriedOut).toBe(isCarriedOut)
  expect(facts.text).toMatch(told)
  // The id of the work must not slip into the words from which the assistant speaks to the user.
  expect(facts.text).not.toContain('wk_1')
})

test('a takeover reads what the user has said themselves, the newest as far as there is room', async () => {
  const said = (type: 'user' | 'assistant', content: unknown, more = {}) =>
    it.entries.push({ type, message: { role: type, content }, uuid: `e${it.entries.length}`, ...more })
  const at = (minute: number) => ({ timestamp: `2020-07-01T04:${String(minute).padStart(2, '0')}:00Z` })
  for (let minute = 0; minute < 20; minute++) {
    said('user', `第 ${minute} 句`, at(minute))
    said('assistant', [{ type: 'text', text: '好' }], at(minute))
  }
  // Two entries with the role of the user that the user has not typed: a tool result and a turn
  // marked as the host's. Neither may be listed, so 21 are expected below: the twenty sentences
  // and the one from the room.
  said('user', [{ type: 'tool_result', tool_use_id: 't', content: 'x' }], at(30))
  said('user', '<!-- kavro:host-turn -->\n接着做', at(31))
  const author = { kind: 'mivo', id: null }
  it.store.beginMessage({ scope: SCOPE, author, inbound: { authorId: '1', text: '跟一下' } })
  const read = createReadRoomRequests(it.env.log, { rooms: it.rooms, sessions: it.needs.sessions })
  const all = await read(SCOPE)
  expect(all).toMatchObject({ truncated: false, requests: { length: 21 } })
  expect([all.requests[0], all.requests.at(-1)]).toMatchObject([
    { ref: 'session:e0', text: '第 0 句' },
    { source: 'room', text: '跟一下' },
  ])
  // The limit comes as a string and still counts as a number. The newest two of the 21 remain, the
  // older of them first.
  const few = await read(SCOPE, { limit: '2' })
  expect(few.truncated).toBe(true)
  expect(few.requests.map(({ text }) => text)).toEqual(['第 19 句', '跟一下'])
  said('user', '长'.repeat(50_000), at(59))
  // Of the 50 000 characters only 2000 may get through, which leaves ample room for the short
  // requests and the JSON around them.
  expect(JSON.stringify(await read(SCOPE)).length).toBeLessThan(25_000)
})
