/*
 * Reads the recorded runs back as lists, as bare timings and as grouped statistics. The readers
 * share one path: buildFilters makes the clause and its values, the query runs, and toView or
 * toStatistics shapes each row. Field names of the lists are derived from column names, so the
 * column lists and the interfaces have to agree. Only the timings go through attempt and come back
 * empty on failure; the other two let the error reach the caller.
 */
import type { DatasetRead } from './datasetReads.ts'
import { parseJson, type RunDatabase, toLimit, toText, toWholeNumber } from './runDatabase.ts'

/**
 * The small form of a run, filled from TIMING_COLUMNS alone, without the larger JSON columns.
 */
interface RunTiming {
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
interface RunView extends RunTiming {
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
  /**
   * Fields typed as unknown hold parsed JSON whose shape nobody has checked, or null when it was
   * absent or damaged.
   */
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

/**
 * Each name here becomes a field through toView. A column added here needs its field in the
 * interface by hand, since the casts below keep the compiler from noticing a difference.
 */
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
/**
 * Kept apart because they hold pieces of the conversation's text; without includeSnippets they
 * aren't even selected.
 */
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
    // rowid settles equal completion times, so that pages cut by limit and offset have a fixed
    // order. A run recorded between two calls still shifts the later pages by one.
    return prepare<Record<string, unknown>>(
      `SELECT ${columns.join(', ')} FROM agent_runs ${where}
       ORDER BY completed_at DESC, rowid DESC LIMIT ? OFFSET ?`,
    )
      .all(...values, toLimit(limit, { fallback: 20, most: 200 }), Math.max(0, toWholeNumber(offset) ?? 0))
      .map((row) => {
        const run = toView(row) as unknown as RunView
        // An unset or damaged column arrives as null, and JSON may hold something else than a
        // list; callers get an array in each case.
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
      // Both bounds are inclusive: a run completed exactly at the instant where two windows meet
      // shows up in both.
      const { where, values } = buildFilters({ from, to })
      // With the oldest first, the limit cuts off the newest runs. A caller that gets as many as
      // it asked for may not have them all.
      return prepare<Record<string, unknown>>(
        `SELECT ${TIMING_COLUMNS.join(', ')} FROM agent_runs ${where} ORDER BY completed_at, rowid LIMIT ?`,
      )
        .all(...values, toLimit(limit, { fallback: 500, most: 2000 }))
        .map((row) => toView(row) as unknown as RunTiming)
    })
}

/**
 * Converts by column name alone, so it serves both column lists and leaves out whatever wasn't
 * selected.
 */
function toView(row: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => {
      // The suffix has to go before the letters are raised, or it would end up as "Json". So
      // feature_flag_snapshot_json becomes featureFlagSnapshot, and run_id becomes runId.
      const name = column.replace(/_json$/, '').replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())
      // SQLite has no booleans. Only 1 is an error; 0 and null both read as false.
      if (column === 'is_error') return [name, value === 1]
      // tool_stats holds JSON although its name lacks the suffix, so it is named here.
      return [name, column.endsWith('_json') || column === 'tool_stats' ? parseJson(value) : value]
    }),
  )
}

export const RUN_DATA_CONSTANTS = {
  /** Fewer runs than this support no conclusion. */
  SAMPLE_SUFFICIENT_MIN_RUNS: 5,
  RUN_DATA_GROUP_BY: ['none', 'day', 'employee_directive_version'],
} as const

interface RunStatistics {
  /** "all", the day or the version of the employee's directives, which may be unknown. */
  group: string | number | null
  runCount: number
  errorCount: number
  errorRate: number
  avgDurationMs: number | null
  /** Over the runs whose cost is known. */
  avgCostUsd: number | null
  totalCostUsd: number
  /**
   * Known and unknown add up to runCount. Of four runs that cost 0.1, 0.3, unknown and unknown,
   * the average is 0.2, the total 0.4, and both counts are 2.
   */
  costKnownRunCount: number
  costUnknownRunCount: number
  avgTurns: number | null
  denialCount: number
  toolCallCount: number
  /**
   * Tells whether the group reaches the minimum number of runs; smaller groups are still returned.
   */
  sampleSufficient: boolean
}

/**
 * The key is the expression to group by, the order its ORDER BY. Versions come in ascending order,
 * with the null of an unknown version first, as SQLite sorts it.
 */
const GROUPS = {
  none: { key: "'all'", order: 'group_key' },
  day: { key: "date(completed_at / 1000, 'unixepoch', 'localtime')", order: 'group_key DESC' },
  employee_directive_version: { key: 'employee_directive_version', order: 'group_key' },
} as const

/**
 * One row as SQLite returns it, under the aliases of the query. Averages are null when no run in
 * the group has a value; the coalesced sums and the counts are not.
 */
interface GroupRow {
  group_key: string | number | null
  runs: number
  errors: number
  duration: number | null
  cost: number | null
  cost_sum: number
  cost_known: number
  turns: number | null
  denials: number
  tool_calls: number
}

/** No runs, no groups. Fails when the file can't be read, which is not the same as no runs. */
export function createGetRunStats({ prepare }: RunDatabase) {
  return ({
    groupBy,
    ...filters
  }: RunFilters & { groupBy?: string | null | undefined } = {}): RunStatistics[] => {
    // The key is written into the SQL text and can't be bound as a value, so the request only
    // selects an entry of GROUPS. Object.hasOwn keeps inherited names such as "constructor" from
    // passing as one.
    const grouping = Object.hasOwn(GROUPS, groupBy ?? '') ? (groupBy as keyof typeof GROUPS) : 'none'
    const { key, order } = GROUPS[grouping]
    const { where, values } = buildFilters(filters)
    // is_error = 1 is itself 1 or 0, so its sum counts the errors; a null flag adds nothing.
    const rows = prepare<GroupRow>(
      `SELECT ${key} AS group_key,
         COUNT(*) AS runs,
         COALESCE(SUM(is_error = 1), 0) AS errors,
         AVG(duration_ms) AS duration,
         AVG(total_cost_usd) AS cost,
         COALESCE(SUM(total_cost_usd), 0) AS cost_sum,
         COUNT(total_cost_usd) AS cost_known,
         AVG(num_turns) AS turns,
         COALESCE(SUM(permission_denial_count), 0) AS denials,
         COALESCE(SUM(tool_call_count), 0) AS tool_calls
       FROM agent_runs ${where} GROUP BY group_key ORDER BY ${order}`,
    ).all(...values)
    return rows.map(toStatistics)
  }
}

/**
 * Averages keep their null, which means unknown and not zero. A group exists only where there is a
 * run, so the error rate never divides by zero: 1 error in 3 runs gives 0.3333.
 */
function toStatistics(row: GroupRow): RunStatistics {
  return {
    group: row.group_key,
    runCount: row.runs,
    errorCount: row.errors,
    errorRate: round(row.errors / row.runs, 4),
    avgDurationMs: row.duration === null ? null : Math.round(row.duration),
    avgCostUsd: row.cost === null ? null : round(row.cost, 6),
    totalCostUsd: round(row.cost_sum, 6),
    costKnownRunCount: row.cost_known,
    costUnknownRunCount: row.runs - row.cost_known,
    avgTurns: row.turns === null ? null : round(row.turns, 2),
    denialCount: row.denials,
    toolCallCount: row.tool_calls,
    sampleSufficient: row.runs >= RUN_DATA_CONSTANTS.SAMPLE_SUFFICIENT_MIN_RUNS,
  }
}

/**
 * Cuts the long tails of binary fractions, so a sum such as 0.1 + 0.2 shows as 0.3 at six
 * decimals.
 */
const round = (value: number, decimals: number) => Number(value.toFixed(decimals))

const DAY_MS = 86_400_000
const DEFAULT_DAYS = 30
const MOST_DAYS = 365

/** The last days up to now: how many they are in fact, and the bounds to filter by. */
export function resolveStatsWindow(sinceDays?: number | null): { days: number; from: number; to: number } {
  // Rounds first and then holds the result between 1 and 365, so 0.2 becomes 1 day. The days are
  // returned as well, since they may differ from what was asked for.
  const days = Math.min(MOST_DAYS, Math.max(1, toWholeNumber(sinceDays) ?? DEFAULT_DAYS))
  const to = Date.now()
  // For 7 days, from lies 604,800,000 ms before to. Both fit the inclusive bounds of the filters.
  return { days, from: to - days * DAY_MS, to }
}

/** Which runs are meant; what isn't given doesn't narrow. Both bounds are of the time of completion. */
interface RunFilters {
  employeeId?: string | null | undefined
  workspaceId?: string | null | undefined
  /** The workspace key. */
  projectName?: string | null | undefined
  userId?: string | number | null | undefined
  from?: number | null | undefined
  to?: number | null | undefined
}

function buildFilters(filters: RunFilters): { where: string; values: (string | number)[] } {
  // The texts are fixed and what the caller gave is only ever bound. Ids become text as in their
  // columns, and the bounds become whole milliseconds.
  const conditions: [sql: string, value: string | number | null][] = [
    ['employee_id = ?', toText(filters.employeeId)],
    ['workspace_id = ?', toText(filters.workspaceId)],
    ['project_name = ?', toText(filters.projectName)],
    ['user_id = ?', toText(filters.userId)],
    ['completed_at >= ?', toWholeNumber(filters.from)],
    ['completed_at <= ?', toWholeNumber(filters.to)],
  ]
  // Tests for null and empty text rather than for falsy values, because a bound of 0 has to count.
  const given = conditions.filter((condition): condition is [string, string | number] => {
    return condition[1] !== null && condition[1] !== ''
  })
  // Clause and values are drawn from the same list, so the first placeholder gets the first value.
  // Callers put the values for LIMIT and OFFSET after these. Without any filter the clause is
  // empty and all runs are meant.
  return {
    where: given.length === 0 ? '' : `WHERE ${given.map(([sql]) => sql).join(' AND ')}`,
    values: given.map(([, value]) => value),
  }
}
