/*
 * Runs live sessions against real agent processes and checks what survives turns, kills, hangs and
 * late words. A test scripts the model's replies through `house.model.say`, sends words with
 * `house.start` or `house.say`, and awaits `done` before it reads the collected frames. Before a
 * new turn on a running session it takes the turn slot with `acquire`, `waitForTurnSlot` or
 * `tryReserve`. Where timing matters, `modelIsAsked` holds the test until the model has seen the
 * given text, so that a signal or an interrupt lands in the middle of a turn.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { loadAgentSdk, type SDKMessage } from '../agentSdk.ts'
import { createTestSessions, repliesIn } from './testSessions.ts'

/** Real agent processes; on a busy machine they take their time. */
const PATIENCE = 60_000

let house: Awaited<ReturnType<typeof createTestSessions>>

// Each test gets a house of its own, so `house.children.length` counts the processes of one test.
beforeEach(async () => {
  house = await createTestSessions()
}, PATIENCE)

// The check comes after `end`, so a process that outlives its test fails that test and not a later
// one.
afterEach(async () => {
  await house.end()
  expect(house.alive()).toEqual([])
}, PATIENCE)

/**
 * Needs at least one frame, so it is called once `done` has resolved; on an empty list it would
 * throw.
 */
const sessionIdOf = (frames: SDKMessage[]) => frames[0]!.session_id!

const runs = (command: string, inBackground = false) => ({
  toolCalls: [{ name: 'Bash', input: { command, run_in_background: inBackground } }],
})

/**
 * The command polls for the file `go` and `letGo` creates it, so the test decides when the command
 * may end, not a fixed delay.
 */
const UNTIL_TOLD = 'until [ -e go ]; do sleep 0.1; done'
const letGo = () => writeFileSync(join(house.env.root, 'workspace', 'go'), '')

/** Nobody waits long for an agent that was stopped. */
const IMPATIENT = { forceKillDelayMs: 500 }

it('answers the next message in the same process, for one caller at a time', {
  timeout: PATIENCE,
}, async () => {
  const { runtime, frames, done } = house.start('good morning')
  await done
  const sessionId = sessionIdOf(frames)
  house.registry.register(sessionId, runtime)

  // Each callback runs up to its first `await` before the next one starts. So 'one' takes the slot
  // and speaks, 'two' finds it taken and waits, and 'three' and 'four' are refused because
  // somebody waits already.
  const callers = await Promise.all(
    ['one', 'two', 'three', 'four'].map(async (words) => {
      const session = house.registry.acquire(sessionId)
      const { ok } = session ? { ok: true } : await runtime.waitForTurnSlot({ timeoutMs: PATIENCE })
      // A refused caller holds no slot, so it has to leave before the release below.
      if (!ok) return 'refused'
      const turn = house.say(runtime, words)
      await turn.done
      runtime.releaseTurnSlot()
      return repliesIn(turn.frames)
    }),
  )
  expect(callers).toEqual(['You said: one', 'You said: two', 'refused', 'refused'])
  expect([repliesIn(frames), house.children.length]).toEqual(['You said: good morning', 1])
})

it('goes on with the conversation after its agent was killed', { timeout: PATIENCE }, async () => {
  const { runtime, frames, done } = house.start('my name is Ada')
  await done
  const sessionId = sessionIdOf(frames)
  house.registry.register(sessionId, runtime)
  // The reply would take a minute, which keeps the turn open until the process is killed.
  house.model.say({ text: 'never said', delayMs: PATIENCE })
  const lost = house.say(house.registry.acquire(sessionId)!, 'what is my name?')
  await house.modelIsAsked('what is my name?')
  house.signal('SIGKILL')
  await expect(lost.done).rejects.toMatchObject({ code: 'AGENT_EXITED', signal: 'SIGKILL' })
  // The registry must not hand out a session whose process is dead; the caller gets null and has
  // to resume it.
  expect(house.registry.acquire(sessionId)).toBeNull()

  const next = house.start('are you there?', { resume: sessionId })
  await next.done
  expect(repliesIn(next.frames)).toContain('are you there?')
  // The name was told to the killed process, so finding it in the newest request proves that the
  // resumed one has the old history.
  expect(JSON.stringify(house.model.requests.at(-1)!.body.messages)).toContain('my name is Ada')
})

it('ends an agent that hangs, and goes on with another one', { timeout: PATIENCE }, async () => {
  const { runtime, frames, done } = house.start('hello', {}, IMPATIENT)
  await done
  // The time in the fraction makes the command line unique, so that `isGone` below looks for this
  // very command.
  const command = `sleep 60.${Date.now()}`
  house.model.say(runs(command, true), { text: 'never said', delayMs: PATIENCE })
  runtime.tryReserve()
  const lost = house.say(runtime, 'work')
  // This text comes with the result of the first tool call, so the background command has been
  // started before the agent freezes.
  await house.modelIsAsked('running in background')
  house.signal('SIGSTOP')
  // A stopped process cannot confirm the interrupt. After 100 ms the runtime gives up on it and
  // closes, and the open turn is rejected instead of pending for ever.
  expect(await runtime.stopAllWork({ timeoutMs: 100 })).toMatchObject({
    closed: true,
    interrupted: { reason: 'interrupt_timeout' },
  })
  await expect(lost.done).rejects.toThrow('stop_all_unconfirmed')
  // The agent's child has to go as well, not just the agent.
  await house.isGone(command)
  expect(house.alive()).toEqual([])

  const next = house.start('hello again', { resume: sessionIdOf(frames) })
  expect(await next.done).toMatchObject({ message: { subtype: 'success' } })
})

it('finds out before a turn that its agent hangs', { timeout: PATIENCE }, async () => {
  const { runtime, done } = house.start('hello', {}, IMPATIENT)
  await done
  // Frozen between two turns, the agent has no open turn that could fail; the reconcile has to
  // notice the silence.
  house.signal('SIGSTOP')
  // Even a plan made from no wishes at all gets no `ok` from a silent agent.
  const outcome = await runtime.applyReconcile(runtime.planReconcile({}))
  expect(outcome).toMatchObject({ ok: false, reason: 'agent_silent' })
  runtime.close()
})

it('loses nothing when its agent hardly gets to run', { timeout: PATIENCE }, async () => {
  const { runtime, done } = house.start('0')
  await done
  // Every 20 ms the agent is stopped and about 15 ms later continued, which leaves it roughly a
  // quarter of the time.
  const starving = setInterval(() => {
    house.signal('SIGSTOP')
    setTimeout(() => house.signal('SIGCONT'), 15)
  }, 20)
  // Handed over to the house, because a failing `expect` would skip a `clearInterval` at the end
  // of the test.
  house.env.closing.add('the starving', () => clearInterval(starving))
  const said: string[] = []
  for (const words of ['1', '2', '3']) {
    expect((await runtime.waitForTurnSlot({ timeoutMs: PATIENCE })).ok).toBe(true)
    const turn = house.say(runtime, words)
    await turn.done
    said.push(repliesIn(turn.frames))
  }
  expect(said).toEqual(['You said: 1', 'You said: 2', 'You said: 3'])
})

it('keeps its process when a turn is stopped', { timeout: PATIENCE }, async () => {
  house.model.say({ text: 'never said', delayMs: PATIENCE })
  const { runtime, done } = house.start('think')
  await house.modelIsAsked('think')
  expect(await runtime.interruptCurrentTurn({ timeoutMs: PATIENCE })).toMatchObject({ ok: true })
  // An interrupted turn resolves with an error result; it does not reject like the turn of a
  // killed agent.
  expect(await done).toMatchObject({ message: { subtype: 'error_during_execution' } })

  expect((await runtime.waitForTurnSlot()).ok).toBe(true)
  const next = house.say(runtime, 'something else')
  expect(await next.done).toMatchObject({ message: { subtype: 'success' } })
  expect([repliesIn(next.frames).includes('something else'), house.children.length]).toEqual([true, 1])
})

it('answers words that are added to a running turn, also when they come late', {
  timeout: PATIENCE,
}, async () => {
  const steer = (words: string) => runtime.pushInput(house.live.buildStreamUserMessage(words))
  // The first reply keeps a tool running until `letGo`, which is the time for 'in time'. The
  // second takes 500 ms, which is the time for 'too late'.
  house.model.say(runs(`${UNTIL_TOLD}; sleep 1`), { text: 'done', delayMs: 500 })
  const { runtime, frames, done } = house.start('wait a second')
  await house.modelIsAsked('wait a second')
  expect(steer('in time')).toMatchObject({ steerCount: 1 })
  letGo()
  // Once these words are in a request, the model is at work on 'done', and whatever is added now
  // misses that reply.
  await house.modelIsAsked('in time')
  expect(steer('too late')).toMatchObject({ steerCount: 2 })
  await done
  // The turn is over, but 'too late' still waits for its answer, so the session is not drained.
  expect([repliesIn(frames), runtime.isBackgroundDrained()]).toEqual(['done', false])

  const later: SDKMessage[] = []
  const binding = runtime.attachBackgroundTurn({ handler: (message) => later.push(message) })
  expect(await runtime.waitForBackgroundDrain({ timeoutMs: PATIENCE })).toMatchObject({ drained: true })
  runtime.detachBackgroundTurn(binding)
  expect([repliesIn(later), runtime.tryReserve()]).toEqual(['You said: too late', true])
})

it('still owes an answer to words that came while the turn was ending', { timeout: PATIENCE }, async () => {
  const { runtime, done } = house.start('hello')
  await done
  await runtime.waitForTurnSlot({ timeoutMs: PATIENCE })
  // By now the agent has ended the turn, and will say next that it is idle.
  const handler = ({ type }: SDKMessage) => {
    // Pushed from within the result frame: too late for this turn, and before the agent has said
    // that it is idle.
    if (type === 'result') runtime.pushInput(house.live.buildStreamUserMessage('one more thing'))
  }
  await house.say(runtime, 'how are you?', { handler }).done

  const later: SDKMessage[] = []
  const binding = runtime.attachBackgroundTurn({ handler: (message) => later.push(message) })
  expect(await runtime.waitForBackgroundDrain({ timeoutMs: PATIENCE })).toMatchObject({ drained: true })
  runtime.detachBackgroundTurn(binding)
  expect([repliesIn(later), runtime.unansweredWords()]).toEqual(['You said: one more thing', []])
})

it('waits for work in the background, and stops it', { timeout: PATIENCE }, async () => {
  // The first two replies make up the turn of the host; the third is for the turn that the agent
  // begins by itself when the command has finished.
  house.model.say(runs(`${UNTIL_TOLD}; echo finished`, true), 'it runs', 'it has finished')
  const { runtime, frames, done } = house.start('work')
  await done
  expect([repliesIn(frames), runtime.backgroundTasks().length]).toEqual(['it runs', 1])
  const later: SDKMessage[] = []
  // Attached before `letGo`, so that no frame of the agent's own turn is missed.
  const binding = runtime.attachBackgroundTurn({ handler: (message) => later.push(message) })
  letGo()
  expect(await runtime.waitForBackgroundDrain({ timeoutMs: PATIENCE })).toMatchObject({ drained: true })
  runtime.detachBackgroundTurn(binding)
  expect(repliesIn(later)).toBe('it has finished')

  house.model.say(runs('sleep 60', true), 'it runs')
  runtime.tryReserve()
  await house.say(runtime, 'work more').done
  // An agent that responds keeps its process: the task is stopped and `closed` stays false, unlike
  // with the frozen one above.
  expect(await runtime.stopAllWork()).toMatchObject({ closed: false, stopped: [{ dispatched: true }] })
  expect([runtime.hasBackgroundWork, runtime.tryReserve()]).toEqual([false, true])
  const next = house.say(runtime, 'and now?')
  await next.done
  expect(repliesIn(next.frames)).toBe('You said: and now?')
})

it('gets the tools and the model of the next turn', { timeout: PATIENCE }, async () => {
  const { createSdkMcpServer, tool } = await loadAgentSdk()
  const greet = async () => ({ content: [{ type: 'text' as const, text: 'hello from the house' }] })
  const greeter = createSdkMcpServer({ name: 'greeter', tools: [tool('greet', 'Greets', {}, greet)] })
  // The tool is allowed from the start, though its server joins later with the reconcile.
  const { runtime, done } = house.start('hello', { allowedTools: ['mcp__greeter'] })
  await done
  runtime.tryReserve()
  const plan = runtime.planReconcile({ model: 'another-model', mcpServers: { greeter } })
  expect(await runtime.applyReconcile(plan)).toMatchObject({
    ok: true,
    addedInProcess: ['greeter'],
    durations: { setModel: expect.any(Number), setMcpServers: expect.any(Number) },
    mcp: { errors: {} },
  })
  // Planning the same wishes again yields no actions, so the runtime has kept what it applied.
  expect(runtime.planReconcile({ model: 'another-model', mcpServers: { greeter } }).actions).toEqual([])

  house.model.say({ toolCalls: [{ name: 'mcp__greeter__greet', input: {} }] })
  const turn = house.say(runtime, 'greet me')
  await turn.done
  // No second reply is scripted, so the model echoes what it was sent last, here the result of the
  // tool.
  expect(repliesIn(turn.frames)).toContain('hello from the house')
  expect(house.model.requests.at(-1)!.body.model).toBe('another-model')
})
