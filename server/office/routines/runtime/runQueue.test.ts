/*
 * Drives the run queue with an executor whose runs last until a test ends them or their signal
 * aborts, recording the order in which they begin and why they were stopped.
 */
import { expect, test } from 'vitest'
import { createRunQueue } from './runQueue.ts'

function createTestQueue(limits: { concurrency?: number; workspaceConcurrency?: number }) {
  const running = new Map<string, () => void>()
  const begun: string[] = []
  const stopped: string[] = []
  const log = { info() {}, warn() {}, error() {} }
  const execute = (run: { runId: string }, signal: AbortSignal) =>
    new Promise<void>((resolve) => {
      begun.push(run.runId)
      running.set(run.runId, resolve)
      signal.addEventListener('abort', () => {
        stopped.push(`${run.runId} ${signal.reason}`)
        resolve()
      })
    })
  const queue = createRunQueue(log, { execute }, limits)
  return {
    queue,
    begun,
    stopped,
    add: (projectName: string, runId: string, priority = 0) =>
      queue.enqueue({ projectName, workspacePath: '/', workspaceId: 'docs', runId, priority }),
    async end(runId: string) {
      running.get(runId)?.()
      // The queue frees the place in promise callbacks, which have all run by the next immediate;
      // checked earlier, the next run would be missing.
      await new Promise(setImmediate)
    },
  }
}

test('runs begin by priority and arrival, one at a time in a workspace, and none twice', async () => {
  const { queue, begun, add, end } = createTestQueue({ concurrency: 2 })
  for (const run of ['a1', 'a2', 'b1', 'c1']) add(run[0]!, run)
  add('a', 'a3', 1)
  queue.start()
  // Execution begins synchronously, so nothing is awaited here. a3 holds workspace a, so b1 passes
  // a1 and a2.
  expect(begun).toEqual(['a3', 'b1'])
  add('a', 'a3')
  expect([queue.has('a3'), queue.cancel('a3'), queue.cancel('a1'), queue.cancel('a1')]).toEqual([
    ...[true, false, true, false],
  ])
  // The free place goes to c1, since a2 must wait for a3.
  await end('b1')
  expect(begun).toEqual(['a3', 'b1', 'c1'])
  await end('a3')
  expect(begun).toEqual(['a3', 'b1', 'c1', 'a2'])
})

test('a stop ends what is in flight and begins nothing more', async () => {
  // Counts as 1, so b1 begins only once a1 has ended.
  const { queue, begun, stopped, add } = createTestQueue({ concurrency: -1 })
  queue.start()
  for (const run of ['a1', 'b1']) add(run[0]!, run)
  queue.interrupt('a1')
  await new Promise(setImmediate)
  await queue.stop()
  // Still accepted after the stop, but it only waits.
  add('c', 'c1')
  expect([begun, stopped]).toEqual([
    ['a1', 'b1'],
    ['a1 run-canceled', 'b1 server-stopping'],
  ])
})
