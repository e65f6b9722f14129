/*
 * Runs the branching of a transcript with small modules in `data:` URLs as its worker thread, so
 * that each test decides what the thread answers and how it ends. The answer counts only once the
 * thread has exited. A thread that throws, exits without an answer or runs too long has to end in
 * an error with a code and a message.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createForkSessionTranscript } from './sessionFork.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

/**
 * The configuration folder is three levels above the file: `/c/projects/-ws/s.jsonl` gives `/c`.
 */
const input = { transcriptFile: '/c/projects/-ws/s.jsonl', sessionId: 's', upToMessageId: 'm', title: 't' }
/**
 * Yields a promise expression, so that a test can chain more work behind the answer.
 */
const report = (answer: string) =>
  `import('node:worker_threads').then((it) => it.parentPort.postMessage(${answer}))`

test('each branching sees its own configuration folder, and the server none', async () => {
  const answer = report('{ ok: true, sessionId: process.env.CLAUDE_CONFIG_DIR }')
  const fork = createForkSessionTranscript(env, new URL(`data:text/javascript,${answer}`))
  const other = { ...input, transcriptFile: '/d/projects/-ws/s.jsonl' }
  // Both threads run at once, so a variable set for the whole process would show up in the wrong
  // answer.
  expect(await Promise.all([fork(input), fork(other)])).toEqual([{ sessionId: '/c' }, { sessionId: '/d' }])
  expect(process.env.CLAUDE_CONFIG_DIR).toBeUndefined()
})

test('a branching may finish what it has begun after its answer: a transcript that it closes, say', async () => {
  const file = join(env.root, 'finished')
  // The timer keeps the thread alive for 50 ms after its answer; resolving on the message instead
  // of the exit would miss the file.
  const rest = `import('node:fs').then((it) => setTimeout(() => it.writeFileSync(${JSON.stringify(file)}, ''), 50))`
  const code = `${report('{ ok: true, sessionId: "b" }')}.then(() => ${rest})`
  const fork = createForkSessionTranscript(env, new URL(`data:text/javascript,${encodeURIComponent(code)}`))
  await fork(input)
  expect(existsSync(file)).toBe(true)
})

test('a branching that never ends is broken off', async () => {
  const fork = createForkSessionTranscript(env, new URL('data:text/javascript,setInterval(() => {}, 1000)'))
  // The limit is told in rounded seconds: 600 ms is 0.6, which becomes 1.
  const message = '会话分支超过 1 秒，已中止'
  await expect(fork(input, { timeoutMs: 600 })).rejects.toMatchObject({
    code: 'SESSION_FORK_FAILED',
    message,
  })
})

// In a worker `process.exit` ends only the thread. An empty error text falls back to a general
// message, and only the wording of a message not found gets a code of its own.
test.each([
  ['process.exit(3)', 'SESSION_FORK_FAILED', '会话分支进程提前退出（3）'],
  ['throw new Error("broken")', 'SESSION_FORK_FAILED', 'broken'],
  [report('{ ok: false, error: "" }'), 'SESSION_FORK_FAILED', '会话分支失败'],
  [
    report('{ ok: false, error: "Message m not found in session s" }'),
    'SESSION_FORK_POINT_NOT_FOUND',
    'Message m not found in session s',
  ],
])('a branching that does %s fails in words', async (code, errorCode, message) => {
  const fork = createForkSessionTranscript(env, new URL(`data:text/javascript,${encodeURIComponent(code)}`))
  await expect(fork(input)).rejects.toMatchObject({ code: errorCode, message })
})
