import { randomUUID } from 'node:crypto'
import { codeOf } from '../../../base/errors.ts'
import type { Settings } from '../../../host/settings/index.ts'
import type { StructuredTaskError } from '../options/structuredOutput.ts'
import type { RunChannel } from '../request/runChannel.ts'
import {
  createRunEventSink,
  isRunEventSink,
  type MessageSink,
  type RunEventSink,
} from '../request/runEvents.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import type { RuntimeContext } from '../types.ts'
import { createRunTelemetry, type RunMetrics, type RunStatus } from './runTelemetry.ts'

export interface RunCommandNeeds {
  settings: Pick<Settings, 'getRuntime30FlagSnapshot'>
  playbooks: {
    /**
     * Holds off changes of the organisation's configuration until the answered function is called. Fails
     * when one is under way, or when the workspace has been archived. Missing keys are ignored.
     */
    enterOrganizationRun(keys: readonly (string | null | undefined)[]): () => void
  }
  assistant: {
    /**
     * Lets a user into a conversation that belongs to one of the assistant's duties, when it is theirs to
     * see: waits for its turn, resumes the right session and follows it. Everything else passes as it is, and at once.
     */
    withProactiveInteractive<Result>(
      request: RunPayload,
      sink: MessageSink,
      execute: (request: RunPayload, sink: MessageSink) => Promise<Result>,
      wait?: Beginning,
    ): Promise<Result>
  }
}

/** A request as a turn gets it: as its caller wrote it, with the run's id, channel and context. */
export type DispatchedRequest = RunPayload & {
  runId: string
  __runtime30: RuntimeContext
  channel: RunChannel
}

/**
 * Executes one turn and reports it to the sink. One that the user stopped returns, with the outcome in the
 * runtime context; one that failed throws after its sink has been told.
 */
export type ExecuteTurn = (request: DispatchedRequest, sink: RunEventSink) => Promise<unknown>

export interface RunResult {
  status: RunStatus
  conversationId: string | null
  providerConversationRef: string | null
  metrics: RunMetrics
  /** What a structured task has brought; an answer in another form counts for nothing. */
  structured?: { output: unknown; error: StructuredTaskError | null }
}

/** What its caller does with a turn until it is found among those that run. */
export interface Beginning {
  /** Ends the wait behind what the assistant does by itself. */
  signal: AbortSignal
  onWait(): void
  /** From here on the run itself can be stopped. */
  onBegin(): void
}

/** Runs one turn to its end. What the user has to know of a failure has been sent when it throws. */
export type RunCommand = (request: RunPayload, sink: MessageSink, beginning?: Beginning) => Promise<RunResult>

interface Parts {
  executeTurn: ExecuteTurn
  normalizeRunRequest(payload: RunPayload): RunRequest
  resolveRunChannel(request: RunRequest): RunChannel
}

/** Puts around every turn what all of them have: channel, flags, measurement and the hold on the organisation. */
export function createRunCommand(needs: RunCommandNeeds, parts: Parts): RunCommand {
  return (given, socket, beginning) => {
    const execute = (request: RunPayload, sink: MessageSink) => {
      // A caller of the house may listen to the side channel with a sink of its own.
      const running = run(request, isRunEventSink(sink) ? sink : createRunEventSink(sink))
      beginning?.onBegin()
      return running
    }
    return needs.assistant.withProactiveInteractive(given, socket, execute, beginning)
  }

  async function run(request: RunPayload, sink: RunEventSink): Promise<RunResult> {
    const normalized = parts.normalizeRunRequest(request)
    const { projectName = null, userId, triggerType, cwd, projectPath } = normalized
    const channel = parts.resolveRunChannel(normalized)
    const workspaceId = normalized.workspaceId || projectName
    // Never the name that a page has given its message: somebody else may give the same one.
    const runId = normalized.runId || randomUUID()
    const { conversationId, providerConversationRef } = normalized
    const flags = needs.settings.getRuntime30FlagSnapshot({
      workspaceId,
      projectName,
      userId,
      channel,
      triggerType,
    })
    const { runtimeMode } = flags
    const telemetry = createRunTelemetry({
      runId,
      conversationId,
      providerConversationRef,
      workspaceId,
      projectName,
      channel,
      runtimeMode,
      featureFlagSnapshot: flags,
    })
    telemetry.mark('request_normalized')

    const report = (type: string, stage: string, data: object) =>
      sink.emitRuntimeEvent({ type, stage, runId, conversationId, runtimeMode, data })
    const finish = (status: RunStatus, error?: unknown): RunResult => {
      const metrics = telemetry.finish({ status, error })
      report('run.finished', status, metrics)
      const { conversationId, providerConversationRef } = metrics
      return { status, conversationId, providerConversationRef, metrics }
    }

    const context: RuntimeContext = { flags, telemetry, channel }
    report('run.started', 'request_normalized', { elapsedMs: 0 })
    let leave: (() => void) | undefined
    try {
      leave = needs.playbooks.enterOrganizationRun([workspaceId, projectName, cwd, projectPath])
      await parts.executeTurn({ ...request, runId, __runtime30: context, channel }, sink)
      const { structuredOutput: output, structuredTaskError: error } = context
      return {
        ...finish(context.outcome ?? 'completed'),
        ...(error !== undefined && { structured: { output, error } }),
      }
    } catch (error) {
      finish(isAborted(error) ? 'aborted' : 'failed', error)
      throw error
    } finally {
      leave?.()
    }
  }
}

const isAborted = (error: unknown) =>
  codeOf(error) === 'ABORT_ERR' || (error as { aborted?: unknown } | null | undefined)?.aborted === true
