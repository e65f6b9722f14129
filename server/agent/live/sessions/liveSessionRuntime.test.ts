/*
 * Plays a scripted agent against the live session runtime and checks where its frames go, how
 * turns end and what closes the session. `begin` starts a turn of the host, `says` puts frames
 * into the agent's stream, and `converse` gets a whole turn over with, so that what follows falls
 * between turns. Frames are taken asynchronously: a test awaits the turn's `done`, or `settled()`
 * where no turn can be awaited, before it looks at the outcome.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { assistant, command, hook, init, notice, result, state, subtask, tasks } from './testFrames.ts'
import { createScriptedSessions } from './testScriptedSessions.ts'

let house: ReturnType<typeof createScriptedSessions>

beforeEach(() => {
  house = createScriptedSessions()
})
afterEach(() => house.end())

/** By then every frame that stands in the stream has been taken. */
const settled = () => new Promise((resolve) => setImmediate(resolve))

it('hands frames on only while their turn runs, and remembers little of the others', async () => {
  const { runtime, says, begin } = house.create()
  runtime.bridges.bind({ ask: async () => ({ answer: {} }) })
  const { frames, done } = begin('u1')
  says(command('u1', 'started'), init(), assistant('u1'), result('u1'), state('idle'))
  expect(await done).toMatchObject({ type: 'result', message: { type: 'result' } })
  expect([runtime.state, runtime.turnCount, runtime.bridges.interaction.ask]).toEqual(['idle', 1, null])

  // One notice and 24 hooks make 25 frames outside a turn. All are counted but only the latest 20
  // are kept, so the notice and the four oldest hooks are dropped and the first one left is a hook
  // response.
  says(notice('t1'), ...Array.from({ length: 24 }, hook))
  await settled()
  expect(frames.map(({ type }) => type)).toEqual(['system', 'assistant', 'result'])
  expect([runtime.idleMessageCount, runtime.idleMessages.length]).toEqual([25, 20])
  expect(runtime.idleMessages[0]).toMatchObject({ type: 'system', subtype: 'hook_response', sessionId: 's1' })
  expect(() => begin('u2', { handler: null as never })).toThrow('dispatchTurn: handler 必须是函数')
})

it('ends with a turn whose frames nobody could take', async () => {
  const { runtime, child, says, begin } = house.create()
  const frames: string[] = []
  // The failure at `assistant` ends the session along with the turn: none of the frames behind it
  // reaches the handler, and `close()` below answers false because the closing is done already.
  const { done } = begin('u1', {
    handler: async ({ type }) => {
      frames.push(type)
      if (type === 'assistant') throw new Error('the disk is full')
    },
  })
  says(command('u1', 'started'), init(), assistant('u1'), assistant(), result('u1'))
  await expect(done).rejects.toThrow('the disk is full')
  expect([frames, runtime.state, runtime.close(), child.signals]).toEqual([
    ['system', 'assistant'],
    'closed',
    false,
    ['SIGTERM'],
  ])
  expect(() => begin('u2')).toThrow('长活会话已关闭，无法派发新一轮')
})

it('tells a turn why its agent is gone', async () => {
  const ended = house.create()
  const { done } = ended.begin('u1')
  // No exit and no error is known here, so the turn gets the general message for an ended stream.
  ended.endStream()
  await expect(done).rejects.toThrow('长活会话的 SDK 流已结束，本轮未收到终态')

  const closed = house.create()
  const turn = closed.begin('u1')
  // Closing the session also wakes whoever waits for the slot, long before this second is over.
  const next = closed.runtime.waitForTurnSlot({ timeoutMs: 1000 })
  closed.runtime.close('abort_interrupt_timeout')
  await expect(turn.done).rejects.toThrow('长活会话已关闭（abort_interrupt_timeout），本轮未收到终态')
  expect(await next).toMatchObject({ reason: 'closed' })
})

it('still takes the last words of an agent that has ended', async () => {
  const { runtime, child, says, begin, endStream } = house.create()
  const { done } = begin('u1')
  // With a turn running, the exit only starts a timer of two seconds. The result that arrives
  // within them still ends the turn normally.
  child.exit(0)
  says(command('u1', 'started'), result('u1'))
  endStream()
  expect(await done).toMatchObject({ type: 'result' })
  await settled()
  expect([runtime.state, child.signals]).toEqual(['closed', []])

  // Without a result the end of the stream fails the turn, and the exit noted before takes
  // precedence over the general message, which is how the code 1 gets into the error.
  const lost = house.create()
  const turn = lost.begin('u1')
  lost.says(command('u1', 'started'), assistant('u1'))
  lost.child.exit(1)
  lost.endStream()
  await expect(turn.done).rejects.toMatchObject({
    message: '对话服务意外中断，请继续对话；课程进度将重新核实。',
    exitCode: 1,
  })
})

it('adds words only to a running turn', async () => {
  const { runtime, inputQueue, says, begin, converse } = house.create()
  const words = house.live.buildStreamUserMessage('and the tests', { uuid: 'steer-1' })
  await converse('u0')
  expect(runtime.pushInput(words)).toEqual({ ok: false, reason: 'no_active_turn' })
  const { frames, done } = begin('u1')
  expect(runtime.pushInput({ type: 'control' } as never)).toMatchObject({ reason: 'invalid_message' })
  expect(runtime.pushInput(words)).toEqual({ ok: true, reason: null, steerCount: 1 })
  expect([inputQueue.pendingCount, runtime.currentTurn?.steerCount]).toEqual([1, 1])
  // An answer to the added words carries their id and still belongs to `u1`. Of these three frames
  // only the command isn't handed on, which leaves two.
  says(command('u1', 'started'), assistant('steer-1'), result('u1', 'steer-1'))
  await done
  expect(frames).toHaveLength(2)
  runtime.close()
  expect(runtime.pushInput(words)).toEqual({ ok: false, reason: 'closed' })
})

it('tells the house what the agent does when no run listens', async () => {
  const heard: unknown[] = []
  const { runtime, says, converse } = house.create({
    processEpoch: 'epoch-1',
    sink: {
      onTaskFact: (_, { turnContext }) => heard.push(['fact', turnContext]),
      onAutonomousMessage: (_, { autonomousStarted }) => heard.push(['message', autonomousStarted]),
      // A sink that throws is logged and no more: the session lives on, and `onProcessClosed` is
      // still called afterwards.
      onAutonomousResult: () => {
        heard.push('result')
        throw new Error('no database')
      },
      onProcessClosed: ({ processEpoch, reason, orphanedBackground }) =>
        heard.push([processEpoch, reason, orphanedBackground]),
    },
  })
  await converse('u1')
  // The facts carry the context of the last host turn, `u1`, though it has ended. In the agent's
  // own turn only the first message is marked as its start.
  says(tasks('t1'), notice('t1'), tasks('t2'), state('running'), init(), assistant(), result())
  await settled()
  // The closing reads the active tasks before the router is reset, so `t2` can still be reported
  // as orphaned.
  runtime.close('idle_ttl')
  expect(heard).toEqual([
    ...[['fact', 'u1'], ['fact', 'u1'], ['fact', 'u1'], ['message', true], ['message', false], 'result'],
    ['epoch-1', 'idle_ttl', [{ taskId: 't2', runId: 'run-t2', taskType: 'local_bash' }]],
  ])
  expect(house.env.logged.join()).toContain('background sink failed onAutonomousResult no database')
})

it('lets a run listen on after its reply, with its own answers to the tools', async () => {
  const { runtime, says, converse } = house.create()
  await converse('u1')
  says(tasks('t1'))
  await settled()
  const heard: string[] = []
  const ask = async () => ({ answer: {} })
  // Unlike in a host turn, a handler that throws here costs only the listening: the binding and
  // its bridges go, the wait for the drain hears of the error, and the session stays idle for the
  // next turn.
  const binding = runtime.attachBackgroundTurn({
    bridgeImpls: { ask },
    handler: ({ type }) => {
      heard.push(type)
      if (type === 'result') throw new Error('gone')
    },
  })
  expect([runtime.hasHostActivity, runtime.bridges.interaction.ask]).toEqual([true, ask])
  const drained = runtime.waitForBackgroundDrain({ timeoutMs: 1000 })
  // An abort ends this wait alone; the one above goes on until the handler fails.
  const aborted = runtime.waitForBackgroundDrain({ signal: AbortSignal.abort() })
  expect(await aborted).toMatchObject({ drained: false, reason: 'aborted' })
  says(subtask(), state('running'), init(), result())
  expect(await drained).toMatchObject({ drained: false, reason: 'handler_error', error: { message: 'gone' } })
  expect([heard, runtime.state]).toEqual([['assistant', 'system', 'result'], 'idle'])
  expect([runtime.hasHostActivity, runtime.bridges.interaction.ask]).toEqual([false, null])
  // The failure has detached the binding already, and giving it back once more must do no harm.
  runtime.detachBackgroundTurn(binding)
})

it('ends a session whose background work does not stop', async () => {
  // The request to stop succeeds, but no frame ever confirms that `t1` has ended. After 20 ms
  // without one the session is closed, although the stop counts as dispatched.
  const { runtime, says, converse } = house.create({ operations: { stopTask: async () => {} } })
  await converse('u1')
  says(tasks('t1'))
  await settled()
  const outcome = await runtime.stopAllWork({ confirmTimeoutMs: 20 })
  expect(outcome).toMatchObject({
    closed: true,
    stopped: [{ taskId: 't1', dispatched: true }],
    reason: 'timeout',
  })
  expect(await runtime.stopAllWork()).toMatchObject({ closed: true, stopped: [], reason: 'closed' })
})

it('interrupts the turns that the agent begins for stopped tasks, and never one of the host', async () => {
  const interrupt = vi.fn(async () => undefined)
  // `says` comes from the same call that is given this operation. That works because `stopTask`
  // runs only later, when the call has returned.
  const { runtime, says, begin, converse } = house.create({
    operations: { interrupt, stopTask: async () => says(notice('t1'), tasks()) },
  })
  await converse('u1')
  says(tasks('t1'))
  await settled()
  const waiting = runtime.waitForBackgroundDrain()
  expect(await runtime.stopAllWork()).toMatchObject({ closed: false, interrupted: null, reason: null })
  expect(await waiting).toMatchObject({ drained: true, reason: 'stopped' })
  expect(runtime.lastAbortInterrupt).toMatchObject({ ok: true, via: 'stop_all' })

  says(state('running'), init(), assistant(), result())
  await settled()
  expect(interrupt).toHaveBeenCalledTimes(1)
  const { done } = begin('u2')
  // The first `init` and `result` come before the command that starts `u2`, while the host's turn
  // is already waiting. An interrupt sent now could hit that turn, so the count stays at one.
  says(init(), result(), command('u2', 'started'), result('u2'))
  await done
  // For work that this turn has begun.
  says(state('running'), init(), assistant(), result())
  await settled()
  expect(interrupt).toHaveBeenCalledTimes(1)
})

it('is as good as before when a turn of the agent’s own was stopped', async () => {
  // The interrupt brings the result and the idle state itself, so the stop is confirmed and the
  // process needn't be given up.
  const { runtime, says, converse } = house.create({
    operations: { interrupt: async () => void says(result(), state('idle')) },
  })
  await converse('u1')
  says(state('running'), init(), assistant())
  await settled()
  expect(await runtime.stopAllWork()).toMatchObject({ closed: false, interrupted: { ok: true } })
  expect(runtime.lastAbortInterrupt).toMatchObject({ ok: true, via: 'stop_all' })
})

it('tells why an interrupt has not worked', async () => {
  const never = () => new Promise<never>(() => {})
  const limits = { timeoutMs: 10 }
  // Each case gets a session of its own and differs only in how `interrupt` behaves: missing,
  // never answering, answering without the turn ending, or failing.
  const reasonWith = async (interrupt?: () => Promise<undefined>) => {
    const { runtime, begin } = house.create(interrupt ? { operations: { interrupt } } : {})
    const { done } = begin('u1')
    const { reason } = await runtime.interruptCurrentTurn(limits)
    runtime.close()
    // The turn has to be awaited, or its rejection would go unhandled. Its message names the
    // default reason of `close()`, so the interrupt that failed hasn't closed the session under
    // another one.
    await expect(done).rejects.toThrow('closed')
    return reason
  }
  expect(await reasonWith()).toBe('interrupt_unsupported')
  expect(await reasonWith(never)).toBe('interrupt_timeout')
  expect(await reasonWith(async () => undefined)).toBe('settle_timeout')
  expect(await reasonWith(() => Promise.reject(new Error('busy')))).toBe('interrupt_failed')
  expect(await house.create().runtime.interruptCurrentTurn()).toMatchObject({ reason: 'no_active_turn' })
})

it('gives up an agent that hangs in a turn of its own', async () => {
  const { runtime, says, converse } = house.create()
  await converse('u1')
  says(state('running'), init())
  await settled()
  // Silence below 60 seconds never counts as stuck, however short the wait was, so this timeout
  // leaves the session open.
  expect(await runtime.waitForTurnSlot({ timeoutMs: 5 })).toMatchObject({ reason: 'timeout' })
  const next = runtime.waitForTurnSlot({ timeoutMs: 5 })
  // Now 70 seconds have passed without a frame, which is over that limit: the same timeout closes
  // the session and is answered as `closed`.
  house.time.ahead = 70_000
  // The caller starts an agent of its own then.
  expect([await next, runtime.state]).toMatchObject([{ ok: false, reason: 'closed' }, 'closed'])
})
