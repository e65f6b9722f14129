/*
 * Feeds hand-made frames to `LiveTurnRouter` and compares the routes that come back, without a
 * process or real waiting. Every `classify` changes the state of the router, so the order of the
 * frames is part of each case, and later expectations build on earlier ones. `beginTurn` and
 * `endTurn` play the host, the frames play the agent, and `time.now` moves the clock for the
 * deadlines.
 */
import { expect, it } from 'vitest'
import { type AgentFrame, LiveTurnRouter } from './liveTurnRouter.ts'
import { assistant, command, hook, init, notice, result, state, subtask, tasks } from './testFrames.ts'

/** The kinds of the routes, with a "+" where a turn of the agent's own begins. */
function route(router: LiveTurnRouter, frames: AgentFrame[]): string[] {
  return frames.map((frame) => {
    const found = router.classify(frame)
    if (found.kind === 'task_fact') return `task_fact:${found.target}`
    // Only the autonomous routes carry the flag, hence the `in` check; a route without a kind
    // becomes the string 'null'.
    return `${found.kind}${'autonomousStarted' in found && found.autonomousStarted ? '+' : ''}`
  })
}

/** A router whose agent has had its first turn already. */
function createRouter() {
  // An object, so that a test can move the clock after the router has been built.
  const time = { now: 0 }
  const router = new LiveTurnRouter({ now: () => time.now })
  // No `beginTurn` comes first, so 'u0' passes as a turn of the agent's own. What remains is a
  // router that knows its agent reports on messages and was idle last.
  route(router, [command('u0', 'started'), result('u0'), command('u0', 'completed'), state('idle')])
  return { router, time }
}

it('gives a turn all its frames, though only the first reply names the message that it answers', () => {
  const { router } = createRouter()
  router.beginTurn({ uuid: 'u1' })
  router.steerTurn('u2')
  const frames = [
    ...[state('running'), command('u1', 'queued'), command('u1', 'started'), init(), assistant('u1')],
    ...[hook(), assistant(), subtask(), command('u2', 'started'), assistant('u1', 'u2'), result('u1', 'u2')],
  ]
  // From `started` for 'u1' on, frames without an id count as the turn's. The start of 'u2' opens
  // no turn of its own, because the host's is running.
  expect(route(router, frames)).toEqual([
    ...['session_state', 'control', 'control', 'turn', 'turn'],
    ...['turn', 'turn', 'turn', 'control', 'turn', 'turn_result'],
  ])
  router.endTurn()
  // With the host turn gone, a late `cancelled` is mere control and a hook frame has no turn to
  // belong to.
  expect(route(router, [command('u1', 'cancelled'), hook()])).toEqual(['control', 'null'])
})

it("keeps the agent's own turns apart, also when a turn of the host waits behind one", () => {
  const { router } = createRouter()
  const own = [state('running'), init(), hook(), assistant()]
  expect(route(router, own)).toEqual(['session_state', 'autonomous+', 'autonomous', 'autonomous'])
  // Beginning a turn claims no frames yet; until 'u1' is started or answered they still belong to
  // the agent's own turn.
  router.beginTurn({ uuid: 'u1' })
  expect(route(router, [assistant(), result()])).toEqual(['autonomous', 'autonomous_result'])
  expect(router.autonomousActive).toBe(false)
  expect(route(router, [command('u1', 'started'), assistant(), result('u1')])).toEqual([
    'control',
    'turn',
    'turn_result',
  ])
})

it('lets the agent answer the words of the host in the middle of a turn of its own', () => {
  const { router } = createRouter()
  route(router, [state('running'), init(), assistant()])
  router.beginTurn({ uuid: 'u1' })
  // `started` hands the running turn to the host. `completed` does not end it, so the result after
  // it is still the host's.
  const folded = [command('u1', 'started'), assistant('u1'), command('u1', 'completed'), result('u1')]
  expect(route(router, folded)).toEqual(['control', 'turn', 'control', 'turn_result'])
  expect(router.autonomousActive).toBe(false)
})

it('treats words that came too late for their turn as a turn of its own', () => {
  const { router } = createRouter()
  router.beginTurn({ uuid: 'u1' })
  router.steerTurn('late')
  route(router, [state('running'), command('u1', 'started'), command('late', 'queued'), result('u1')])
  router.endTurn()
  // No host turn is left when 'late' starts, so it opens a turn of the agent's own.
  route(router, [command('u1', 'completed'), command('late', 'started')])
  expect(router.autonomousActive).toBe(true)
  // That turn was opened by a control frame, so its first reply is the one that announces it.
  expect(router.classify(assistant('late'))).toMatchObject({
    kind: 'autonomous',
    autonomous: { userMessageUuid: 'late' },
    autonomousStarted: true,
  })
  // 'late' was steered into the turn before; the new one starts with an empty set and does not
  // claim its result.
  router.beginTurn({ uuid: 'u2' })
  expect(route(router, [result('late'), assistant('u2')])).toEqual(['autonomous_result', 'turn'])
})

it('tells a message that was called off before the agent began with it', () => {
  const { router } = createRouter()
  router.beginTurn({ uuid: 'u1' })
  // Cancelled before `started`, the message will get no result, so this route is what tells the
  // host that its turn is over.
  expect(route(router, [command('u1', 'queued'), command('u1', 'cancelled')])).toEqual([
    'control',
    'turn_cancelled',
  ])
  router.beginTurn({ uuid: 'u2' })
  // Of one that had begun, the result is still to come.
  expect(route(router, [command('u2', 'started'), command('u2', 'cancelled'), result('u2')])).toEqual([
    'control',
    'control',
    'turn_result',
  ])
})

it('never takes stray frames for a turn that would not end', () => {
  const { router } = createRouter()
  expect(route(router, [assistant(), hook()])).toEqual(['null', 'null'])
  // A sub-agent's frame is autonomous even when no turn is open, but it must not open one.
  expect(route(router, [tasks('t1'), subtask()])).toEqual(['task_fact:null', 'autonomous'])
  expect(router.autonomousActive).toBe(false)
  route(router, [state('running'), init()])
  expect(router.autonomousActive).toBe(true)
  // Idle closes the agent's turn even if its result never came.
  route(router, [state('idle')])
  expect(router.autonomousActive).toBe(false)
})

it('gives everything to the host when the agent does not report on messages', () => {
  const router = new LiveTurnRouter()
  router.beginTurn({ uuid: 'u1' })
  // Without any command frame the host turn counts as running at once, and even a result without
  // ids ends it.
  expect(route(router, [init(), assistant(), tasks(), result()])).toEqual([
    'turn',
    'turn',
    'task_fact:turn',
    'turn_result',
  ])
  router.endTurn()
  expect(router.isDrained()).toBe(true)
  expect(route(router, [assistant(), result(), subtask()])).toEqual(['null', 'null', 'null'])
})

it('knows when no work is left in the background', () => {
  const { router, time } = createRouter()
  const isDrainedAfter = (...frames: AgentFrame[]) => {
    route(router, frames)
    return router.isDrained()
  }
  expect(isDrainedAfter(tasks('t1'))).toBe(false)
  // The agent begins a turn for a finished task a moment later, or not at all.
  expect(isDrainedAfter(notice('t1'), tasks())).toBe(false)
  // The notice came at 0, and the agent has 3000 ms to begin a turn for it.
  expect(router.nextNoticeDeadline()).toBe(3000)
  time.now = 3000
  // No new frame is needed; the passing of the deadline is enough.
  expect(isDrainedAfter()).toBe(true)

  // Here the agent does begin a turn, and that turn replaces the wait for the deadline.
  expect(isDrainedAfter(tasks('t2'), notice('t2'), tasks(), state('running'), init())).toBe(false)
  // The result ends the turn, but the agent last reported that it is running; it is drained once
  // it says idle.
  expect(isDrainedAfter(result())).toBe(false)
  expect(isDrainedAfter(state('idle'))).toBe(true)

  // It has taken notice in the turn that was running.
  expect(isDrainedAfter(state('running'), tasks('t3'), notice('t3'), tasks())).toBe(false)
  expect(isDrainedAfter(state('idle'))).toBe(true)
  // Tools that take long report like tasks.
  expect(isDrainedAfter(notice('foreground'))).toBe(true)
})

it('waits for the answer to added words, but not for ever when the agent never mentions them', () => {
  const { router, time } = createRouter()
  // Plays a whole turn of the host whose result does not name the added words, so they stay owed.
  const addWords = (uuid: string) => {
    router.beginTurn({ uuid: 'u1' })
    route(router, [state('running'), command('u1', 'started')])
    router.steerTurn(uuid)
    route(router, [result('u1'), command('u1', 'completed')])
    router.endTurn()
    route(router, [state('idle')])
  }
  addWords('late')
  expect([router.isDrained(), router.unansweredWords()]).toEqual([false, ['late']])
  route(router, [state('running'), command('late', 'queued'), command('late', 'started')])
  time.now = 60_000
  // Once the agent has mentioned the words, no deadline lets them lapse, not even after a minute.
  expect(router.unansweredWords()).toEqual(['late'])
  route(router, [result('late'), command('late', 'completed'), state('idle')])
  expect([router.isDrained(), router.unansweredWords()]).toEqual([true, []])

  addWords('said before')
  // Added at 60,000 and never mentioned, they are awaited for 10,000 ms more, hence 70,000.
  expect([router.isDrained(), router.nextNoticeDeadline()]).toEqual([false, 70_000])
  time.now = 70_000
  expect([router.isDrained(), router.nextNoticeDeadline()]).toEqual([true, null])
  // It may also hang, and then they are not to be forgotten.
  expect(router.unansweredWords()).toEqual(['said before'])
  // An idle report after the deadline settles them; the one within `addWords` came too early for
  // that.
  route(router, [state('idle')])
  expect(router.unansweredWords()).toEqual([])
})
