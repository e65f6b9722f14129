import { codeOf } from '../../../../base/errors.ts'
import type { FlagContext, RuntimeFlagSnapshot } from '../../../../host/settings/featureFlags.ts'
import type { RuntimeContext } from '../../types.ts'
import type { RunChannel } from '../channels/runChannel.ts'
import { createRunEventSink, type MessageSink, type RunEventSink } from '../events/runEventSink.ts'
import type { RunPayload, RunRequest } from '../runRequest.ts'
import { createRunTelemetry, type RunMetrics, type RunStatus } from './runTelemetry.ts'

export interface OrchestratorNeeds {
  settings: { getRuntime30FlagSnapshot(context: FlagContext): RuntimeFlagSnapshot }
  playbooks: {
    /**
     * Holds off changes of the organisation's configuration until the answered function is called. Fails
     * when one is under way, or when the workspace has been archived. Missing keys are ignored.
     */
    enterOrganizationRun(keys: readonly (string | null | undefined)[]): () => void
  }
}

/** A request as the body of a run gets it: as its caller wrote it, with the run's channel and context. */
export type DispatchedRequest = RunPayload & { __runtime30: RuntimeContext; channel: RunChannel }

/**
 * Runs one turn and reports it to the sink. A turn that the user stopped returns, with the outcome in the
 * runtime context; one that failed throws after its sink has been told.
 */
export type RunBody = (request: DispatchedRequest, sink: RunEventSink) => Promise<unknown>

export interface RunResult {
  status: RunStatus
  conversationId: string | null
  providerConversationRef: string | null
  metrics: RunMetrics
}

interface Parts {
  executeLegacy: RunBody
  normalizeRunRequest(payload: RunPayload): RunRequest
  resolveRunChannel(request: RunRequest): RunChannel
}

export interface ClaudeRunOrchestrator {
  run(options: {
    request: RunPayload
    /** Made around the socket when there is none. */
    eventSink?: RunEventSink
    socket?: MessageSink | null
    channel?: RunChannel
  }): Promise<RunResult>
}

/** Puts around every turn what all of them have: channel, flags, measurement and the hold on the organisation. */
export function createClaudeRunOrchestrator(needs: OrchestratorNeeds, parts: Parts): ClaudeRunOrchestrator {
  const { executeLegacy, normalizeRunRequest, resolveRunChannel } = parts
  if (typeof executeLegacy !== 'function') throw new TypeError('executeLegacy must be a function')

  return {
    async run({ request, eventSink, socket, channel: givenChannel }) {
      const normalized = normalizeRunRequest(request)
      const { projectName = null, userId, triggerType, cwd, projectPath } = normalized
      const channel = givenChannel ?? resolveRunChannel(normalized)
      const workspaceId = normalized.workspaceId || projectName
      const runId = normalized.runId || normalized.clientRequestId || null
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

      const sink = eventSink ?? createRunEventSink(socket, { conversationId, runtimeMode })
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
        await executeLegacy({ ...request, __runtime30: context, channel }, sink)
        return finish(context.outcome ?? 'completed')
      } catch (error) {
        finish(isAborted(error) ? 'aborted' : 'failed', error)
        throw error
      } finally {
        leave?.()
      }
    },
  }
}

const isAborted = (error: unknown) =>
  codeOf(error) === 'ABORT_ERR' || (error as { aborted?: unknown } | null | undefined)?.aborted === true
