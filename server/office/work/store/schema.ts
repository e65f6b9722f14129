/*
 * Holds the SQLite schema of the work store as text and creates it. The value lists of the
 * contracts are written into CHECK constraints, so the database refuses a phase or kind that the
 * code doesn't know. `createTables` runs the tables in `COLUMNS` first, then the remaining tables,
 * the indexes and the triggers that keep some tables append-only. It can run again on a file that
 * already has them. `assertNotNewer` is a separate step that a caller has to take itself, before
 * anything is written.
 */
import { REPORT_STATES } from '../../../../contracts/work/reportStates.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import {
  CONTINUOUS_WORK_SCHEMA_VERSION,
  TERMINAL_WORK_PHASES,
  WORK_PHASES,
} from '../../../../contracts/work/workPhases.ts'
import {
  ATTEMPT_TRIGGERS,
  BLOCKER_KINDS,
  EXECUTOR_KINDS,
  ORIGIN_KINDS,
  OUTCOME_KINDS,
  STOP_REASONS,
} from '../../../../contracts/work/workVocabulary.ts'
import type { Database } from '../../../base/data/databases.ts'

/**
 * For `kind` and the values a and b this gives `CHECK (kind IN ('a', 'b'))`. The values are quoted
 * but not escaped, so none may contain an apostrophe. SQLite stores the finished text with the
 * table: a value added to a list later is still refused by a table that exists already, until that
 * table is rebuilt. A CHECK lets NULL through, which is why the columns that use this are NOT NULL
 * as well.
 */
const isOneOf = (column: string, values: readonly string[]) =>
  `CHECK (${column} IN (${values.map((value) => `'${value}'`).join(', ')}))`

/** The tables whose lists of values have changed between versions, and are written anew then. */
export const COLUMNS = {
  cw_works: `
    work_id TEXT PRIMARY KEY NOT NULL,
    local_epoch TEXT NOT NULL,
    owner_user_id TEXT NOT NULL,
    origin_workspace_id TEXT NOT NULL,
    origin_conversation_id TEXT NOT NULL,
    origin_request_ref TEXT NOT NULL,
    origin_aliases_json TEXT NOT NULL DEFAULT '[]',
    request_fingerprint TEXT NOT NULL,
    title TEXT NOT NULL,
    target_workspace_id TEXT NOT NULL,
    target_project_name TEXT NOT NULL,
    executor_kind TEXT NOT NULL ${isOneOf('executor_kind', EXECUTOR_KINDS)},
    employee_id TEXT,
    approval_preset TEXT NOT NULL,
    contract_revision INTEGER NOT NULL DEFAULT 1 CHECK (contract_revision >= 1),
    contract_json TEXT NOT NULL,
    contract_hash TEXT NOT NULL,
    related_work_id TEXT,
    routing_id TEXT,
    phase TEXT NOT NULL ${isOneOf('phase', WORK_PHASES)},
    state_seq INTEGER NOT NULL DEFAULT 1 CHECK (state_seq >= 1),
    run_workspace_id TEXT,
    run_id TEXT,
    engine_run_id TEXT,
    provider_session_ref TEXT,
    cancel_requested_at TEXT,
    cancel_source TEXT,
    result_outcome_id TEXT,
    report_state TEXT NOT NULL DEFAULT 'none' ${isOneOf('report_state', REPORT_STATES)},
    report_message_id TEXT,
    report_published_at TEXT,
    report_attempts INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    finished_at TEXT,
    current_attempt_no INTEGER NOT NULL DEFAULT 1 CHECK (current_attempt_no >= 1),
    waiting_since TEXT,
    origin_kind TEXT NOT NULL DEFAULT 'mivo' ${isOneOf('origin_kind', ORIGIN_KINDS)},
    report_workspace_id TEXT,
    report_conversation_id TEXT,
    pending_revision INTEGER,
    stop_reason TEXT CHECK (stop_reason IS NULL OR stop_reason IN (${STOP_REASONS.map((reason) => `'${reason}'`).join(', ')})),
    prior_deliveries_json TEXT,
    CHECK (
      executor_kind = 'employee' AND employee_id IS NOT NULL AND trim(employee_id) <> ''
      OR executor_kind = 'workspace' AND employee_id IS NULL
    ),
    CHECK ((run_id IS NULL) = (run_workspace_id IS NULL)),
    UNIQUE (local_epoch, owner_user_id, origin_request_ref)
  `,
  cw_attempts: `
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    attempt_no INTEGER NOT NULL CHECK (attempt_no >= 1),
    trigger_kind TEXT NOT NULL ${isOneOf('trigger_kind', ATTEMPT_TRIGGERS)},
    run_workspace_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    engine_run_id TEXT,
    provider_session_ref TEXT,
    session_mode TEXT,
    supplement_cursor INTEGER,
    contract_revision INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    started_at TEXT,
    ended_at TEXT,
    end_state TEXT,
    PRIMARY KEY (work_id, attempt_no)
  `,
  cw_outcomes: `
    outcome_id TEXT PRIMARY KEY NOT NULL,
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    run_id TEXT,
    contract_hash TEXT,
    kind TEXT NOT NULL ${isOneOf('kind', OUTCOME_KINDS)},
    body_json TEXT NOT NULL,
    content_hash TEXT NOT NULL,
    attempt_no INTEGER,
    created_at TEXT NOT NULL
  `,
  cw_blockers: `
    blocker_id TEXT PRIMARY KEY NOT NULL,
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    attempt_no INTEGER,
    kind TEXT NOT NULL ${isOneOf('kind', BLOCKER_KINDS)},
    gaps_json TEXT NOT NULL DEFAULT '[]',
    completed_scope_json TEXT NOT NULL DEFAULT '{}',
    resolvable_by_json TEXT NOT NULL DEFAULT '[]',
    reason_json TEXT NOT NULL DEFAULT '{}',
    fingerprint TEXT NOT NULL,
    supplement_baseline INTEGER,
    state TEXT NOT NULL DEFAULT 'open',
    card_state TEXT NOT NULL DEFAULT 'pending',
    card_message_id TEXT,
    card_published_at TEXT,
    expires_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    closed_at TEXT
  `,
} as const

/**
 * Follows the keys of `COLUMNS`, so a table added there becomes a valid name here without further
 * work.
 */
export type RebuiltTable = keyof typeof COLUMNS

/**
 * Columns such as `kind`, `source`, `role` and `state` have no list of values here, so a new value
 * needs no rebuild, but a misspelt one isn't caught by the database either. Revisions, session
 * bindings and inputs refer to cw_works, which SQLite enforces only while foreign keys are
 * switched on for the connection. The `work_id` of drafts and routing decisions may be null and
 * has no such reference. The key of cw_session_bindings includes the role, so one conversation can
 * be both origin and place of execution for the same work.
 */
const OTHER_TABLES = `
  CREATE TABLE IF NOT EXISTS cw_revisions (
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    revision INTEGER NOT NULL CHECK (revision >= 1),
    base_revision INTEGER,
    kind TEXT NOT NULL,
    source TEXT NOT NULL,
    contract_json TEXT NOT NULL,
    contract_hash TEXT NOT NULL,
    user_quote TEXT,
    quote_message_ref TEXT,
    diff_json TEXT NOT NULL DEFAULT '{}',
    state TEXT NOT NULL DEFAULT 'active',
    result_outcome_id TEXT,
    report_state TEXT NOT NULL DEFAULT 'none',
    report_message_id TEXT,
    report_published_at TEXT,
    report_attempts INTEGER NOT NULL DEFAULT 0,
    finished_at TEXT,
    notice_message_id TEXT,
    created_at TEXT NOT NULL,
    PRIMARY KEY (work_id, revision)
  );
  CREATE TABLE IF NOT EXISTS cw_session_bindings (
    conversation_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    role TEXT NOT NULL,
    active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (conversation_id, work_id, role)
  );
  CREATE TABLE IF NOT EXISTS cw_inputs (
    work_id TEXT NOT NULL REFERENCES cw_works (work_id),
    input_key TEXT NOT NULL,
    kind TEXT NOT NULL,
    dataset_id TEXT,
    dataset_revision INTEGER,
    record_id TEXT,
    record_revision INTEGER,
    path TEXT,
    accepted_fingerprint TEXT,
    final_fingerprint TEXT,
    final_check TEXT,
    checked_at TEXT,
    PRIMARY KEY (work_id, input_key)
  );
  CREATE TABLE IF NOT EXISTS cw_handoff_drafts (
    draft_id TEXT PRIMARY KEY NOT NULL,
    local_epoch TEXT NOT NULL,
    owner_user_id TEXT NOT NULL,
    takeover_id TEXT NOT NULL,
    request_ref TEXT NOT NULL,
    source_workspace_id TEXT NOT NULL,
    source_conversation_id TEXT NOT NULL,
    target_workspace_id TEXT NOT NULL,
    executor_json TEXT NOT NULL DEFAULT '{"kind":"workspace"}',
    contract_json TEXT NOT NULL,
    routing_id TEXT NOT NULL,
    evidence_refs_json TEXT NOT NULL DEFAULT '[]',
    materials_json TEXT NOT NULL DEFAULT '[]',
    user_choice INTEGER NOT NULL DEFAULT 0,
    state TEXT NOT NULL DEFAULT 'awaiting_confirm',
    card_message_id TEXT,
    work_id TEXT,
    expires_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS cw_routing (
    routing_id TEXT PRIMARY KEY NOT NULL,
    local_epoch TEXT NOT NULL,
    owner_user_id TEXT NOT NULL,
    origin_conversation_id TEXT NOT NULL,
    origin_request_ref TEXT NOT NULL,
    candidates_json TEXT NOT NULL DEFAULT '[]',
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS cw_routing_decisions (
    decision_id TEXT PRIMARY KEY NOT NULL,
    routing_id TEXT NOT NULL,
    result TEXT NOT NULL,
    chosen_workspace_id TEXT,
    evidence_refs_json TEXT NOT NULL DEFAULT '[]',
    satisfying_json TEXT NOT NULL DEFAULT '[]',
    clarified INTEGER NOT NULL DEFAULT 0,
    user_choice INTEGER NOT NULL DEFAULT 0,
    user_correction TEXT,
    error_code TEXT,
    work_id TEXT,
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS cw_works_out_of_place (
    work_id TEXT PRIMARY KEY NOT NULL
  );
  CREATE TABLE IF NOT EXISTS cw_card_summaries (
    facts_hash TEXT PRIMARY KEY NOT NULL,
    workspace_id TEXT NOT NULL,
    summary TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
`

/** As queries write it, too: the index of unfinished works is only used for these very words. */
export const UNFINISHED = `phase NOT IN (${TERMINAL_WORK_PHASES.map((phase) => `'${phase}'`).join(', ')})`

/** Nobody is told of the agreement with which a delegated work begins. */
export const MAY_NEED_NOTICE = `notice_message_id IS NULL AND (revision > 1 OR source = 'room_takeover')`

/**
 * The partial indexes hold just the rows that match their WHERE, and SQLite uses them only for
 * queries whose conditions imply it. `cw_one_work_for_an_active_session` is a rule and not a
 * matter of speed: a second active execution binding for a conversation fails with a unique
 * constraint error, which `activateExecution` catches to learn that the conversation is taken.
 * Inactive bindings and origin bindings fall outside it. `IF NOT EXISTS` compares names alone, so
 * an index whose definition changes needs a new name or has to be dropped first.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS cw_works_by_owner ON cw_works (local_epoch, owner_user_id, created_at);
  CREATE INDEX IF NOT EXISTS cw_works_unfinished ON cw_works (local_epoch, owner_user_id, created_at)
    WHERE ${UNFINISHED};
  CREATE INDEX IF NOT EXISTS cw_works_by_phase ON cw_works (phase, created_at);
  CREATE INDEX IF NOT EXISTS cw_works_by_report ON cw_works (report_state, updated_at);
  CREATE INDEX IF NOT EXISTS cw_works_by_change ON cw_works (updated_at);
  CREATE INDEX IF NOT EXISTS cw_works_by_run ON cw_works (run_id);
  CREATE INDEX IF NOT EXISTS cw_attempts_by_run ON cw_attempts (run_id);
  CREATE INDEX IF NOT EXISTS cw_works_by_origin ON cw_works (origin_conversation_id, created_at);
  CREATE INDEX IF NOT EXISTS cw_works_by_report_place ON cw_works (report_conversation_id, created_at);
  CREATE INDEX IF NOT EXISTS cw_works_by_target ON cw_works (target_workspace_id);
  CREATE INDEX IF NOT EXISTS cw_works_with_pending_revision ON cw_works (pending_revision)
    WHERE pending_revision IS NOT NULL;
  CREATE INDEX IF NOT EXISTS cw_outcomes_by_work ON cw_outcomes (work_id, kind);
  CREATE INDEX IF NOT EXISTS cw_blockers_by_work ON cw_blockers (work_id);
  CREATE INDEX IF NOT EXISTS cw_blockers_open ON cw_blockers (card_state) WHERE state = 'open';
  CREATE INDEX IF NOT EXISTS cw_revisions_by_report ON cw_revisions (report_state);
  CREATE INDEX IF NOT EXISTS cw_revisions_without_notice ON cw_revisions (created_at)
    WHERE ${MAY_NEED_NOTICE};
  CREATE INDEX IF NOT EXISTS cw_session_bindings_by_work ON cw_session_bindings (work_id, role);
  CREATE UNIQUE INDEX IF NOT EXISTS cw_one_work_for_an_active_session ON cw_session_bindings (conversation_id)
    WHERE role = 'execution' AND active = 1;
  CREATE INDEX IF NOT EXISTS cw_handoff_drafts_by_takeover ON cw_handoff_drafts (takeover_id);
  CREATE INDEX IF NOT EXISTS cw_handoff_drafts_by_state ON cw_handoff_drafts (state, expires_at);
  CREATE INDEX IF NOT EXISTS cw_routing_decisions_by_routing ON cw_routing_decisions (routing_id);
`

/**
 * The name takes the first word of the change: 'UPDATE OF work_id, …' on cw_revisions becomes
 * `cw_revisions_no_update`. Two refusals of the same verb on one table would therefore share a
 * name, and `IF NOT EXISTS` would silently skip the second. `RAISE(ABORT)` undoes the statement
 * that fired it and leaves an open transaction open.
 */
const refuse = (change: string, table: string) => `
  CREATE TRIGGER IF NOT EXISTS ${table}_no_${change.split(' ')[0]!.toLowerCase()} BEFORE ${change} ON ${table}
  BEGIN SELECT RAISE(ABORT, '${table} is append-only'); END;
`

/**
 * Outcomes and routing decisions can be neither changed nor deleted. Routings can't be changed,
 * but deleting them isn't refused. Of a revision just the identity and the contract are fixed,
 * since its state, report and notice go on changing. `UPDATE OF` fires when a listed column is
 * named in SET, even if its value stays the same, so updates of a revision must leave these
 * columns out. Dropping a table takes its triggers and indexes along; after a rebuild of
 * cw_outcomes they have to be created again.
 */
const GUARDS = [
  refuse('UPDATE', 'cw_outcomes'),
  refuse('DELETE', 'cw_outcomes'),
  refuse('UPDATE', 'cw_routing_decisions'),
  refuse('DELETE', 'cw_routing_decisions'),
  refuse('UPDATE', 'cw_routing'),
  refuse('UPDATE OF work_id, revision, contract_json, contract_hash', 'cw_revisions'),
].join('')

/** Creates whatever is missing, and changes nothing that is there. */
export function createTables(database: Database): void {
  // The existence check looks at the name and not at the columns. An older cw_works without
  // `pending_revision` would stay as it is, and the index on that column would then fail below;
  // columns have to be added to an older file before this runs.
  for (const [table, columns] of Object.entries(COLUMNS)) {
    database.exec(`CREATE TABLE IF NOT EXISTS ${table} (${columns})`)
  }
  // Indexes and triggers name their tables, so they come last. No transaction is opened here: if
  // one statement fails, what was created before it stays unless the caller has opened one, and a
  // second run carries on from there.
  database.exec(OTHER_TABLES + INDEXES + GUARDS)
}

/** A newer program has written the file and may rely on what this one doesn't know. */
export function assertNotNewer(version: number): void {
  // An equal or older version passes; bringing an older file up to date is left to the caller. If
  // the program's version were 5, then 4 and 5 would return and 6 would throw.
  if (version <= CONTINUOUS_WORK_SCHEMA_VERSION) return
  // The message tells the user that newer records can't be used by this version and haven't been
  // altered. That holds only if the check runs before `createTables` and other writes to the file.
  // The version found goes along as a detail of the error.
  throw new WorkError(
    'WORK_TARGET_UNAVAILABLE',
    '委托工作的记录是更新的版本写下的，这个版本不能用它，也没有改动它。其他功能不受影响。',
    { version },
  )
}
