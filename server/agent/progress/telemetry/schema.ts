/*
 * Lays out the SQLite file that holds agent runs, session costs and the counters for wakes and the
 * companion. One column map describes agent_runs for both cases: a file without that table gets it
 * whole, and a file that has it gets the columns it lacks. The statements run in a fixed order,
 * tables and columns before the indexes that rest on them, and can run again on the same file
 * because existing tables and indexes are left alone.
 */
import { addMissingColumns, type Database } from '../../../base/databases.ts'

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
 * IF NOT EXISTS looks only at the table's name, so a column added here doesn't reach a file that
 * already holds the table. The unique keys decide what counts once: a session has one cost row per
 * user and workspace, which the upsert in sessionCosts.ts names as its conflict target, and a wake
 * can fill only one row of mivo_wake_failures per phase.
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
 * Where completed_at comes second, rows with an equal first column already lie in order of
 * completion. The query for typical durations gains from this: it asks for one skill_id, newest
 * first.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS agent_runs_completed ON agent_runs (completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_conversation ON agent_runs (conversation_id, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_project ON agent_runs (project_name, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_employee ON agent_runs (employee_id, completed_at);
  CREATE INDEX IF NOT EXISTS agent_runs_skill ON agent_runs (skill_id, completed_at);
  CREATE INDEX IF NOT EXISTS oza_say_accepts_owner ON oza_say_accepts (owner_user_id, at);
  CREATE INDEX IF NOT EXISTS oza_workbench_returns_owner ON oza_workbench_returns (owner_user_id, at)`

export function createSchema(database: Database): void {
  // run_id is kept out of the map because SQLite can't add a primary key column to an existing
  // table.
  const columns = Object.entries(AGENT_RUNS_COLUMNS).map(([name, type]) => `${name} ${type}`)
  database.exec(`CREATE TABLE IF NOT EXISTS agent_runs (run_id TEXT PRIMARY KEY, ${columns.join(', ')})`)
  // On an older file the statement above changes nothing. Columns such as skill_id must exist
  // before INDEXES runs, since SQLite refuses an index on a column that the table lacks.
  addMissingColumns(database, 'agent_runs', AGENT_RUNS_COLUMNS)
  database.exec(OTHER_TABLES)
  database.exec(INDEXES)
}
