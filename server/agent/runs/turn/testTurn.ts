/*
 * Builds a turn for tests out of the real request normalizing, run opening, event sink and
 * telemetry, with the sink writing to a test page. Only the built options are made up by hand. The
 * caller gets the turn to pass on and the page to look at; two small helpers shape agent messages
 * for the same session "s1".
 */
import { getRuntime30FlagSnapshot } from '../../../host/settings/featureFlags.ts'
import type { SDKMessage, SDKResultMessage } from '../../live/agentSdk.ts'
import { createRunEventSink } from '../request/runEvents.ts'
import { normalizeRunRequest, type RunPayload } from '../request/runRequest.ts'
import { createSessionTurnRef } from '../request/sessionTurnRef.ts'
import { createTestPage } from '../request/testRuns.ts'
import type { ClaudeRunOptions } from '../types.ts'
import { openRun, type Turn } from './openRun.ts'
import { createRunTelemetry } from './runTelemetry.ts'

/** A turn as its parts see it, in a workspace "sales" and a session "s1"; nothing runs. */
export function createTestTurn(payload: RunPayload = {}, built: Partial<ClaudeRunOptions> = {}) {
  const page = createTestPage()
  const flags = getRuntime30FlagSnapshot()
  // These stay null in the telemetry even though the request below has a run id, so stage events
  // carry a null runId.
  const ids = { runId: null, conversationId: null, providerConversationRef: null, workspaceId: null }
  const telemetry = createRunTelemetry({
    ...ids,
    projectName: null,
    channel: 'interactive',
    runtimeMode: '',
    featureFlagSnapshot: flags,
  })
  // The payload overrides the fields above it but not those below: channel and flags stay fixed,
  // and a missing runId becomes "run-1".
  const request = {
    command: 'do it',
    projectName: 'sales',
    conversationId: 'talk',
    sessionId: 's1',
    userId: 1,
    ...payload,
    runId: payload.runId ?? 'run-1',
    channel: 'interactive' as const,
    __runtime30: { flags, telemetry, channel: 'interactive' as const },
  }
  const run = openRun(request, createRunEventSink(page.sink), (given) => normalizeRunRequest(given, {}))
  // Adds to the run itself, so turn and run are one object. The merge is shallow: passing options
  // replaces the whole empty object.
  const turn = Object.assign(run, {
    built: {
      workingDir: '/sales',
      employeeContext: null,
      skillDeliveryContracts: [],
      options: {},
      livenessTimeoutMs: 1000,
      toolSilenceTimeoutMs: 5000,
      turnRef: createSessionTurnRef({}),
      resolvedAgentConfig: { runtime: {} },
      ...built,
    } as unknown as ClaudeRunOptions,
  }) satisfies Turn
  return { turn, page }
}

/**
 * The given fields come last, so a test can turn this success into a failure.
 */
export const resultOf = (fields: object): SDKResultMessage =>
  ({
    type: 'result',
    subtype: 'success',
    is_error: false,
    result: '',
    session_id: 's1',
    ...fields,
  }) as SDKResultMessage

export const messageOfAgent = (fields: object) => ({ session_id: 's1', ...fields }) as unknown as SDKMessage
