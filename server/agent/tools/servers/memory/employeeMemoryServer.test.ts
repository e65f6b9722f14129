import { afterAll, expect, test } from 'vitest'
import { createLog } from '../../../../base/log.ts'
import { governedMemoryType, normalizeMemoryUri } from '../../../../records/memory/governance/memoryUris.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createEmployeeMemoryServer, type EmployeeMemoryServerNeeds } from './employeeMemoryServer.ts'

const suppressed = new Set(['viking://user/memories/profile.md'])
const written: unknown[] = []
/**
 * The addresses carry a user segment, `u-1`, that the suppressed set and the injections lack, so
 * they match only once normalised.
 */
const entries = ['profile.md', 'preferences/茶.md', 'events/2026/08/16/周会.md'].map((path) => ({
  uri: `viking://user/u-1/memories/${path}`,
  name: path,
  abstract: `\n关于 ${path}`,
  modTime: null,
}))
/**
 * Stays true once the first test has set it, so every later listing fails to read.
 */
let isBroken = false
const memory = {
  normalizeMemoryUri,
  governedMemoryType,
  isOfMemoryOwner: (userId: string) => userId === '7',
  getActiveSuppressedUriSet: () => suppressed,
  getInjectionsForConversation: (id: string) =>
    id === 'talk' ? [{ uri: 'viking://user/memories/events/2026/08/16/周会.md' }] : [],
  resolveMemoryGovernanceState: () => ({
    ok: true,
    services: {
      browseService: {
        async listMemoryEntries() {
          if (isBroken) throw new Error('down')
          return entries
        },
      },
    },
  }),
  suppressMemories(uris: string[], act: object) {
    written.push([uris, act])
    // A second request for the same memory must find it here.
    suppressed.add(uris[0]!)
  },
  readRoutineExperience: () => ({}),
} as unknown as EmployeeMemoryServerNeeds['memory']

const server = await startTestToolServer(
  'employee-memory',
  createEmployeeMemoryServer(
    createLog(() => {}),
    { memory },
  ),
  { workspacePath: '/w' },
)
afterAll(() => server.end())

test('an employee tells what it remembers, and what was of use here first', async () => {
  // Three entries less the suppressed profile make a total of 2. The meeting is last in the list
  // but was injected into `talk`, so it takes the one place.
  expect(await server.call('recall_memories', { limit: 1 })).toMatchObject({
    memories: [
      { id: 'events/2026/08/16/周会.md', typeLabel: '关键记录', title: '周会', usedInThisConversation: true },
    ],
    total: 2,
    note: expect.stringContaining('还有 1 条没列出'),
  })
  expect(await server.call('recall_memories', { query: '茶' })).toMatchObject({ total: 1 })
  isBroken = true
  expect(await server.call('recall_memories')).toMatchObject({ ok: false, reason: 'memory_unavailable' })
})

test('it stops one memory at its user’s word, once, and nothing that isn’t about them', async () => {
  const forget = (id: string) => server.call('forget_memory', { id, reason: '别记这个' })
  expect(await forget('preferences/茶.md')).toMatchObject({ ok: true, restorable: true })
  expect(await forget('viking://user/u-1/memories/preferences/茶.md')).toMatchObject({
    alreadySuppressed: true,
  })
  // None of these names a single memory of a governed type, so nothing is written.
  for (const id of ['trajectory/x', 'viking://account/resources/x', 'preferences']) {
    expect(await forget(id)).toMatchObject({ reason: 'not_governed' })
  }
  const act = { actor: '7', reason: '别记这个', conversationId: 'talk' }
  expect(written).toEqual([[['viking://user/memories/preferences/茶.md'], act]])
})

test('a program that talks in the user’s name hears nothing of it, and stops nothing', async () => {
  // The tools hold this same object, so the change reaches them without a new server. The later
  // assignment replaces `request` whole and thereby drops `isFromProgram`.
  Object.assign(server.turnRef, { request: { isFromProgram: true } })
  const before = written.length
  expect(await server.call('recall_memories')).toMatchObject({ ok: false, reason: 'not_the_user' })
  const input = { id: 'events/2026/08/16/周会.md', reason: '别记这个' }
  expect(await server.call('forget_memory', input)).toMatchObject({ ok: false, reason: 'not_the_user' })
  // A routine may know its user, but nobody asks it to forget.
  Object.assign(server.turnRef, { request: { __runtime30: { channel: 'routine' } } })
  // Reading is still broken here, so this shows only that the call got past the check of who is
  // speaking.
  expect(await server.call('recall_memories')).not.toMatchObject({ reason: 'not_the_user' })
  expect(await server.call('forget_memory', input)).toMatchObject({ ok: false, reason: 'not_the_user' })
  expect(written).toHaveLength(before)
})
