/*
 * Opens the SQLite file of the measurements, creates or completes its tables, and offers two ways
 * to use it. Work passed to attempt yields a neutral answer when measuring is off or something
 * throws; prepare and transaction used alone let errors through. The converters below bring loose
 * input into the form that columns expect and read JSON columns back without throwing. The
 * schema's unique keys carry the rules on duplicates that the writing statements depend on.
 */
import { join } from 'node:path'
import { addMissingColumns, type Database, emptyLog } from '../../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'

/** The file of the measurements. */
export interface RunDatabase {
  /** Runs are measured unless the installation has switched it off. */
  isRunDataEnabled(): boolean
  /**
   * Neither checks the switch nor catches errors; wrap it in attempt where a failure must not
   * reach the caller.
   */
  prepare: Prepare
  /** All of it or nothing. */
  transaction<T>(work: () => T): T
  emptyLog(): void
  /**
   * Work that stands beside a run: when it is switched off or fails, the run goes on with the neutral
   * answer and the log says what was skipped, and for which run.
   */
  attempt<T>(what: string, neutral: T, work: () => T, runId?: string | null): T
}

export function createRunDatabase({ variables, paths, databases, log }: Environment): RunDatabase {
  // Only the exact text "false" switches it off; an unset variable, "0" or "FALSE" leaves it on.
  // It is read at each call, not once at the start.
  const isRunDataEnabled = () => variables.RUN_DATA_ENABLED !== 'false'
  // An unset or empty variable falls back to rundata.db in the application's own directory.
  const open = () =>
    databases.open(variables.KAVRO_RUNDATA_DB_PATH || join(paths.getSorvaneDir(), 'rundata.db'), createSchema)

  return {
    isRunDataEnabled,
    prepare: prepareOnce(open),
    // Immediate takes the write lock at the start, so work that reads first and writes later can't
    // lose the file to another writer in between. If work throws, everything is rolled back and
    // the error goes on to the caller.
    transaction: (work) => open().transaction(work).immediate(),
    emptyLog: () => emptyLog(open()),

    attempt(what, neutral, work, runId) {
      // Switched off is a normal state, so nothing is logged for it.
      if (!isRunDataEnabled()) return neutral
      try {
        // Work has to be synchronous: a promise would be returned as it is, and its later
        // rejection would pass by this catch.
        return work()
      } catch (error) {
        log.warn(`[RunData] ${what} skipped:`, ...(runId ? [runId] : []), messageOf(error))
        return neutral
      }
    },
  }
}

/** What callers hand over goes into typed columns: what doesn't fit is stored as unknown, never as a guess. */

export function toText(value: unknown): string | null {
  // Only null and undefined become null. Zero becomes "0" and an empty text stays empty, so
  // callers that need an id test for that themselves.
  return value === null || value === undefined ? null : String(value)
}

export function toNumber(value: unknown): number | null {
  // Number('') would be 0, so blank text has to be sorted out first. Booleans and objects are
  // turned away too. "12.5" gives 12.5, while "abc" and Infinity give null.
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  const number = Number(value)
  return Number.isFinite(number) ? number : null
}

export function toWholeNumber(value: unknown): number | null {
  const number = toNumber(value)
  // "12.4" gives 12 and 2.5 gives 3.
  return number === null ? null : Math.round(number)
}

export function toJson(value: unknown): string | null {
  // A missing value becomes an SQL NULL and not the text "null", so IS NULL and COUNT(column)
  // treat it as unknown.
  return value === null || value === undefined ? null : JSON.stringify(value)
}

/** A damaged column must not hide the row that it belongs to. */
export function parseJson(text: unknown): unknown {
  try {
    // Anything but text, such as the null of an empty column, gives null without an attempt to
    // parse it.
    return typeof text === 'string' ? JSON.parse(text) : null
  } catch {
    return null
  }
}

/** How many rows are read: between 1 and the most, whatever was asked for. */
export function toLimit(value: unknown, { fallback, most }: { fallback: number; most: number }): number {
  // With a fallback of 20 and a most of 200, nothing gives 20, 0 gives 1 and 500 gives 200. The
  // lower bound matters, since SQLite reads a negative LIMIT as no limit.
  return Math.min(most, Math.max(1, toWholeNumber(value) ?? fallback))
}

/** Everything that is known of a run besides its id. Files of earlier releases get what they lack. */
const AGENT_RUNS_COLUMNS = {
  progress_json: 'TEXT',
  conversation_id: 'TEXT',
  provider_conversation_ref: 'TEXT',
  workspace_id: 'TEXT',
  project_name: 'TEXT',
  user_id: 'TEXT',
  employee_id: 'TEXT',
  employee_directive_version: 'INTEGER',
  workspace_directive_snapshot: 'INTEGER',
  trigger_type: "TEXT DEFAULT 'interactive'",
  playbook_id: 'TEXT',
  playbook_manifest_hash: 'TEXT',
  skill_id: 'TEXT',
  started_at: 'INTEGER',
  completed_at: 'INTEGER',
  duration_ms: 'INTEGER',
  duration_api_ms: 'INTEGER',
  num_turns: 'INTEGER',
  total_cost_usd: 'REAL',
  input_tokens: 'INTEGER',
  output_tokens: 'INTEGER',
  cache_read_tokens: 'INTEGER',
  cache_creation_tokens: 'INTEGER',
  stop_reason: 'TEXT',
  is_error: 'INTEGER DEFAULT 0',
  error_kind: 'TEXT',
  permission_denial_count: 'INTEGER DEFAULT 0',
  tool_call_count: 'INTEGER DEFAULT 0',
  tool_stats: 'TEXT',
  runtime_mode: 'TEXT',
  feature_flag_snapshot_json: 'TEXT',
  stage_timings_json: 'TEXT',
  projection_hash: 'TEXT',
  context_hash: 'TEXT',
  native_feature_flags_json: 'TEXT',
  mcp_startup_summary_json: 'TEXT',
  degraded_events_json: 'TEXT',
  structured_output_status_json: 'TEXT',
  time_to_first_event_ms: 'INTEGER',
  time_to_first_text_ms: 'INTEGER',
  time_to_first_tool_ms: 'INTEGER',
  abort_cleanup_ms: 'INTEGER',
  user_message_snippet: 'TEXT',
  result_snippet: 'TEXT',
  dataset_reads_json: 'TEXT',
  created_at: 'INTEGER',
}

/**
 * The unique and primary keys are part of the logic: INSERT OR IGNORE and ON CONFLICT work through
 * them. One row stands for a promise, for a wake with a failed phase, for a replaced plan, and for
 * an owner with a week.
 */
const OTHER_TABLES = `
  CREATE TABLE IF NOT EXISTS sdk_session_costs (
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    total_cost_usd REAL NOT NULL,
    run_base_cost_usd REAL,
    UNIQUE (user_id, workspace_id, session_id)
  );
  CREATE TABLE IF NOT EXISTS mivo_wake_metrics (
    wakeId TEXT PRIMARY KEY,
    workKey TEXT NOT NULL,
    attempts INTEGER NOT NULL,
    decision TEXT,
    failurePhase TEXT,
    updatedAt TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS mivo_wake_failures (
    wakeId TEXT NOT NULL,
    workKey TEXT NOT NULL,
    phase TEXT NOT NULL,
    PRIMARY KEY (wakeId, phase)
  );
  CREATE TABLE IF NOT EXISTS mivo_repreview_metrics (
    previousPlanId TEXT PRIMARY KEY,
    localEpoch TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS oza_say_accepts (
    at INTEGER NOT NULL,
    owner_user_id TEXT NOT NULL,
    ms REAL NOT NULL
  );
  CREATE TABLE IF NOT EXISTS oza_promise_lapses (
    promise_id TEXT NOT NULL UNIQUE,
    owner_user_id TEXT NOT NULL,
    item_id TEXT NOT NULL,
    due_at TEXT NOT NULL,
    detected_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS oza_workbench_returns (
    at INTEGER NOT NULL,
    owner_user_id TEXT NOT NULL,
    hit INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS oza_touchpoint_weekly (
    owner_user_id TEXT NOT NULL,
    week_start TEXT NOT NULL,
    metrics_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (owner_user_id, week_start)
  )`

/**
 * Where a column is paired with completed_at or at, the equality comes first and the time second,
 * so one index serves both the filter and the range or order by time.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS agent_runs_completed ON agent_runs (completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_conversation ON agent_runs (conversation_id, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_session ON agent_runs (provider_conversation_ref, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_project ON agent_runs (project_name, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_employee ON agent_runs (employee_id, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_skill ON agent_runs (skill_id, completed_at);
  CREATE INDEX IF NOT EXISTS oza_say_accepts_owner ON oza_say_accepts (owner_user_id, at);
  CREATE INDEX IF NOT EXISTS oza_workbench_returns_owner ON oza_workbench_returns (owner_user_id, at)`

/**
 * Every step can be repeated on a file that is already complete. The order matters: the indexes
 * name columns that an older file gets only from addMissingColumns, and tables that must exist by
 * then.
 */
function createSchema(database: Database): void {
  // Measurements aren't worth a wait for the disk at every step of a run.
  database.pragma('synchronous = NORMAL')
  const columns = Object.entries(AGENT_RUNS_COLUMNS).map(([name, type]) => `${name} ${type}`)
  // An existing table is left as it is by this statement, hence the call that follows.
  database.exec(`CREATE TABLE IF NOT EXISTS agent_runs (run_id TEXT PRIMARY KEY, ${columns.join(', ')})`)
  addMissingColumns(database, 'agent_runs', AGENT_RUNS_COLUMNS)
  database.exec(OTHER_TABLES)
  database.exec(INDEXES)
}
