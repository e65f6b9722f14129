/*
 * Sets up live sessions whose agent is a push queue of frames and whose process is an event
 * emitter. A test begins a turn, pushes the frames the agent should send, then awaits the turn's
 * promise. Sessions made from one call share the environment, clock, memory figure and registry.
 */
import { EventEmitter } from 'node:events'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import type { Options, SDKMessage, SpawnedProcess } from '../agentSdk.ts'
import { createLiveSessions } from './index.ts'
import type { AgentQuery, LiveSessionOptions } from './liveSessionRuntime.ts'
import type { AgentFrame } from './liveTurnRouter.ts'
import { createPushQueue } from './pushQueue.ts'
import { command, result, state } from './testFrames.ts'

/** Sessions whose agent says and does exactly what a test wants, on a clock that the test may put forward. */
export function createScriptedSessions(variables: Record<string, string> = {}) {
  const env = createTestEnvironment(variables)
  // Read afresh at every now(), so a test can age sessions by raising it; timers set with
  // setTimeout still run in real time.
  const time = { ahead: 0 }
  const memory = { availableMb: 0 }
  const live = createLiveSessions<string>(env, {
    now: () => Date.now() + time.ahead,
    readMemoryMb: () => memory.availableMb,
  })

  function create(given: Partial<LiveSessionOptions<string>> & { operations?: Partial<AgentQuery> } = {}) {
    const { operations, ...session } = given
    const options: Options = {}
    const stream = createPushQueue<AgentFrame>()
    const child = Object.assign(new EventEmitter(), {
      exitCode: null as number | null,
      signals: [] as string[],
      // Only records the signal, and returns true since push gives the new length. The child
      // counts as running until the test calls exit.
      kill: (signal: string) => child.signals.push(signal) > 0,
      exit(code: number) {
        // Set before the event, so that listeners already find the code on the child.
        child.exitCode = code
        child.emit('exit', code, null)
      },
    })
    const inputQueue = live.createPushQueue<ReturnType<typeof live.buildStreamUserMessage>>()
    const runtime = live.createLiveSessionRuntime({
      inputQueue,
      bridges: live.createSessionBridges(),
      sdkQuery: Object.assign(stream as AsyncIterable<SDKMessage>, operations),
      childProcess: child as unknown as SpawnedProcess,
      identity: {},
      controlState: live.buildLiveSessionControlState(options),
      forceKillDelayMs: 50,
      ...session,
    })

    /** Begins a turn in a session whose slot is free. */
    function begin(uuid: string, given: Partial<Parameters<typeof runtime.dispatchTurn>[0]> = {}) {
      // The result is ignored on purpose: a slot still 'starting' refuses a reservation but
      // accepts its first turn.
      runtime.tryReserve()
      const frames: SDKMessage[] = []
      const handler = (message: SDKMessage) => void frames.push(message)
      const done = runtime.dispatchTurn({ handler, userMessageUuid: uuid, turnContext: uuid, ...given })
      return { frames, done }
    }

    return {
      runtime,
      child,
      inputQueue,
      begin,
      says: (...frames: AgentFrame[]) => {
        for (const frame of frames) stream.push(frame)
      },
      endStream: () => stream.end(),
      /** A whole turn, after which the session is as it is left between turns. */
      async converse(uuid: string) {
        // The turn is dispatched before its frames are pushed, so they find it in place.
        const { done } = begin(uuid)
        for (const frame of [command(uuid, 'started'), result(uuid), state('idle')]) stream.push(frame)
        await done
      },
    }
  }
  return { env, time, memory, live, registry: live.sessionRuntimeRegistry, create, end: () => env.end() }
}
