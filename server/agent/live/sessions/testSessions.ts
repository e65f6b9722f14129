import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Script, startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { loadAgentSdk, type Options, type SDKMessage } from '../agentSdk.ts'
import { createAgentEnvironment } from '../environment/index.ts'
import { createAgentProcesses } from '../processes/index.ts'
import { createLiveSessions } from './index.ts'
import type { LiveSessionOptions, LiveSessionRuntime } from './liveSessionRuntime.ts'

type Session = LiveSessionRuntime<string>

/** Live sessions around real agent processes that talk to a scripted model. */
export async function createTestSessions({
  variables = {},
  script,
}: {
  variables?: Variables
  script?: Script
} = {}) {
  const env = createTestEnvironment(variables)
  const model = await startScriptedModel(script)
  const live = createLiveSessions<string>(env)
  const folder = join(env.root, 'workspace')
  mkdirSync(folder, { recursive: true })
  const { query } = await loadAgentSdk()
  const { spawnClaudeCodeSdkProcess } = createAgentProcesses(env, createAgentEnvironment(env))
  const children: ChildProcessWithoutNullStreams[] = []

  /** Processes that were not seen to end. */
  const alive = () =>
    children
      .filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null)
      .map(({ pid }) => pid)

  function agentOptions(given: Options = {}): Options {
    return {
      cwd: folder,
      permissionMode: 'acceptEdits',
      allowedTools: ['Bash'],
      perTaskStopAffordance: true,
      spawnClaudeCodeProcess(request) {
        const child = spawnClaudeCodeSdkProcess(request)
        children.push(child)
        return child
      },
      ...given,
      env: {
        PATH: env.variables.PATH,
        HOME: env.variables.HOME,
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS: '1',
        ...given.env,
      },
    }
  }

  return {
    env,
    model,
    live,
    children,
    registry: live.sessionRuntimeRegistry,

    /** Starts an agent as a run does it, and its first turn. */
    start(words: string, given: Options = {}, session: Partial<LiveSessionOptions<string>> = {}) {
      const options = agentOptions(given)
      const inputQueue = live.createPushQueue<ReturnType<typeof live.buildStreamUserMessage>>()
      const first = live.buildStreamUserMessage(words)
      inputQueue.push(first)
      const sdkQuery = query({ prompt: inputQueue, options })
      const runtime: Session = live.createLiveSessionRuntime({
        sdkQuery,
        inputQueue,
        childProcess: children.at(-1)!,
        bridges: live.createSessionBridges(),
        identity: {},
        controlState: live.buildLiveSessionControlState(options),
        // So long it may take to answer, which on a busy machine is slow.
        forceKillDelayMs: 20_000,
        ...session,
      })
      const frames: SDKMessage[] = []
      const done = runtime.dispatchTurn({
        handler: (message) => void frames.push(message),
        userMessageUuid: first.uuid,
        turnContext: words,
      })
      return { runtime, frames, done }
    },

    /** A later turn of a session whose slot the caller owns. */
    say(runtime: Session, words: string, given: Partial<Parameters<Session['dispatchTurn']>[0]> = {}) {
      const frames: SDKMessage[] = []
      const done = runtime.dispatchTurn({
        handler: (message) => void frames.push(message),
        userMessage: live.buildStreamUserMessage(words),
        turnContext: words,
        ...given,
      })
      return { frames, done }
    },

    /** Waits until the agent has sent the model a conversation with these words. */
    async modelIsAsked(words: string) {
      while (!JSON.stringify(model.requests.at(-1)?.body.messages ?? '').includes(words)) await pause(10)
    },

    /** Past the handle of the process, which would take it for ended. */
    signal: (name: NodeJS.Signals) => process.kill(-children.at(-1)!.pid!, name),
    alive,
    /** Waits until no process is left that runs this command. */
    async isGone(command: string) {
      const runs = async () =>
        String((await env.processes.run('ps', ['-A', '-o', 'args'])).stdout).includes(command)
      while (await runs()) await pause(20)
    },

    async end() {
      await env.end()
      await model.close()
    },
  }
}

/** What the agent has said to the user in these frames. */
export const repliesIn = (frames: readonly SDKMessage[]): string =>
  frames
    .flatMap((frame) => (frame.type === 'assistant' ? frame.message.content : []))
    .flatMap((block) => (block.type === 'text' ? [block.text] : []))
    .join('|')
