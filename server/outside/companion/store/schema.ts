/*
 * Holds the SQL of the companion database and brings a file to the structure that the store's code
 * expects. The store calls `assertNotNewer` before it opens a file for the first time, and only
 * then does `createSchema` write to it. The base tables keep their first shape and later columns
 * come from a separate list, so new and old files take the same path. Rows in `tp_meta` carry what
 * must outlast a run: the version, the counter, the epoch and the mark of the last search through
 * stored file lists.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import Sqlite from 'better-sqlite3'
import { addMissingColumns, type Database } from '../../../base/data/databases.ts'

/** Version 2 only added columns. */
const SCHEMA_VERSION = 2

/**
 * `tp_items` mirrors what other rooms know: all of it may be deleted, and is filled again at the next full round.
 * `tp_meta` has counters and marks. All other tables have what is known nowhere else, and nothing in them
 * refers to the mirror by a key.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS tp_items (
    item_id TEXT PRIMARY KEY NOT NULL,
    kind TEXT NOT NULL,
    owner_user_id TEXT NOT NULL,
    source_ref TEXT NOT NULL,
    source_version TEXT NOT NULL,
    title TEXT,
    speaker TEXT,
    phase TEXT NOT NULL,
    outcome TEXT,
    waiting_for TEXT,
    attention TEXT NOT NULL,
    must INTEGER NOT NULL DEFAULT 0,
    gist TEXT,
    brief TEXT,
    decide_by TEXT,
    page TEXT,
    brakes TEXT,
    opened_at TEXT NOT NULL,
    closed_at TEXT,
    seq INTEGER NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS tp_items_by_owner ON tp_items (owner_user_id, phase, seq);
  CREATE INDEX IF NOT EXISTS tp_items_by_seq ON tp_items (seq);
  CREATE INDEX IF NOT EXISTS tp_items_by_end ON tp_items (owner_user_id, closed_at);
  CREATE INDEX IF NOT EXISTS tp_items_by_kind ON tp_items (kind, closed_at);

  CREATE TABLE IF NOT EXISTS tp_attention (
    item_id TEXT PRIMARY KEY NOT NULL,
    registered_at TEXT NOT NULL,
    revision INTEGER NOT NULL,
    meaning_fp TEXT NOT NULL,
    seq INTEGER NOT NULL,
    seen_at TEXT,
    seen_on TEXT,
    seen_revision INTEGER,
    acked TEXT,
    remind_at TEXT,
    voice_line TEXT,
    voice_revision INTEGER,
    voice_source TEXT
  );
  CREATE INDEX IF NOT EXISTS tp_attention_by_seq ON tp_attention (seq);
  CREATE INDEX IF NOT EXISTS tp_attention_to_remind ON tp_attention (remind_at) WHERE remind_at IS NOT NULL;

  CREATE TABLE IF NOT EXISTS tp_promises (
    promise_id TEXT PRIMARY KEY NOT NULL,
    item_id TEXT NOT NULL,
    due_at TEXT NOT NULL,
    label TEXT NOT NULL,
    basis TEXT NOT NULL,
    state TEXT NOT NULL,
    revised_from TEXT,
    late_said_at TEXT,
    late_seen_at TEXT,
    made_at TEXT NOT NULL,
    settled_at TEXT
  );
  CREATE INDEX IF NOT EXISTS tp_promises_by_item ON tp_promises (item_id, state);
  CREATE INDEX IF NOT EXISTS tp_promises_by_state ON tp_promises (state, due_at);

  CREATE TABLE IF NOT EXISTS tp_deliveries (
    delivery_id TEXT PRIMARY KEY NOT NULL,
    item_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    purpose TEXT NOT NULL,
    discriminator TEXT NOT NULL DEFAULT '',
    body_id TEXT,
    channel TEXT NOT NULL,
    status TEXT NOT NULL,
    not_before TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    last_error TEXT,
    channel_ref TEXT,
    created_at TEXT NOT NULL,
    sent_at TEXT,
    UNIQUE (item_id, revision, purpose, discriminator)
  );
  CREATE INDEX IF NOT EXISTS tp_deliveries_unsent ON tp_deliveries (status) WHERE sent_at IS NULL;
  CREATE INDEX IF NOT EXISTS tp_deliveries_by_age ON tp_deliveries (purpose, created_at);

  CREATE TABLE IF NOT EXISTS tp_inbound (
    inbound_id TEXT PRIMARY KEY NOT NULL,
    request_id TEXT NOT NULL,
    body_id TEXT NOT NULL,
    owner_user_id TEXT NOT NULL,
    fingerprint TEXT NOT NULL,
    payload TEXT NOT NULL,
    parent_inbound_id TEXT,
    attempt INTEGER NOT NULL DEFAULT 0,
    state TEXT NOT NULL DEFAULT 'received',
    route TEXT,
    result TEXT,
    received_at TEXT NOT NULL,
    settled_at TEXT,
    UNIQUE (body_id, request_id)
  );
  CREATE INDEX IF NOT EXISTS tp_inbound_by_owner ON tp_inbound (owner_user_id, received_at);
  CREATE INDEX IF NOT EXISTS tp_inbound_by_state ON tp_inbound (state);
  CREATE INDEX IF NOT EXISTS tp_inbound_by_parent ON tp_inbound (parent_inbound_id);

  CREATE TABLE IF NOT EXISTS tp_notes (
    inbound_id TEXT PRIMARY KEY NOT NULL,
    owner_user_id TEXT NOT NULL,
    text TEXT NOT NULL,
    created_at TEXT NOT NULL,
    delivered_at TEXT
  );
  CREATE INDEX IF NOT EXISTS tp_notes_pending ON tp_notes (owner_user_id, created_at) WHERE delivered_at IS NULL;

  CREATE TABLE IF NOT EXISTS tp_bodies (
    body_id TEXT PRIMARY KEY NOT NULL,
    owner_user_id TEXT NOT NULL,
    owner_sub TEXT,
    kind TEXT NOT NULL,
    declaration TEXT NOT NULL,
    effective TEXT NOT NULL,
    protocol INTEGER NOT NULL,
    label TEXT,
    state TEXT NOT NULL,
    wake_platform TEXT,
    created_at TEXT NOT NULL,
    last_seen_at TEXT,
    revoked_at TEXT
  );
  CREATE INDEX IF NOT EXISTS tp_bodies_by_owner ON tp_bodies (owner_user_id, state);

  CREATE TABLE IF NOT EXISTS tp_body_tokens (
    token_hash TEXT PRIMARY KEY NOT NULL,
    body_id TEXT NOT NULL,
    purpose TEXT NOT NULL,
    state TEXT NOT NULL,
    created_at TEXT NOT NULL,
    expires_at TEXT,
    rotated_at TEXT
  );
  CREATE INDEX IF NOT EXISTS tp_body_tokens_by_body ON tp_body_tokens (body_id, purpose);

  CREATE TABLE IF NOT EXISTS tp_grants (
    grant_hash TEXT PRIMARY KEY NOT NULL,
    challenge TEXT NOT NULL,
    user_id TEXT NOT NULL,
    expires_at TEXT NOT NULL,
    used_at TEXT
  );

  CREATE TABLE IF NOT EXISTS tp_meta (key TEXT PRIMARY KEY NOT NULL, value TEXT);
`

/**
 * Builds the constraint for a column with a fixed set of texts. For `owed_settled` it gives `CHECK
 * (owed_settled IS NULL OR owed_settled IN ('seen', 'sent', 'released'))`. The values go into the
 * SQL unescaped, so they must be literals without quotes.
 */
const isOneOf = (column: string, values: string[]) =>
  `CHECK (${column} IS NULL OR ${column} IN (${values.map((value) => `'${value}'`).join(', ')}))`

/**
 * Added to tables that may already have rows. The `owed_` columns must therefore accept NULL, and
 * `postponed` needs its default: SQLite refuses to add a NOT NULL column without one. The lists of
 * allowed texts have to agree with the unions in `AttentionRow`.
 */
const ADDED_IN_VERSION_2 = {
  tp_attention: {
    owed_kind: `TEXT ${isOneOf('owed_kind', ['promised', 'upgraded', 'asked', 'delegated', 'requested'])}`,
    owed_target: 'TEXT',
    owed_at: 'TEXT',
    owed_settled: `TEXT ${isOneOf('owed_settled', ['seen', 'sent', 'released'])}`,
    away_at: 'TEXT',
    files: 'TEXT',
    files_revision: 'INTEGER',
  },
  tp_deliveries: { postponed: 'INTEGER NOT NULL DEFAULT 0' },
}

/** Changes whenever more is found where files are looked for: what had none then is looked through once more. */
const FILES_READING = '2026-11-16-directory-members'

/** Devices that have synchronised with another epoch begin from the start. */
export const newLedgerEpoch = (): string => `e_${randomBytes(8).toString('hex')}`

/** Whoever opens a database for writing has already changed the file, so this looks first. */
export function assertNotNewer(file: string): void {
  // A file that isn't there yet can't be too new, and opening it read-only would throw;
  // `createSchema` fills it later.
  if (!existsSync(file)) return
  // Read-only, so the look itself can't alter the file; when another connection holds a lock, it
  // waits up to five seconds before it fails.
  const database = new Sqlite(file, { readonly: true, timeout: 5000 })
  try {
    // A query on a table that doesn't exist throws already in `prepare`, so the schema is asked
    // first. Without `tp_meta` the version stays undefined and counts as 0 below.
    const hasMeta = database.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'tp_meta'`).get()
    const version =
      hasMeta && database.prepare(`SELECT value FROM tp_meta WHERE key = 'schema_version'`).pluck().get()
    // '1' and '2' pass, '3' doesn't. Text that is no number becomes NaN, for which the comparison
    // is false, so such a file is refused too.
    if (Number(version ?? 0) <= SCHEMA_VERSION) return
    throw Object.assign(new Error(`touchpoints.db 的结构版本 ${version} 高于本程序的 ${SCHEMA_VERSION}`), {
      code: 'TOUCHPOINTS_SCHEMA_AHEAD',
    })
  } finally {
    // Runs after the early return and after the throw alike, so no handle stays open on the file.
    database.close()
  }
}

/** Opens a new file, or brings an older one up to date: wholly, or not at all. */
export function createSchema(database: Database): void {
  // SQLite rolls back changes of structure as well, so a failure halfway leaves the old tables and
  // the old version number. `immediate` takes the write lock at the start instead of at the first
  // write. Each step can be repeated on a file that is already up to date.
  database
    .transaction(() => {
      database.exec(TABLES)
      // Needs the tables from the step before. `IF NOT EXISTS` skips a table that is there,
      // whatever its columns, so an older file gets the new ones only here.
      for (const [table, columns] of Object.entries(ADDED_IN_VERSION_2))
        addMissingColumns(database, table, columns)
      // IGNORE keeps what an existing file has: a counter set back to 0 would give out used
      // numbers again, and a new epoch would make devices begin from the start. In a new file the
      // first `nextSeq` gives 1.
      const begin = database.prepare('INSERT OR IGNORE INTO tp_meta (key, value) VALUES (?, ?)')
      begin.run('seq', '0')
      begin.run('ledger_epoch', newLedgerEpoch())
      // REPLACE, because an older file has a lower number here. The number isn't compared with the
      // old one, so a newer file must have been turned away before.
      database
        .prepare(`INSERT OR REPLACE INTO tp_meta (key, value) VALUES ('schema_version', ?)`)
        .run(String(SCHEMA_VERSION))
      // Comes after the added columns, since it writes to `files` and `files_revision`.
      lookForFilesAgain(database)
    })
    .immediate()
}

/**
 * Clears the stored file lists that came out empty under an earlier mark, once for each value of
 * `FILES_READING`.
 */
function lookForFilesAgain(database: Database): void {
  const mark = database.prepare(`SELECT value FROM tp_meta WHERE key = 'files_rescan'`).pluck().get()
  if (mark === FILES_READING) return
  // The CASE keeps `json_array_length` away from malformed text, where it would throw and undo the
  // whole transaction. NULL and malformed texts give NULL and stay as they are, and so does a list
  // with an entry in `files` or `skipped`.
  database.exec(`
    UPDATE tp_attention SET files = NULL, files_revision = NULL
    WHERE CASE WHEN json_valid(files)
      THEN json_array_length(files, '$.files') = 0 AND json_array_length(files, '$.skipped') = 0 END
  `)
  // Written in the same transaction as the clearing, so the mark can't stand without it.
  database
    .prepare(`INSERT OR REPLACE INTO tp_meta (key, value) VALUES ('files_rescan', ?)`)
    .run(FILES_READING)
}
