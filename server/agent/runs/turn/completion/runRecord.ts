/*
 * Gathers the facts of an ended run into a single telemetry record. They come from the run's
 * request, what was built for it, its live runtime, the agent's final result and the end that was
 * decided beforehand. It decides nothing about the outcome itself and takes status and error kind
 * as given.
 */
import { userWordsOf } from '../../../../../contracts/conversation/injectedPromptContext.ts'
import type { Progress } from '../../../progress/index.ts'
import { getSdkRunCost } from '../../request/runEvents.ts'
import { resolveWarmupReason } from '../dispatch/ownProcess.ts'
import type { OpenRun } from '../openRun.ts'
import type { RunEnd } from './outcome.ts'

export interface RunRecordNeeds {
  playbooks: {
    /** At once, and never fails. */
    readPlaybookMarkerSync(
      workspacePath: string | null,
    ): { playbookId: string; manifestHash: string | null } | null
  }
  /**
   * Narrowed to telemetry, the one part of the progress records that is written here.
   */
  progress: Pick<Progress, 'telemetry'>
}

/** Writes down how a run went. */
export function recordRun(
  { playbooks, progress }: RunRecordNeeds,
  run: OpenRun,
  { status, errorKind }: RunEnd,
): void {
  // A run can end before anything was built or any result came, so both are read with optional
  // chaining and fall back to null, or to 0 for the denials.
  const { request, built, runtime30, finalResult, handle, marks, reply, activity } = run
  const { telemetry, flags } = runtime30
  // Stage timings are stored whole and also supply the three times to first event, text and tool;
  // a stage that was never reached gives null.
  const { stages } = telemetry
  // By this the effect of one release of a playbook is compared with the next.
  const playbook = playbooks.readPlaybookMarkerSync(built?.workingDir ?? null)
  // An aborted run is not counted as an error; only "failed" and "timed_out" are. The cleanup time
  // runs from the abort to this call, so an abort at 1000 that is recorded at 1450 gives 450, and
  // a run without an abort gives null. An empty workspace id falls back to the project name. The
  // purpose of a request, where there is one, is kept in place of the user's words.
  progress.telemetry.recordAgentRun({
    runId: run.runId,
    conversationId: run.conversationId,
    userId: run.userId,
    projectName: run.projectName,
    workspaceId: request.workspaceId || run.projectName,
    providerConversationRef: run.sessionId,
    employeeId: built?.employeeContext?.employeeId ?? null,
    employeeDirectiveVersion: built?.employeeContext?.directiveVersion ?? null,
    playbookId: playbook?.playbookId ?? null,
    playbookManifestHash: playbook?.manifestHash ?? null,
    triggerType: request.triggerType ?? null,
    skillId: built?.turnRef.invokedSkills[0] ?? null,
    startedAt: run.startedAt,
    completedAt: Date.now(),
    durationApiMs: finalResult?.duration_api_ms ?? null,
    numTurns: finalResult?.num_turns ?? null,
    totalCostUsd: getSdkRunCost(finalResult),
    usage: finalResult?.usage ?? null,
    stopReason: finalResult?.stop_reason ?? null,
    isError: status === 'failed' || status === 'timed_out',
    errorKind,
    permissionDenialCount: built?.runPermissionLedger.denied ?? 0,
    toolCounts: activity.toolCounts,
    runtimeMode: flags.runtimeMode,
    featureFlagSnapshot: flags,
    stageTimings: stages,
    projectionHash: built?.projectionHash ?? null,
    contextHash: built?.contextManifest.contextHash ?? null,
    mcpStartupSummary: { warmupReason: resolveWarmupReason(runtime30), ...runtime30.liveSession },
    degradedEvents: runtime30.degradedEvents ?? null,
    structuredOutputStatus: marks.structuredOutputStatus,
    timeToFirstEventMs: stages.first_event ?? null,
    timeToFirstTextMs: stages.first_text ?? null,
    timeToFirstToolMs: stages.tool_waiting ?? null,
    abortCleanupMs: handle.abortedAt === null ? null : Date.now() - handle.abortedAt,
    userMessageSnippet: request.purpose ?? userWordsOf(request.userMessage),
    resultSnippet: reply.assistantMessageSnippets.join('\n'),
  })
}
