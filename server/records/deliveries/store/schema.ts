/*
 * Sets up the tables of the deliveries, or brings those of an existing database up to date. The
 * tables are created first, then columns that came later are added, and finally old aliases are
 * linked, which needs one of those columns. All of it happens in one transaction and can be
 * repeated at every start, since each step leaves alone what is there already.
 */
import { addMissingColumns, type Database } from '../../../base/data/databases.ts'

/**
 * An existing table is left as it is, so a column added only here would never reach an older
 * database; it belongs in `createDeliverySchema`. The check on `singleton` allows
 * `delivery_control` a single row, which the insert provides without resetting its epoch later.
 * SQLite lets a unique column hold NULL many times, so any number of requests can go without an
 * idempotency or dedupe key.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS delivery_control (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    epoch INTEGER NOT NULL DEFAULT 0,
    active_undo TEXT
  );
  INSERT OR IGNORE INTO delivery_control (singleton) VALUES (1);

  CREATE TABLE IF NOT EXISTS deliveries (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    source_kind TEXT NOT NULL,
    source_key TEXT NOT NULL,
    current_revision INTEGER NOT NULL DEFAULT 0,
    state_seq INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'active',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE (workspace_id, source_kind, source_key)
  );

  -- Appended to, never changed, but for the reference to the entry file, which is known later.
  CREATE TABLE IF NOT EXISTS delivery_revisions (
    delivery_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    kind TEXT NOT NULL,
    state_seq INTEGER NOT NULL,
    declaration_json TEXT,
    index_hash TEXT,
    tree_digest TEXT,
    revision_digest TEXT,
    entry TEXT,
    title TEXT,
    summary TEXT,
    file_count INTEGER,
    total_bytes INTEGER,
    restored_from_revision INTEGER,
    undoes_json TEXT,
    contract_json TEXT,
    created_by_request TEXT,
    created_at TEXT NOT NULL,
    PRIMARY KEY (delivery_id, revision)
  );

  -- An absent session or run is the empty text, for which the key holds as well.
  CREATE TABLE IF NOT EXISTS delivery_occurrences (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    session_id TEXT,
    run_id TEXT,
    delivery_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    request_id TEXT,
    origin TEXT,
    created_at TEXT NOT NULL,
    UNIQUE (session_id, run_id, delivery_id, revision)
  );
  CREATE INDEX IF NOT EXISTS idx_delivery_occ_session ON delivery_occurrences (session_id, delivery_id);
  CREATE INDEX IF NOT EXISTS idx_delivery_occ_run ON delivery_occurrences (run_id);

  CREATE TABLE IF NOT EXISTS delivery_requests (
    request_id TEXT PRIMARY KEY,
    idempotency_key TEXT UNIQUE,
    dedupe_key TEXT UNIQUE,
    workspace_id TEXT NOT NULL,
    session_id TEXT,
    run_id TEXT,
    actor_json TEXT,
    origin TEXT NOT NULL,
    phase TEXT NOT NULL,
    source_kind TEXT,
    source_key TEXT,
    declaration_json TEXT,
    declaration_digest TEXT,
    input_json TEXT,
    index_hash TEXT,
    tree_digest TEXT,
    revision_digest TEXT,
    expected_state_seq INTEGER,
    delivery_id TEXT,
    revision INTEGER,
    member_path TEXT,
    attempt INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    lease_owner TEXT,
    lease_until TEXT,
    fence INTEGER NOT NULL DEFAULT 0,
    error_code TEXT,
    error_detail TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_delivery_req_phase ON delivery_requests (phase);
  CREATE INDEX IF NOT EXISTS idx_delivery_req_run ON delivery_requests (run_id);

  CREATE TABLE IF NOT EXISTS delivery_outbox (
    outbox_seq INTEGER PRIMARY KEY AUTOINCREMENT,
    delivery_id TEXT NOT NULL,
    state_seq INTEGER NOT NULL,
    event_type TEXT NOT NULL,
    session_ids_json TEXT,
    status TEXT NOT NULL DEFAULT 'pending',
    attempts INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    processed_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_delivery_outbox_status ON delivery_outbox (status);

  CREATE TABLE IF NOT EXISTS delivery_undo_ops (
    op_id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    session_id TEXT,
    run_id TEXT,
    target_ref TEXT NOT NULL,
    head_before TEXT,
    backup_ref TEXT,
    after_ref TEXT,
    phase TEXT NOT NULL,
    result_json TEXT,
    error TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
`

/** Aliases of earlier releases don't say what they stand for; where exactly one request fits, it is that one. */
const LINK_ALIASES = `
  WITH candidates AS (
    SELECT alias.request_id AS alias_id, min(other.request_id) AS target, count(*) AS fitting
    FROM delivery_requests AS alias
    JOIN delivery_requests AS other
      ON other.request_id <> alias.request_id AND other.dedupe_key IS NOT NULL
      AND other.workspace_id = alias.workspace_id AND other.run_id IS alias.run_id
      AND other.source_kind IS alias.source_kind AND other.source_key IS alias.source_key
      AND other.declaration_digest IS alias.declaration_digest AND other.tree_digest IS alias.tree_digest
    WHERE alias.phase = 'merged' AND alias.merged_into IS NULL
    GROUP BY alias.request_id
  )
  UPDATE delivery_requests
  SET merged_into = (SELECT target FROM candidates WHERE alias_id = request_id)
  WHERE request_id IN (SELECT alias_id FROM candidates WHERE fitting = 1)
`

export function createDeliverySchema(database: Database): void {
  // What was accepted has to survive a power cut, and there are few writes.
  database.pragma('synchronous = FULL')
  // Started as immediate, it takes the write lock at once, so two servers that open the same
  // database don't alter its tables side by side. If a step fails, the whole upgrade is rolled
  // back, as SQLite treats changes to tables like other writes.
  database
    .transaction(() => {
      // Comes first because the columns below are added to these tables, in a new database as
      // well.
      database.exec(TABLES)
      // SQLite adds a NOT NULL column only with a default. Requests from before get epoch 0, with
      // which `delivery_control` starts too.
      addMissingColumns(database, 'delivery_requests', {
        epoch: 'INTEGER NOT NULL DEFAULT 0',
        merged_into: 'TEXT',
      })
      // Operations from before have null in all of these, so readers have to expect it.
      addMissingColumns(database, 'delivery_undo_ops', {
        epoch: 'INTEGER',
        baseline_json: 'TEXT',
        user_id: 'TEXT',
        owner: 'TEXT',
        cancelled_json: 'TEXT',
      })
      addMissingColumns(database, 'delivery_revisions', { entry_file_ref_json: 'TEXT' })
      // Only merged requests without a target are touched, so running it again does no harm. With
      // one fitting request the alias points to it; with two it stays null rather than pointing to
      // the wrong one.
      database.exec(LINK_ALIASES)
    })
    .immediate()
}
