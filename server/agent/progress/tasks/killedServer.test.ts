/*
 * Runs a real server process, kills it in the middle of writing, and checks from this process what
 * its database holds before and after recovery. The child reports tasks in three conversations:
 * `stopping` has a stop request under way, `done` has completed, and `busy` gets progress without
 * end. Both processes work on the same root directory, so the test reads just what the child had
 * stored.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { createTestTasks } from './testTasks.ts'

/** Asks its engine to stop one task, and is killed while facts of another pour in. */
const server = `
  const [root, tasks, environment] = process.argv.slice(1)
  const { createTaskExecutions } = await import(tasks)
  const { createEnvironment } = await import(environment)
  const it = createTaskExecutions(createEnvironment({ WORKSPACE_PATH: root }), {
    progress: { resolveProgressId: (id) => id },
  })
  it.recoverTaskExecutionsOnStartup()
  const runtime = { isClosed: () => false, stopTask: async () => ({ dispatched: true, reason: null }) }
  it.registerTaskProcess('p1', { runtime, openInput: true, perTaskStop: true })
  const report = (subtype, conversationId, fields) =>
    it.ingestTaskFact({ subtype, task_id: 't1', run_id: 'a1', ...fields },
      { conversationId, userId: 1, projectName: 'sales', processEpoch: 'p1' })
  report('task_started', 'stopping')
  const stop = { requestId: 'r1', conversationId: 'stopping', taskId: 't1', attemptId: 'a1' }
  it.handleTaskStop(stop, { userId: 1 })
  await new Promise((resolve) => setTimeout(resolve, 10))
  report('task_started', 'done')
  report('task_notification', 'done', { status: 'completed' })
  for (let step = 1; ; step++) {
    report('task_progress', 'busy', { usage: { tool_uses: step } })
    if (step === 50) process.stdout.write('busy')
    if (step % 100 === 0) await new Promise((resolve) => setImmediate(resolve))
  }
`

let child: ChildProcess | undefined
// The child loops for ever, so it must also be killed when the test fails before its own kill.
afterEach(() => void child?.kill('SIGKILL'))

test('after a kill nothing runs for ever, nothing is half written and no end is made up', async () => {
  const it = createTestTasks()
  try {
    const files = ['./index.ts', '../../../base/environment.ts']
    // A script given with `-e` has no file of its own to resolve relative imports from, so it gets
    // full URLs.
    const urls = files.map((file) => new URL(file, import.meta.url).href)
    const args = ['--input-type=module', '-e', server, it.env.root, ...urls]
    child = spawn(process.execPath, args, { env: {}, stdio: ['ignore', 'pipe', 'inherit'] })
    // The child writes this at step 50 of its loop, when the other two conversations are already
    // stored.
    await once(child.stdout!, 'data')
    child.kill('SIGKILL')
    await once(child, 'exit')

    const { taskExecutionStore: store } = it.tasks
    expect(store.control('r1')!.state).toBe('dispatched')
    const [busy] = store.executions('busy')
    // Step n reports `tool_uses: n` and raises the revision by one, so the numbers agree at
    // whatever step the kill came. A half-written fact would set them apart.
    expect(busy!.usage).toEqual({ tool_uses: busy!.revision })
    expect(store.conversation('busy')!.revision).toBe(busy!.revision)

    // The tasks in `stopping` and `busy` were still running, and `r1` was still dispatched. The
    // second call finds nothing left to do.
    expect(it.tasks.recoverTaskExecutionsOnStartup()).toEqual({ interrupted: 2, expiredControls: 1 })
    expect(it.tasks.recoverTaskExecutionsOnStartup()).toEqual({ interrupted: 0, expiredControls: 0 })
    const [stopping] = it.tasks.readTaskExecutionSnapshot('stopping').tasks
    expect(stopping).toMatchObject({
      status: 'interrupted',
      endReason: 'server_restart',
      control: { state: 'expired', reason: 'server_restart' },
    })
    expect(store.executions('done')).toMatchObject([{ status: 'completed' }])
  } finally {
    await it.end()
  }
})
