/*
 * Defines the tables and indexes in which datasets, records and their revisions are kept. Each
 * column map serves twice: `createTable` makes the statement for a new file from it, and `addable`
 * makes the columns that a table already there can be given. `recordSchema` joins both with the
 * indexes and the staging step for the ledger to apply. The statements for creation skip what
 * exists, so a new column reaches an older file through `columns` alone.
 */
import type { SchemaContributor } from '../ledger/index.ts'
import { prepareStaging } from './writes/stagedBatches.ts'

type Columns = Record<string, string>

/**
 * A dataset starts active and at revision 0. `owner_org_id` may be null, which makes the table
 * visible to everybody.
 */
const datasets: Columns = {
  id: 'TEXT PRIMARY KEY',
  label: 'TEXT',
  owner_org_id: 'TEXT',
  declared_by: 'TEXT',
  declared_version: 'TEXT',
  schema_json: 'TEXT',
  business_key: 'TEXT',
  refused_business_key: 'TEXT',
  current_source_kind: "TEXT DEFAULT 'declared'",
  current_source_ref: 'TEXT',
  materialize_json: 'TEXT',
  package_json: 'TEXT',
  imported_source_fingerprint: 'TEXT',
  consumers_json: 'TEXT',
  revision: 'INTEGER NOT NULL DEFAULT 0',
  status: "TEXT NOT NULL DEFAULT 'active'",
  created_at: 'TEXT',
  updated_at: 'TEXT',
}

/**
 * A record starts at revision 1. `confirmed_revision` is kept apart from `revision`, so that a
 * later change can be told from the version that was confirmed.
 */
const records: Columns = {
  id: 'TEXT PRIMARY KEY',
  dataset_id: 'TEXT NOT NULL',
  business_key: 'TEXT NOT NULL',
  payload_json: 'TEXT NOT NULL',
  status: "TEXT NOT NULL DEFAULT 'saved'",
  revision: 'INTEGER NOT NULL DEFAULT 1',
  dataset_revision: 'INTEGER NOT NULL DEFAULT 0',
  source_kind: 'TEXT',
  actor_type: 'TEXT',
  actor_id: 'TEXT',
  occurred_at: 'TEXT',
  origin_instance_id: 'TEXT',
  event_id: 'TEXT',
  business_correlation_key: 'TEXT',
  causal_prior_event_id: 'TEXT',
  fact_id: 'TEXT',
  confirmed_revision: 'INTEGER',
  confirmed_at: 'TEXT',
  proposed_conversation_id: 'TEXT',
  proposed_reason: 'TEXT',
  content_hash: 'TEXT',
  created_at: 'TEXT NOT NULL',
  updated_at: 'TEXT NOT NULL',
}

/** Appended to, never changed, but for hashes that rows of an earlier release lack. */
const record_revisions: Columns = {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  record_id: 'TEXT NOT NULL',
  dataset_id: 'TEXT NOT NULL',
  revision: 'INTEGER NOT NULL',
  dataset_revision: 'INTEGER NOT NULL DEFAULT 0',
  business_key: 'TEXT',
  payload_json: 'TEXT',
  change_kind: 'TEXT NOT NULL',
  actor_type: 'TEXT',
  actor_id: 'TEXT',
  source_kind: 'TEXT',
  event_id: 'TEXT',
  content_hash: 'TEXT',
  created_at: 'TEXT NOT NULL',
}

export const recordSchema: SchemaContributor = {
  createSql: `
    ${createTable('datasets', datasets)}
    ${createTable('records', records)}
    ${createTable('record_revisions', record_revisions)}

    -- At most one live record a key; deleted ones keep theirs.
    CREATE UNIQUE INDEX IF NOT EXISTS idx_records_business_key
      ON records (dataset_id, business_key) WHERE status <> 'deleted';
    CREATE INDEX IF NOT EXISTS idx_records_deleted_key
      ON records (dataset_id, business_key) WHERE status = 'deleted';
    CREATE INDEX IF NOT EXISTS idx_records_candidates
      ON records (dataset_id, created_at) WHERE status = 'candidate';
    -- Every list of datasets says how many records each has, and since when. Only that query states the condition:
    -- others would take this index for better than their own.
    CREATE INDEX IF NOT EXISTS idx_records_summary
      ON records (dataset_id, status, updated_at) WHERE updated_at > '';
    CREATE INDEX IF NOT EXISTS idx_records_fact ON records (fact_id) WHERE fact_id IS NOT NULL;

    CREATE INDEX IF NOT EXISTS idx_record_revisions_dataset
      ON record_revisions (dataset_id, dataset_revision);
    CREATE INDEX IF NOT EXISTS idx_record_revisions_record
      ON record_revisions (record_id, revision, dataset_revision);
  `,
  columns: {
    datasets: addable(datasets),
    records: addable(records),
    record_revisions: addable(record_revisions),
  },
  afterApply: prepareStaging,
}

/**
 * Turns `{ id: 'TEXT PRIMARY KEY', n: 'INTEGER' }` for `t` into `CREATE TABLE IF NOT EXISTS t (id
 * TEXT PRIMARY KEY, n INTEGER);`. Names and declarations go into the SQL as they are, so they must
 * be constants from the code.
 */
function createTable(name: string, columns: Columns): string {
  const declarations = Object.entries(columns).map(([column, declaration]) => `${column} ${declaration}`)
  return `CREATE TABLE IF NOT EXISTS ${name} (${declarations.join(', ')});`
}

/** Rows that are there already have nothing to put into an added column, so it must allow that. */
function addable({ id: _, ...columns }: Columns): Columns {
  // `id` is left out because SQLite can't add a primary key column. `TEXT NOT NULL` becomes
  // `TEXT`, but `TEXT NOT NULL DEFAULT 'saved'` stays whole: the pattern matches just at the end,
  // and the default fills the rows already there.
  return Object.fromEntries(
    Object.entries(columns).map(([name, declaration]) => [name, declaration.replace(/ NOT NULL$/, '')]),
  )
}
