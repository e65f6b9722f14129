/*
 * Brings the SQLite file that holds the works to the current schema when it is opened. The file's
 * user_version picks the path: 0 gets its tables at once, the current number gets a small
 * catch-up, and older files go through migrate one version at a time. A migration rebuilds the
 * tables whose definitions changed, creates the others, and then fills new tables from old rows,
 * all in one transaction. For version 3, the earlier revisions of a contract are worked out
 * backwards from the present one and the narrowings on record.
 */
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import {
  CONTINUOUS_WORK_SCHEMA_VERSION,
  TERMINAL_WORK_PHASES,
} from '../../../../contracts/work/workPhases.ts'
import { backUpOnce } from '../../../base/data/backUpOnce.ts'
import type { Database } from '../../../base/data/databases.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { Narrowing } from './records.ts'
import { assertNotNewer, COLUMNS, createTables, type RebuiltTable } from './schema.ts'

/** Opens a new file, or brings an older one up to date: wholly, or not at all. */
export function createSchema(database: Database): void {
  const version = database.pragma('user_version', { simple: true }) as number
  assertNotNewer(version)
  // createTables also runs for a file that is already current, so it has to cope with tables that
  // exist.
  if (version === CONTINUOUS_WORK_SCHEMA_VERSION) {
    createTables(database)
    takeOverRemovedWorkspaces(database)
    return
  }
  // SQLite reports 0 for a file that was never stamped. Tables and stamp are committed together,
  // so a crash in between leaves 0 and the next opening starts afresh.
  if (version === 0) {
    database
      .transaction(() => {
        createTables(database)
        database.pragma(`user_version = ${CONTINUOUS_WORK_SCHEMA_VERSION}`)
      })
      .immediate()
    return
  }
  // A file at version 1 takes both steps, one at version 2 just the second. Each step has its own
  // backup and commit: if the second fails, the file stays at 2 and goes on from there next time.
  if (version === 1) migrate(database, 2, ['cw_works', 'cw_outcomes'], addFirstAttempts)
  migrate(database, 3, ['cw_works', 'cw_attempts', 'cw_blockers'], addRevisionsAndBindings)
}

/** Earlier releases noted the names of removed workspaces, which others may have by now. */
function takeOverRemovedWorkspaces(database: Database): void {
  if (!hasTable(database, 'cw_removed_workspaces')) return
  // A work counts as out of place if it existed when its workspace was removed: with a removal on
  // day 5, a work from day 3 is marked, and one from day 7 belongs to a later workspace of the
  // same name. Dropping the table in the same transaction makes this happen once.
  database
    .transaction(() =>
      database.exec(`
        INSERT OR IGNORE INTO cw_works_out_of_place
          SELECT work_id FROM cw_works JOIN cw_removed_workspaces ON project_name = target_project_name
          WHERE removed_at >= created_at;
        DROP TABLE cw_removed_workspaces;
      `),
    )
    .immediate()
}

function migrate(
  database: Database,
  version: 2 | 3,
  rebuilt: RebuiltTable[],
  fill: (database: Database) => void,
): void {
  backUpOnce(database, `${database.name}.before-v${version}.bak`)
  // A table that others refer to can only be replaced while nobody looks.
  database.pragma('foreign_keys = OFF')
  try {
    database
      .transaction(() => {
        for (const table of rebuilt) if (hasTable(database, table)) rebuildTable(database, table)
        // Has to come after the rebuild, since dropping a table also drops its indexes, and before
        // fill, which writes into tables that an older file lacks.
        createTables(database)
        fill(database)
        const dangling = database.pragma('foreign_key_check') as unknown[]
        if (dangling.length > 0) {
          throw new Error(`foreign key check failed after migration (${dangling.length})`)
        }
        database.pragma(`user_version = ${version}`)
      })
      .immediate()
  } finally {
    // Reached after a commit and after a rollback alike, so the connection doesn't go on without
    // enforcement.
    database.pragma('foreign_keys = ON')
  }
}

const hasTable = (database: Database, table: string) =>
  database.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(table) !== undefined

/** What a table's rows say, in a number: a copy that lost something has another one. */
const WEIGHTS: Record<RebuiltTable, string> = {
  cw_works: 'length(work_id) + length(contract_json) + length(phase) + state_seq',
  cw_outcomes: 'length(outcome_id) + length(body_json) + length(kind)',
  cw_attempts: `length(work_id) + attempt_no + length(run_id) + length(trigger_kind) + length(coalesce(end_state, ''))`,
  cw_blockers: 'length(blocker_id) + length(kind) + length(gaps_json) + length(fingerprint)',
}

/** SQLite can't change the values that a column admits in place. */
function rebuildTable(database: Database, table: RebuiltTable): void {
  const copy = `${table}_rebuild`
  // Row count and summed weight as JSON text, so that two tables compare with ===; an empty one
  // gives [0,0]. A row whose weight is null would drop out of the sum, which is why WEIGHTS wraps
  // the nullable end_state in coalesce.
  const weigh = (name: string) =>
    JSON.stringify(
      database.prepare(`SELECT count(*), coalesce(sum(${WEIGHTS[table]}), 0) FROM ${name}`).raw().get(),
    )
  const before = weigh(table)
  // The names come from the old table, so columns that are new in COLUMNS take their defaults. A
  // column that COLUMNS no longer has would make the INSERT fail.
  const columns = database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table) as string[]
  // The row ids of outcomes are the numbers by which others refer to them.
  const copied = ['rowid', ...columns.map((column) => `"${column}"`)].join(', ')
  database.exec(`
    DROP TABLE IF EXISTS ${copy};
    CREATE TABLE ${copy} (${COLUMNS[table]});
    INSERT INTO ${copy} (${copied}) SELECT ${copied} FROM ${table};
  `)
  if (weigh(copy) !== before) throw new Error(`${table} migration verify failed`)
  // The old table is dropped before the copy takes its name. Renaming the old one out of the way
  // instead would make SQLite rewrite the references in other tables to follow it.
  database.exec(`DROP TABLE ${table}; ALTER TABLE ${copy} RENAME TO ${table};`)
}

const ENDED = TERMINAL_WORK_PHASES.map((phase) => `'${phase}'`).join(', ')

/**
 * Turns the run noted on a work into its attempt 1; a work without a run gets none. A queued work
 * yields an attempt without a start, a running one starts at the work's created_at, and a failed
 * one also gets finished_at as its end and 'failed' as its end state.
 */
function addFirstAttempts(database: Database): void {
  database.exec(`
    INSERT OR IGNORE INTO cw_attempts (
      work_id, attempt_no, trigger_kind, run_workspace_id, run_id, engine_run_id, provider_session_ref, session_mode,
      contract_revision, created_at, started_at, ended_at, end_state
    )
    SELECT
      work_id, 1, 'initial', run_workspace_id, run_id, engine_run_id, provider_session_ref,
      CASE WHEN provider_session_ref IS NOT NULL THEN 'new' END,
      contract_revision, created_at, CASE WHEN phase <> 'queued' THEN created_at END, finished_at,
      CASE WHEN phase IN (${ENDED}) THEN phase END
    FROM cw_works WHERE run_id IS NOT NULL
  `)
}

interface OldWork {
  work_id: string
  contract_json: string
  contract_hash: string
  contract_revision: number
}

function addRevisionsAndBindings(database: Database): void {
  const now = new Date().toISOString()
  const works = database
    .prepare<[], OldWork>('SELECT work_id, contract_json, contract_hash, contract_revision FROM cw_works')
    .all()
  const insert = database.prepare(`
    INSERT OR IGNORE INTO cw_revisions
      (work_id, revision, base_revision, kind, source, contract_json, contract_hash, diff_json, state, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  `)
  // A revision above the first is written as 'narrow' with the units it removed. The one whose
  // number the work carries becomes active, the earlier ones superseded.
  for (const work of works) {
    for (const { revision, base, contract, hash, removed } of revisionsOf(database, work)) {
      const isNarrower = removed.length > 0
      insert.run(
        ...[work.work_id, revision, base, isNarrower ? 'narrow' : 'initial'],
        ...[isNarrower ? 'scope_narrowing' : 'mivo_turn', contract, hash],
        isNarrower ? JSON.stringify({ changed: ['coverage'], coverage: { removed, added: [] } }) : '{}',
        revision === work.contract_revision ? 'active' : 'superseded',
        now,
      )
    }
  }
  // Needs the rows inserted above. Result and report belong to the work's present contract, so
  // just the active revision receives them.
  database.exec(`
    UPDATE cw_revisions SET
      (result_outcome_id, report_state, report_message_id, report_published_at, report_attempts, finished_at) = (
        SELECT
          result_outcome_id, report_state, report_message_id, report_published_at, report_attempts, finished_at
        FROM cw_works WHERE cw_works.work_id = cw_revisions.work_id
      )
    WHERE state = 'active';
    -- Nobody is told today of what was agreed long ago.
    UPDATE cw_revisions SET notice_message_id = 'revision:' || work_id || ':' || revision WHERE revision > 1;
  `)

  // An ended work leaves its conversations alone.
  database
    .prepare(`
      INSERT OR IGNORE INTO cw_session_bindings
      SELECT origin_conversation_id, origin_workspace_id, work_id, 'origin', phase NOT IN (${ENDED}), ?, ?
      FROM cw_works
    `)
    .run(now, now)
  // One row for each session of a work. The inner max is the session's last attempt, the window
  // max the last among the work's sessions: with session A in attempts 1 and 3 and B in attempt 2,
  // A has 3 = 3 and is active, B has 2 and isn't. Newest works come first, which the loop below
  // relies on.
  const sessions = database
    .prepare<[], { work_id: string; session: string; workspace_id: string; active: 0 | 1 }>(`
      SELECT work_id, cw_attempts.provider_session_ref AS session, target_workspace_id AS workspace_id,
        phase NOT IN (${ENDED}) AND max(attempt_no) = max(max(attempt_no)) OVER (PARTITION BY work_id) AS active
      FROM cw_attempts JOIN cw_works USING (work_id)
      WHERE cw_attempts.provider_session_ref IS NOT NULL
      GROUP BY work_id, session
      ORDER BY cw_works.created_at DESC
    `)
    .all()
  // One session may have served several works; the newest keeps it.
  const held = new Set<string>()
  const bind = database.prepare(`
    INSERT OR IGNORE INTO cw_session_bindings VALUES (?, ?, ?, 'execution', ?, ?, ?)
  `)
  for (const { session, workspace_id, work_id, active } of sessions) {
    // A session is held only by an active row, so a newer work that has ended doesn't take it from
    // an older one still under way. Rows that lose are still written, as inactive.
    const isActive = active === 1 && !held.has(session)
    if (isActive) held.add(session)
    bind.run(session, workspace_id, work_id, Number(isActive), now, now)
  }
}

interface OldRevision {
  revision: number
  base: number | null
  contract: string
  hash: string
  removed: string[]
}

/** Supplements that narrowed the scope tell how the contract was before, backwards from the present one. */
function revisionsOf(database: Database, work: OldWork): OldRevision[] {
  const narrowings = database
    .prepare(`SELECT body_json FROM cw_outcomes WHERE work_id = ? AND kind = 'supplement' ORDER BY rowid`)
    .pluck()
    .all(work.work_id)
    .map((body) => narrowingOf(parseJson(body as string)))
    .filter((narrowing) => narrowing !== null)
  const found: OldRevision[] = []
  let present = { revision: work.contract_revision, contract: work.contract_json, hash: work.contract_hash }
  for (;;) {
    // Asking for a smaller previousRevision makes the number fall with each round, so stored rows
    // that point at themselves or in a circle can't keep the loop going.
    const step = narrowings.find(
      ({ revision, previousRevision }) => revision === present.revision && previousRevision < revision,
    )
    const { revision, contract, hash } = present
    if (!step) return [...found, { revision, base: null, contract, hash, removed: [] }].reverse()
    found.push({ revision, base: step.previousRevision, contract, hash, removed: step.excludedUnits })
    // The hash is taken from the record and not computed anew: widen appends the units at the end,
    // so the text may differ from what was once hashed.
    present = {
      revision: step.previousRevision,
      contract: widen(contract, step.excludedUnits),
      hash: step.previousContractHash,
    }
  }
}

function narrowingOf(body: unknown): Narrowing | null {
  const narrowing = isJsonObject(body) ? body.narrowing : null
  if (!isJsonObject(narrowing)) return null
  const { revision, previousRevision, previousContractHash, excludedUnits } = narrowing
  const isWhole =
    typeof revision === 'number' &&
    typeof previousRevision === 'number' &&
    typeof previousContractHash === 'string' &&
    Array.isArray(excludedUnits)
  return isWhole ? (narrowing as unknown as Narrowing) : null
}

/**
 * A contract that can't be parsed or has no coverage comes back as the same text.
 */
function widen(contract: string, units: string[]): string {
  const parsed = parseJson(contract) as WorkContract | undefined
  if (!parsed?.coverage) return contract
  return JSON.stringify({
    ...parsed,
    coverage: { ...parsed.coverage, expectedUnits: [...parsed.coverage.expectedUnits, ...units] },
  })
}
