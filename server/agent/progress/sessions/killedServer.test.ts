/*
 * Runs a server in a real child process, kills it while decisions are open, and then reads the
 * same database from the test's own process. Reading progress there is enough to end what the
 * child waited for; the checks that follow look at what was recorded, audited and logged, and then
 * repeat this after restarts. The child's script is passed as text and finds its modules through
 * arguments.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { createTestProgress } from '../testProgress.ts'

/** Is killed while one turn works and two others wait for their user; it tells how the first one stands. */
const server = `
  const [root, progress, environment, helpers] = process.argv.slice(1)
  const { createProgress } = await import(progress)
  const { createEnvironment } = await import(environment)
  const { createTestNeighbours, PERMISSION, TURN } = await import(helpers)
  const env = createEnvironment({ WORKSPACE_PATH: root })
  const it = createProgress(env, createTestNeighbours().needs)
  const ask = {
    protocol: 'ask_user_question', schemaVersion: 1,
    input: { questions: [{ question: '哪个？', options: ['甲'] }] },
  }
  const session = it.openProgressSession(TURN)
  const runtime = it.createProgressRuntime({ session, workingDir: root })
  runtime.waitBegin({ kind: 'permission', toolUseId: 'late', request: PERMISSION, timeoutMs: 1 })
  runtime.waitBegin({ kind: 'permission', toolUseId: 'open', request: PERMISSION })
  runtime.waitBegin({ kind: 'question', toolUseId: 'held', request: ask, timeoutMs: 1 })
  it.holdDecisionClock({ conversationId: 'talk', decisionId: 'question:held' })
  runtime.waitBegin({ kind: 'question', toolUseId: 'done', request: ask })
  runtime.waitEnd('question:done', { resolution: 'answered' })
  const damaged = it.openProgressSession({ ...TURN, conversationId: 'damaged' })
  it.createProgressRuntime({ session: damaged, workingDir: root })
    .waitBegin({ kind: 'question', toolUseId: 'q', request: ask })
  const busy = it.openProgressSession({ ...TURN, conversationId: 'busy' })
  busy.dispatch('plan.step.add', { taskId: '1', input: { subject: '核对', status: 'in_progress' } })
  busy.dispatch('runtime', { started: true, line: undefined })
  process.stdout.write(JSON.stringify(busy.state))
  setInterval(() => {}, 1000)
`

let child: ChildProcess | undefined
// Also covers a test that fails before it has killed the child, whose interval would keep it
// alive.
afterEach(() => void child?.kill('SIGKILL'))

test('what a killed server waited for is ended by the next one, once', async () => {
  const it = createTestProgress()
  try {
    const files = ['../index.ts', '../../../base/environment.ts', '../testProgress.ts']
    const urls = files.map((file) => new URL(file, import.meta.url).href)
    const args = ['--input-type=module', '-e', server, it.env.root, ...urls]
    child = spawn(process.execPath, args, { env: {}, stdio: ['ignore', 'pipe', 'inherit'] })
    // The child writes this after its last dispatch, so its arrival means that all waits have
    // begun. The one chunk is parsed below as the whole state.
    const [told] = await once(child.stdout!, 'data')
    // SIGKILL can't be handled, so the child gets no chance to end its turns. The exit is awaited
    // before the test changes the file.
    child.kill('SIGKILL')
    await once(child, 'exit')
    // A lone brace isn't valid JSON, so this conversation can't be replayed. The others must be
    // recovered all the same.
    it.database().exec(
      `UPDATE progress_events SET event_json = '{' WHERE conversation_id = 'damaged' AND type = 'wait.begin'`,
    )

    // Nothing waits in this conversation, so recovery adds no event and the replayed state equals
    // the one the child had in memory.
    expect(it.progress.readProgressState('busy')).toStrictEqual(JSON.parse(String(told)))

    // Sorting compares the rows as text, which begins with toolUseId, so the order of the
    // decisions doesn't matter.
    const endings = () =>
      it.progress
        .readProgressDecisions('talk')
        .items.map(({ toolUseId, resolution, decision }) => [toolUseId, resolution, decision ?? null])
        .sort()
    // Both `late` and `held` had 1 ms, but the clock of `held` was stopped: only `late` is past
    // its deadline and times out. `done` keeps its answer, and only permissions are denied.
    const expected = [
      ['done', 'answered', null],
      ['held', 'orphaned', null],
      ['late', 'timeout', 'deny'],
      ['open', 'orphaned', 'deny'],
    ]
    expect(endings()).toEqual(expected)
    // Two audits for three endings: the question `held` is ended without one.
    expect(it.audits).toEqual([
      expect.objectContaining({
        toolName: 'Write',
        metadata: { decisionId: 'permission:late', resolution: 'timeout' },
      }),
      expect.objectContaining({
        runId: 'run-1',
        metadata: { decisionId: 'permission:open', resolution: 'orphaned' },
      }),
    ])
    // The child never recorded an end of this turn, yet the snapshot and the history both show it
    // as ended.
    const cutOff = { semantic: 'blocked', waits: [], endedAt: expect.any(Number) }
    expect(it.progress.readProgressSnapshot('talk')).toMatchObject({ ...cutOff, persistence: 'healthy' })
    expect(it.progress.restoreProgressHistory('talk', 1).progressSnapshots).toMatchObject([cutOff])
    expect(it.env.logged.join()).toContain('damaged')

    // The restart recovers once more, but decisions that have a resolution are passed over: no
    // second ending and no second audit.
    it.restart().readProgressState('talk')
    expect(endings()).toEqual(expected)
    expect(it.audits).toHaveLength(2)

    // The conversation goes on with a new turn, which can ask again.
    const session = it.open({ runId: 'run-2' })
    expect(session.snapshot()).toMatchObject({ semantic: 'preparing', waits: [] })

    // Long conversations would hold up every later start.
    it.database().exec(`UPDATE progress_events SET event_json = '{' WHERE conversation_id = 'talk'`)
    it.env.logged.length = 0
    it.restart().readProgressState('busy')
    // `talk` is unreadable now too, but nothing in it waits any more, so recovery doesn't read it.
    // `damaged` could never be ended and is reported at each start.
    expect(it.env.logged).toEqual([expect.stringContaining('damaged')])
  } finally {
    await it.end()
  }
})
