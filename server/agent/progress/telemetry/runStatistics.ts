/*
 * Sums up recorded runs by group: all together, by day or by directive version. A request picks
 * its grouping from a fixed table, the filters narrow the rows, SQLite aggregates, and
 * toStatistics rounds the result. The window helper supplies bounds that fit the from and to of
 * the filters. Errors of the database reach the caller.
 */
import type { RunDatabase } from './runDatabase.ts'
import { buildFilters, type RunFilters } from './runFilters.ts'
import { toWholeNumber } from './storedValues.ts'

export const RUN_DATA_CONSTANTS = {
  /** Fewer runs than this support no conclusion. */
  SAMPLE_SUFFICIENT_MIN_RUNS: 5,
  RUN_DATA_GROUP_BY: ['none', 'day', 'employee_directive_version'],
} as const

export interface RunStatistics {
  /** "all", the day or the version of the employee's directives, which may be unknown. */
  group: string | number | null
  runCount: number
  errorCount: number
  errorRate: number
  avgDurationMs: number | null
  /** Over the runs whose cost is known. */
  avgCostUsd: number | null
  totalCostUsd: number
  costKnownRunCount: number
  costUnknownRunCount: number
  avgTurns: number | null
  denialCount: number
  toolCallCount: number
  sampleSufficient: boolean
}

/**
 * These texts go into the SQL as they stand, so they must stay constants. Days are cut in the
 * server's local time, from milliseconds brought down to seconds, and come newest first.
 */
const GROUPS = {
  none: { key: "'all'", order: 'group_key' },
  day: { key: "date(completed_at / 1000, 'unixepoch', 'localtime')", order: 'group_key DESC' },
  employee_directive_version: { key: 'employee_directive_version', order: 'group_key' },
} as const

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
    // Only an own key of GROUPS is taken; an unknown name, or an inherited one such as "toString",
    // falls back to a single group.
    const grouping = Object.hasOwn(GROUPS, groupBy ?? '') ? (groupBy as keyof typeof GROUPS) : 'none'
    const { key, order } = GROUPS[grouping]
    const { where, values } = buildFilters(filters)
    // AVG, SUM and COUNT(column) skip nulls, so unknown costs don't lower the average. COALESCE
    // turns the null of a sum without any known value into 0.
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
 * GROUP BY yields no row for an empty group, so runs is at least 1 and the division holds. 3
 * errors in 7 runs give 0.4286.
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
 * Number drops the zeros that toFixed pads with: 0.5 at four decimals stays 0.5.
 */
const round = (value: number, decimals: number) => Number(value.toFixed(decimals))

const DAY_MS = 86_400_000
const DEFAULT_DAYS = 30
const MOST_DAYS = 365

/** The last days up to now: how many they are in fact, and the bounds to filter by. */
export function resolveStatsWindow(sinceDays?: number | null): { days: number; from: number; to: number } {
  // Nothing gives 30 days, 0 gives 1, 7.6 gives 8 and 400 gives 365.
  const days = Math.min(MOST_DAYS, Math.max(1, toWholeNumber(sinceDays) ?? DEFAULT_DAYS))
  const to = Date.now()
  // Counts back in spans of 24 hours from this instant, not from midnight, so the first day is
  // usually cut.
  return { days, from: to - days * DAY_MS, to }
}
