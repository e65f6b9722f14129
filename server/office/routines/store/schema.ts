/*
 * Brings the database to the layout that runs, their outcomes, schedule state and two outboxes
 * need, whether it is new or was made earlier. `CREATE TABLE IF NOT EXISTS` leaves a table that is
 * already there as it stands, so later columns come from separate lists of additions. Where the
 * archive outbox had no extraction state, that state is then read out of the stored results. The
 * steps depend on their order and run in one transaction, so a failure leaves the old layout
 * whole.
 */
import { addMissingColumns, type Database } from '../../../base/data/databases.ts'

/** Other subsystems read `runs` and `run_outcomes` by these names. */
const TABLES = `
  CREATE TABLE IF NOT EXISTS runs (
    id TEXT PRIMARY KEY,
    workspace_id TEXT,
    task_id TEXT,
    trigger_type TEXT,
    conversation_id TEXT,
    status TEXT,
    priority INTEGER DEFAULT 0,
    attempts INTEGER DEFAULT 0,
    max_attempts INTEGER DEFAULT 1,
    timeout_sec INTEGER,
    queued_at DATETIME,
    started_at DATETIME,
    finished_at DATETIME,
    canceled_at DATETIME,
    cancel_reason TEXT,
    result_summary TEXT,
    error_message TEXT,
    created_at DATETIME,
    routine_version INTEGER,
    executor TEXT,
    failure_phase TEXT,
    asked_definition TEXT
  );
  CREATE INDEX IF NOT EXISTS runs_by_time ON runs (queued_at);
  CREATE INDEX IF NOT EXISTS runs_by_task ON runs (task_id, queued_at);
  CREATE INDEX IF NOT EXISTS runs_by_status ON runs (status);
  CREATE INDEX IF NOT EXISTS runs_by_end ON runs (finished_at);

  CREATE TABLE IF NOT EXISTS run_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT,
    event_type TEXT,
    content TEXT,
    created_at DATETIME
  );
  CREATE INDEX IF NOT EXISTS run_events_by_run ON run_events (run_id);

  CREATE TABLE IF NOT EXISTS run_artifacts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT,
    type TEXT,
    path TEXT,
    content TEXT,
    created_at DATETIME
  );
  CREATE INDEX IF NOT EXISTS run_artifacts_by_run ON run_artifacts (run_id);

  CREATE TABLE IF NOT EXISTS run_outcomes (
    run_id TEXT PRIMARY KEY,
    execution TEXT NOT NULL,
    delivery TEXT NOT NULL,
    delivery_detail TEXT,
    business TEXT NOT NULL DEFAULT 'unknown',
    business_source TEXT,
    business_evidence TEXT,
    business_updated_at DATETIME,
    created_at DATETIME
  );
  CREATE TABLE IF NOT EXISTS run_outcome_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT NOT NULL,
    layer TEXT NOT NULL,
    value TEXT NOT NULL,
    source TEXT NOT NULL,
    evidence TEXT,
    actor TEXT,
    created_at DATETIME
  );
  CREATE INDEX IF NOT EXISTS run_outcome_events_by_run ON run_outcome_events (run_id);

  CREATE TABLE IF NOT EXISTS task_schedule_state (
    task_id TEXT PRIMARY KEY,
    last_fired_at DATETIME,
    next_fire_at DATETIME,
    updated_at DATETIME
  );

  CREATE TABLE IF NOT EXISTS routine_event_outbox (
    run_id TEXT PRIMARY KEY,
    kind TEXT NOT NULL,
    payload TEXT NOT NULL,
    created_at DATETIME NOT NULL,
    forwarded_at DATETIME
  );
  CREATE INDEX IF NOT EXISTS routine_event_outbox_pending ON routine_event_outbox (forwarded_at, created_at);

  CREATE TABLE IF NOT EXISTS experience_archive_outbox (
    run_id TEXT PRIMARY KEY,
    created_at DATETIME NOT NULL,
    claimed_at DATETIME,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    done_at DATETIME
  );
`

/**
 * These columns also stand in the `runs` table above: a new table has them from the start, an
 * older one gets what it lacks. A column added to the table text alone would not reach databases
 * that already have `runs`.
 */
const RUN_COLUMNS = {
  attempts: 'INTEGER DEFAULT 0',
  priority: 'INTEGER DEFAULT 0',
  max_attempts: 'INTEGER DEFAULT 1',
  timeout_sec: 'INTEGER',
  canceled_at: 'DATETIME',
  cancel_reason: 'TEXT',
  routine_version: 'INTEGER',
  executor: 'TEXT',
  failure_phase: 'TEXT',
  asked_definition: 'TEXT',
}

/**
 * Unlike those of `runs`, these are absent from the table text, so a new database gets them this
 * way too. The counters need their default: SQLite refuses to add a NOT NULL column without one.
 */
const ARCHIVE_COLUMNS = {
  next_attempt_at: 'DATETIME',
  ov_session_id: 'TEXT',
  messages_sent: 'INTEGER NOT NULL DEFAULT 0',
  payload: 'TEXT',
  result: 'TEXT',
  extraction_state: 'TEXT',
  extraction_next_check_at: 'DATETIME',
  extraction_checks: 'INTEGER NOT NULL DEFAULT 0',
}

/** Damaged texts are left alone: looking into one is an error. */
const inResult = (path: string) => `CASE WHEN json_valid(result) THEN result ->> '${path}' END`

/** Where extractions had no column, endings were kept in `result` alone. */
const TAKE_OVER_EXTRACTIONS = `
  UPDATE experience_archive_outbox SET extraction_state = ${inResult('$.extraction.status')}
  WHERE done_at IS NOT NULL;

  -- An earlier release stopped asking after two minutes, although the extraction may have ended long ago.
  UPDATE experience_archive_outbox
  SET extraction_state = 'pending',
      result = json_set(json_remove(result, '$.extraction.reason'), '$.extraction.status', 'pending')
  WHERE done_at IS NOT NULL AND ${inResult('$.taskId')} IS NOT NULL
    AND (
      extraction_state = 'pending'
      OR extraction_state = 'failed' AND ${inResult('$.extraction.reason')} IN ('poll-exhausted', 'error')
    );
`

export function createSchema(database: Database): void {
  database.transaction(() => {
    // The indexes are made here too, before older tables get their new columns. So far they cover
    // no column from the lists of additions; one that did would fail on an older table.
    database.exec(TABLES)
    addMissingColumns(database, 'runs', RUN_COLUMNS)
    // This must be asked before the next line, which adds the column and would make the answer
    // true in every case.
    const hadExtractions = hasColumn(database, 'experience_archive_outbox', 'extraction_state')
    addMissingColumns(database, 'experience_archive_outbox', ARCHIVE_COLUMNS)
    // Runs once: the next start finds the column. The first update fills the column that the
    // second one reads. A finished row with a `taskId`, status `failed` and reason `error` first
    // becomes `failed`, then `pending`, and loses its reason. In a new database there are no rows
    // to change.
    if (!hadExtractions) database.exec(TAKE_OVER_EXTRACTIONS)
  })()
}

const hasColumn = (database: Database, table: string, column: string) =>
  database.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined
