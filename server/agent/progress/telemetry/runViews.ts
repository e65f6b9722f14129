import type { DatasetRead } from './datasetReads.ts'
import type { RunDatabase } from './runDatabase.ts'
import { buildFilters, type RunFilters } from './runFilters.ts'
import { parseJson, toLimit, toWholeNumber } from './storedValues.ts'

export interface RunTiming {
  runId: string
  projectName: string | null
  employeeId: string | null
  triggerType: string | null
  startedAt: number | null
  completedAt: number
  durationMs: number | null
  timeToFirstTextMs: number | null
  isError: boolean
  errorKind: string | null
  /** Tool name to number of calls. */
  toolStats: Record<string, number> | null
}

/** A recorded run as others see it. What is unknown, or can't be read, is null. */
export interface RunView extends RunTiming {
  conversationId: string | null
  datasetReads: DatasetRead[]
  workspaceId: string | null
  employeeDirectiveVersion: number | null
  playbookId: string | null
  playbookManifestHash: string | null
  numTurns: number | null
  totalCostUsd: number | null
  inputTokens: number | null
  outputTokens: number | null
  cacheReadTokens: number | null
  cacheCreationTokens: number | null
  stopReason: string | null
  permissionDenialCount: number
  toolCallCount: number
  runtimeMode: string | null
  featureFlagSnapshot: unknown
  progress: unknown
  stageTimings: unknown
  projectionHash: string | null
  contextHash: string | null
  nativeFeatureFlags: unknown
  mcpStartupSummary: unknown
  degradedEvents: unknown
  structuredOutputStatus: unknown
  timeToFirstEventMs: number | null
  timeToFirstToolMs: number | null
  abortCleanupMs: number | null
  /** Both only when asked for. */
  userMessageSnippet?: string | null
  resultSnippet?: string | null
}

const TIMING_COLUMNS = [
  ...['run_id', 'project_name', 'employee_id', 'trigger_type', 'started_at', 'completed_at', 'duration_ms'],
  ...['time_to_first_text_ms', 'is_error', 'error_kind', 'tool_stats'],
]
const VIEW_COLUMNS = [
  ...TIMING_COLUMNS,
  ...['conversation_id', 'dataset_reads_json', 'workspace_id', 'employee_directive_version', 'playbook_id'],
  ...['playbook_manifest_hash', 'num_turns', 'total_cost_usd', 'input_tokens', 'output_tokens'],
  ...['cache_read_tokens', 'cache_creation_tokens', 'stop_reason', 'permission_denial_count'],
  ...['tool_call_count', 'runtime_mode', 'feature_flag_snapshot_json', 'progress_json'],
  ...['stage_timings_json', 'projection_hash', 'context_hash', 'native_feature_flags_json'],
  ...['mcp_startup_summary_json', 'degraded_events_json', 'structured_output_status_json'],
  ...['time_to_first_event_ms', 'time_to_first_tool_ms', 'abort_cleanup_ms'],
]
const SNIPPET_COLUMNS = ['user_message_snippet', 'result_snippet']

/** The newest first. Fails when the file can't be read, which is not the same as no runs. */
export function createListRecentRuns({ prepare }: RunDatabase) {
  return ({
    limit,
    offset,
    includeSnippets = false,
    ...filters
  }: RunFilters & {
    limit?: number | null | undefined
    offset?: number | null | undefined
    includeSnippets?: boolean | undefined
  } = {}): RunView[] => {
    const columns = includeSnippets ? [...VIEW_COLUMNS, ...SNIPPET_COLUMNS] : VIEW_COLUMNS
    const { where, values } = buildFilters(filters)
    return prepare<Record<string, unknown>>(
      `SELECT ${columns.join(', ')} FROM agent_runs ${where}
       ORDER BY completed_at DESC, rowid DESC LIMIT ? OFFSET ?`,
    )
      .all(...values, toLimit(limit, { fallback: 20, most: 200 }), Math.max(0, toWholeNumber(offset) ?? 0))
      .map((row) => {
        const run = toView(row) as unknown as RunView
        return { ...run, datasetReads: Array.isArray(run.datasetReads) ? run.datasetReads : [] }
      })
  }
}

/** The oldest first; empty when the file can't be read. */
export function createListRunTimingsBetween({ prepare, attempt }: RunDatabase) {
  return ({
    from,
    to,
    limit,
  }: Pick<RunFilters, 'from' | 'to'> & { limit?: number | null | undefined } = {}): RunTiming[] =>
    attempt('listRunTimingsBetween', [], () => {
      const { where, values } = buildFilters({ from, to })
      return prepare<Record<string, unknown>>(
        `SELECT ${TIMING_COLUMNS.join(', ')} FROM agent_runs ${where} ORDER BY completed_at, rowid LIMIT ?`,
      )
        .all(...values, toLimit(limit, { fallback: 500, most: 2000 }))
        .map((row) => toView(row) as unknown as RunTiming)
    })
}

function toView(row: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => {
      const name = column.replace(/_json$/, '').replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())
      if (column === 'is_error') return [name, value === 1]
      return [name, column.endsWith('_json') || column === 'tool_stats' ? parseJson(value) : value]
    }),
  )
}
