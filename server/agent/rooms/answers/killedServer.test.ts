/*
 * Starts a second Node process that runs the inline script on the test's own workspace root, lets
 * it finish one answer and kills it in the middle of the next. The test then builds fresh rooms
 * over the same root, as a restarted server would, and checks what the stored messages look like
 * after initialisation.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { createRooms } from '../index.ts'
import { createTestNeighbours, createTestRooms, EMPLOYEE, question, SCOPE } from '../testRooms.ts'

/** Answers one question, and is killed while it answers the second. */
const server = `
  const [root, rooms, environment, neighbours, ask] = process.argv.slice(1)
  const { createRooms } = await import(rooms)
  const { createEnvironment } = await import(environment)
  const { createTestNeighbours } = await import(neighbours)
  const env = createEnvironment({ WORKSPACE_PATH: root })
  const it = createRooms(env, createTestNeighbours(env).needs)
  it.registerParticipantExecutor('mivo', {
    async run({ inbound, emit }) {
      emit({ type: 'room-message-delta', text: 'half' })
      if (inbound.seq === 1) return emit({ type: 'room-message-complete', text: 'whole' })
      process.stdout.write('streaming')
      await new Promise(() => {})
    },
  })
  const caller = { userId: 1, proxy: { send() {} } }
  for (const clientRequestId of ['r1', 'r2']) {
    await it.handleRoomMessage({ ...JSON.parse(ask), clientRequestId }, caller)
  }
`

let child: ChildProcess | undefined
// Covers a test that fails before its own kill, since the child's second answer waits on a promise
// that never settles.
afterEach(() => void child?.kill('SIGKILL'))

test('a server killed while it answers leaves no answer that streams for ever', async () => {
  const it = createTestRooms()
  try {
    const files = ['../index.ts', '../../../base/environment.ts', '../testRooms.ts']
    // Absolute URLs, because a script passed with -e has no file of its own to resolve relative
    // imports against.
    const urls = files.map((file) => new URL(file, import.meta.url).href)
    const args = ['--input-type=module', '-e', server, it.env.root, ...urls, JSON.stringify(question())]
    child = spawn(process.execPath, args, { env: {}, stdio: ['ignore', 'pipe', 'inherit'] })
    // The child writes to stdout after emitting the second answer's first delta, so the kill can't
    // come before that answer has begun.
    await once(child.stdout!, 'data')
    child.kill('SIGKILL')
    await once(child, 'exit')

    const rooms = createRooms(it.env, createTestNeighbours(it.env).needs)
    expect(rooms.initializeSessionRoomFeature()).toBe(true)
    const listed = rooms.sessionRoomStore.listMessages({ scope: SCOPE })
    // The rows are question, answer, question, answer; the last was cut off after "half" and must
    // now count as interrupted.
    expect(listed).toMatchObject({
      messages: [
        { status: 'complete' },
        { status: 'complete', content: 'whole' },
        { status: 'complete' },
        { status: 'degraded', usage_json: '{"degraded_reason":"interrupted"}' },
      ],
    })
    // Nothing holds the employee's catch-up back any more.
    expect(rooms.consumeRoomCatchup({ scope: SCOPE, participant: EMPLOYEE })).toContain('Oza：whole')
    // The first read used the catch-up up, so a second one is empty.
    expect(rooms.consumeRoomCatchup({ scope: SCOPE, participant: EMPLOYEE })).toBe('')
  } finally {
    await it.end()
  }
})
