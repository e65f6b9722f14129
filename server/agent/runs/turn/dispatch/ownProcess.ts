import { messageOf } from '../../../../base/errors.ts'
import { type AgentSdk, loadAgentSdk, type SDKUserMessage } from '../../../live/agentSdk.ts'
import type { McpStartupService, PrewarmResult } from '../../../live/index.ts'
import type { Decisions } from '../../decisions/index.ts'
import { throwIfRunAborted } from '../errors.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import type { HandleMessage, LiveTurns, Runtime, TurnProcess } from './liveTurns.ts'

export interface OwnProcessNeeds {
  live: Pick<McpStartupService, 'acquireWarmMcpRuntime' | 'prewarmMcpRuntime' | 'releaseWarmMcpRuntime'>
}

const RESULT_ONCE_MORE = /returned an error result/

/** Agent processes that runs start for themselves. */
export interface OwnProcesses {
  /** Starts the process now; the answer opens a session in it once the run has something to say. */
  startSession(turn: Turn): () => Promise<Runtime>
  /** A process for this run alone, which gets nothing but the prompt. */
  startClosed(turn: Turn, handler: HandleMessage): TurnProcess
  /** Ends what was started ahead and never used: it takes its workspace's only place. */
  releaseWarmProcess(run: OpenRun): void
}

interface Parts extends Pick<Decisions, 'createBridgeImplementations'>, Pick<LiveTurns, 'openSession'> {
  reports: RunReports
}

export function createOwnProcesses(needs: OwnProcessNeeds, parts: Parts): OwnProcesses {
  const warmRunOf = ({ request, projectName, built, live }: OpenRun) => ({
    workspaceId: request.workspaceId || projectName || built?.workingDir || null,
    projectionHash: built?.projectionHash ?? null,
    runScopeId: live.warmScopeId,
  })

  const mark = (turn: Turn, stage: 'sdk_starting' | 'sdk_initialized') =>
    parts.reports.emitRuntimeStage(turn, stage)

  async function warmUp(turn: Turn): Promise<PrewarmResult> {
    mark(turn, 'sdk_starting')
    return needs.live.prewarmMcpRuntime({ startup, options: turn.built.options, ...warmRunOf(turn) })
  }

  return {
    startSession(turn) {
      const warming = warmUp(turn)
      // The run may be stopped before it asks.
      warming.catch(() => {})
      return async () => {
        const { runtime30, built, handle } = turn
        const { options } = built
        const { query } = await loadAgentSdk()
        const { warmed, reason } = await warming
        // A stop has ended that process, and would not reach another one.
        throwIfRunAborted(turn)
        const warm = warmed ? needs.live.acquireWarmMcpRuntime({ ...warmRunOf(turn), options }) : null
        runtime30.warmupResult = { warmed, reason }
        runtime30.warmupHit = warm !== null
        const runtime = parts.openSession(turn, {
          converse: (prompt) => (warm ? warm.query(prompt) : query({ prompt, options })),
          bridges: built.sessionBridges,
          turnRef: built.turnRef,
          mcpServers: options.mcpServers ?? {},
          childProcess: () => handle.process,
        })
        mark(turn, 'sdk_initialized')
        return runtime
      }
    },

    startClosed(turn, handler) {
      const { built, handle, protection } = turn
      return {
        async send(prompt) {
          const { query } = await loadAgentSdk()
          throwIfRunAborted(turn)
          built.sessionBridges.bind(parts.createBridgeImplementations(turn))
          const resume = turn.sessionId
          mark(turn, 'sdk_starting')
          const reply = query({ prompt, options: { ...built.options, ...(resume && { resume }) } })
          mark(turn, 'sdk_initialized')
          handle.setQuery(reply)
          protection.runPromptDispatched = true
          try {
            for await (const message of reply) await handler(message)
          } catch (error) {
            // It throws once more what the result has told.
            const isTold = turn.finalResult?.is_error && RESULT_ONCE_MORE.test(messageOf(error))
            if (!isTold || handle.isAborted()) throw error
          }
        },
      }
    },

    releaseWarmProcess(run) {
      if (run.built) needs.live.releaseWarmMcpRuntime(warmRunOf(run))
    },
  }
}

/**
 * What the SDK calls so, without its wait for the agent's first answer: the prompt lies in the input as soon as the run
 * has one.
 */
const startup: AgentSdk['startup'] = async ({ options = {} } = {}) => {
  const { query } = await loadAgentSdk()
  const said = Promise.withResolvers<AsyncIterable<SDKUserMessage>>()
  async function* input() {
    yield* await said.promise
  }
  const reply = query({ prompt: input(), options })
  const close = () => reply.close()
  return {
    query(prompt) {
      if (typeof prompt === 'string') throw new TypeError('The words come as a stream')
      said.resolve(prompt)
      return reply
    },
    close,
    [Symbol.asyncDispose]: async () => close(),
  }
}

/** What came of starting a process ahead, for the record. */
export function resolveWarmupReason({
  warmupResult,
  warmupHit,
  warmupSkippedForLiveHit,
}: Partial<OpenRun['runtime30']>): string {
  if (warmupSkippedForLiveHit) return 'live_hit_skipped'
  if (!warmupResult) return 'not_attempted'
  if (warmupHit) return warmupResult.reason ?? 'ready'
  return warmupResult.warmed ? 'warmed_not_acquired' : (warmupResult.reason ?? 'miss')
}
