/*
 * Brings a governance database to the present shape, whether the file is new or comes from an
 * earlier release. `createGovernanceSchema` works in one transaction: it creates the tables that
 * are missing, adds later columns, rebuilds tables that don't know an owner yet, and creates the
 * indexes last. Each step checks what is already there, so running it again on an upgraded file
 * changes nothing. The table definitions are kept as text by name because the rebuild needs the
 * same columns as the first creation.
 */
import { addMissingColumns, type Database } from '../../../base/data/databases.ts'

/**
 * What is known about memories by their address says whose it is in `owner`: everybody has a `profile.md`.
 * Times are milliseconds.
 */
const OWNED_TABLES = {
  memory_source_map: `
    owner TEXT NOT NULL DEFAULT '',
    memory_uri TEXT NOT NULL,
    op TEXT NOT NULL,
    archive_uri TEXT NOT NULL,
    session_ref TEXT,
    run_id TEXT,
    conversation_id TEXT,
    workspace_id TEXT,
    extracted_at TEXT,
    created_at INTEGER NOT NULL,
    UNIQUE (memory_uri, archive_uri, owner)`,
  memory_injection_log: `
    owner TEXT NOT NULL DEFAULT '',
    uri TEXT NOT NULL,
    conversation_id TEXT,
    workspace_id TEXT,
    injected_at INTEGER NOT NULL,
    source TEXT`,
  memory_suppressions: `
    owner TEXT NOT NULL DEFAULT '',
    uri TEXT NOT NULL,
    suppressed_by TEXT,
    reason TEXT,
    suppressed_at INTEGER NOT NULL,
    restored_at INTEGER,
    UNIQUE (uri, owner)`,
  memory_equivalence: `
    owner TEXT NOT NULL DEFAULT '',
    uri TEXT NOT NULL,
    cluster_id TEXT NOT NULL,
    decided_by TEXT,
    decided_at INTEGER NOT NULL,
    first_seen_at INTEGER,
    UNIQUE (uri, owner)`,
  memory_governance_audit: `
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    owner TEXT NOT NULL DEFAULT '',
    action TEXT NOT NULL,
    uri TEXT NOT NULL,
    actor TEXT,
    reason TEXT,
    conversation_id TEXT,
    created_at INTEGER NOT NULL`,
} as const

/**
 * These aren't rebuilt by `giveOwner`. An existing table keeps its old shape under `IF NOT
 * EXISTS`, so a column added here has to be listed in `COLUMNS_OF_LATER_RELEASES` as well, or
 * older files never get it.
 */
const OTHER_TABLES = `
  CREATE TABLE IF NOT EXISTS memory_keys (
    key_hash TEXT PRIMARY KEY NOT NULL,
    owner TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS routine_cases (
    workspace_id TEXT NOT NULL,
    routine_id TEXT NOT NULL,
    name TEXT NOT NULL,
    UNIQUE (workspace_id, routine_id)
  );
  CREATE TABLE IF NOT EXISTS routine_archive_binding (
    owner TEXT NOT NULL,
    address TEXT NOT NULL,
    since INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS experience_versions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    entry_uri TEXT NOT NULL,
    account_id TEXT,
    ov_user_id TEXT,
    op TEXT NOT NULL,
    state TEXT NOT NULL,
    workspace_id TEXT,
    routine_id TEXT,
    source_run_id TEXT,
    archive_uri TEXT NOT NULL,
    trace_complete INTEGER NOT NULL,
    version INTEGER,
    content TEXT,
    content_hash TEXT,
    content_source TEXT,
    extracted_at INTEGER,
    handle TEXT,
    title TEXT,
    summary TEXT,
    check_note TEXT,
    reject_reason TEXT,
    decided_by TEXT,
    decided_at INTEGER,
    created_at INTEGER NOT NULL,
    based_on_id INTEGER,
    source_execution TEXT,
    UNIQUE (entry_uri, archive_uri)
  );
  CREATE TABLE IF NOT EXISTS experience_reads (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT,
    workspace_id TEXT,
    routine_id TEXT,
    handle TEXT NOT NULL,
    entry_uri TEXT NOT NULL,
    version_id INTEGER NOT NULL,
    version INTEGER,
    content_hash TEXT,
    read_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS experience_index_log (
    run_id TEXT PRIMARY KEY NOT NULL,
    workspace_id TEXT,
    routine_id TEXT,
    total INTEGER NOT NULL,
    injected INTEGER NOT NULL,
    handles TEXT NOT NULL,
    truncated_handles TEXT NOT NULL,
    selection TEXT,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS experience_hint_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT NOT NULL,
    workspace_id TEXT,
    routine_id TEXT,
    handle TEXT NOT NULL,
    tool_name TEXT,
    created_at INTEGER NOT NULL,
    UNIQUE (run_id, handle)
  );
  CREATE TABLE IF NOT EXISTS routine_tool_observations (
    workspace_id TEXT NOT NULL,
    routine_id TEXT NOT NULL,
    tool_name TEXT NOT NULL,
    key_path TEXT NOT NULL,
    runs INTEGER NOT NULL,
    last_run_id TEXT,
    last_seen_at INTEGER NOT NULL,
    UNIQUE (workspace_id, routine_id, tool_name, key_path)
  );
`

/**
 * None of them is `NOT NULL`: SQLite can't add such a column to an existing table without a
 * default, and rows from before have no value to give. Readers have to expect null in them.
 */
const COLUMNS_OF_LATER_RELEASES = {
  memory_equivalence: { first_seen_at: 'INTEGER' },
  experience_versions: {
    content_source: 'TEXT',
    handle: 'TEXT',
    title: 'TEXT',
    summary: 'TEXT',
    check_note: 'TEXT',
    extracted_at: 'INTEGER',
    based_on_id: 'INTEGER',
    source_execution: 'TEXT',
  },
  experience_index_log: { selection: 'TEXT' },
  memory_injection_log: { source: 'TEXT' },
}

/**
 * None of these is unique; they only speed up reading. The rules about duplicates stand in the
 * tables themselves.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_injection_conversation ON memory_injection_log (conversation_id);
  CREATE INDEX IF NOT EXISTS idx_injection_uri ON memory_injection_log (uri, injected_at);
  CREATE INDEX IF NOT EXISTS idx_source_conversation ON memory_source_map (conversation_id);
  CREATE INDEX IF NOT EXISTS idx_experience_handle ON experience_versions (handle, state);
  CREATE INDEX IF NOT EXISTS idx_experience_state ON experience_versions (state);
  CREATE INDEX IF NOT EXISTS idx_experience_scope ON experience_versions (workspace_id, routine_id);
  CREATE INDEX IF NOT EXISTS idx_experience_source_run ON experience_versions (source_run_id);
  CREATE INDEX IF NOT EXISTS idx_experience_reads_run ON experience_reads (run_id);
  CREATE INDEX IF NOT EXISTS idx_experience_reads_scope ON experience_reads (workspace_id, routine_id);
`

/** Runs at every first opening. What a release without owners has left belongs to whoever has the key now. */
export function createGovernanceSchema(database: Database, owner: () => string): void {
  // An upgrade that fails halfway leaves the file as it was. `immediate` takes the write lock
  // before the first look, so two processes opening the same old file can't both find `owner`
  // missing and rebuild the same table.
  database
    .transaction(() => {
      // In an old file this creates only the tables it lacks. One that is there without `owner` is
      // left alone until the loop further down.
      for (const [table, columns] of Object.entries(OWNED_TABLES)) {
        database.exec(`CREATE TABLE IF NOT EXISTS ${table} (${columns})`)
      }
      database.exec(OTHER_TABLES)
      // Has to come before the indexes: `idx_experience_handle` names `handle`, which an older
      // `experience_versions` gets only here.
      for (const [table, columns] of Object.entries(COLUMNS_OF_LATER_RELEASES)) {
        addMissingColumns(database, table, columns)
      }
      // The missing column is the sign that a table is old. After the rebuild it is there, so the
      // next opening leaves the table and its owners alone.
      for (const [table, columns] of Object.entries(OWNED_TABLES)) {
        if (!columnsOf(database, table).includes('owner')) giveOwner(database, table, columns, owner())
      }
      // Last, because an index follows its table when that is renamed and goes when it is dropped.
      // Created earlier, the indexes of a rebuilt table would be lost.
      database.exec(INDEXES)
    })
    .immediate()
}

/** Its keys have to name the owner, too, which only a new table can do. */
function giveOwner(database: Database, table: string, columns: string, owner: string): void {
  // Read before the renaming, from the table as it is. Every old column must still exist in the
  // new definition, otherwise the copy fails and the whole upgrade is undone. A column that only
  // the new table has gets its default or null: an injection log without `workspace_id` has null
  // there afterwards.
  const names = columnsOf(database, table).join(', ')
  database.exec(`ALTER TABLE ${table} RENAME TO ${table}_before; CREATE TABLE ${table} (${columns})`)
  // Names can't be bound as parameters, so they are put into the text; they come from the
  // constants above and from the database itself. The owner is data and is bound. Ids are copied
  // like other columns, so audit entry 7 stays 7 and the next one is 8.
  database
    .prepare(`INSERT INTO ${table} (owner, ${names}) SELECT ?, ${names} FROM ${table}_before`)
    .run(owner)
  database.exec(`DROP TABLE ${table}_before`)
}

const columnsOf = (database: Database, table: string): string[] =>
  database.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table)
