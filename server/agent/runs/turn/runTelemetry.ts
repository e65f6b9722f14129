import { messageOf } from '../../../base/errors.ts'
import type { RuntimeFlagSnapshot } from '../../../host/settings/index.ts'
import type { RunChannel } from '../request/runChannel.ts'

/** What is measured, as offsets from the start of the run. The list is no order in time. */
export const RUN_STAGES = Object.freeze([
  'request_normalized',
  'preflight',
  'context_assembled',
  'mcp_planned',
  'mcp_build',
  'mcp_connect',
  'options_built',
  /** What the memory knows has arrived, or was left out. */
  'memory_ready',
  'sdk_starting',
  'process_spawned',
  /** The tool servers of a live session have been changed for this turn. */
  'live_reconcile_mcp',
  /** The turn has been handed to a live session. */
  'live_turn_dispatched',
  'sdk_initialized',
  'sdk_system_init',
  'first_event',
  'first_model_event',
  'first_text',
  'tool_waiting',
  'completed',
  'aborted',
  'timed_out',
  'failed',
  'cleanup',
] as const)
export type RunStage = (typeof RUN_STAGES)[number]

export type StageTimings = Partial<Record<RunStage, number>>

/** How a run has ended. */
export type RunStatus = 'completed' | 'aborted' | 'timed_out' | 'failed'

export interface RunTelemetryMeta {
  runId: string | null
  conversationId: string | null
  /** The turn writes it here as soon as the agent reports it. */
  providerConversationRef: string | null
  workspaceId: string | null
  projectName: string | null
  channel: RunChannel
  runtimeMode: string
  featureFlagSnapshot: RuntimeFlagSnapshot
}

export interface ToolStart {
  toolName: string
  /** In epoch milliseconds. */
  startedAt: number
  status?: string
}

export interface RunMetrics extends RunTelemetryMeta {
  status: RunStatus
  durationMs: number
  stages: StageTimings
  tools: ToolStart[]
  error: string | null
}

export interface StageMark {
  stage: string
  /** Null where nothing is measured. */
  elapsedMs: number | null
  [data: string]: unknown
}

/** Measures one run. */
export interface RunTelemetry {
  readonly meta: RunTelemetryMeta
  /** When each stage was first reached. */
  readonly stages: Readonly<StageTimings>
  /** Any stage gets its time; only the known ones are kept. */
  mark(stage: string, data?: object): StageMark
  recordTool(tool: ToolStart): void
  finish(end: { status: RunStatus; error?: unknown }): RunMetrics
}

const ERROR_CHARS = 120

export function createRunTelemetry(meta: RunTelemetryMeta): RunTelemetry {
  const startedAt = performance.now()
  const stages: StageTimings = {}
  const tools: ToolStart[] = []
  const isKnown = (stage: string): stage is RunStage => RUN_STAGES.some((known) => known === stage)

  const elapsed = () => Math.round(performance.now() - startedAt)

  function mark(stage: string, data: object = {}): StageMark {
    const elapsedMs = elapsed()
    if (isKnown(stage)) stages[stage] ??= elapsedMs
    return { stage, elapsedMs, ...data }
  }

  return {
    meta,
    stages,
    mark,
    recordTool: (tool) => void tools.push(tool),
    finish({ status, error }) {
      mark(status)
      return {
        ...meta,
        status,
        durationMs: elapsed(),
        stages: { ...stages },
        tools,
        error: error === undefined ? null : shorten(messageOf(error)),
      }
    },
  }
}

const shorten = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, ERROR_CHARS)
