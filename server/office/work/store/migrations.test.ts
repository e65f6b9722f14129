/*
 * Checks what happens to the file of the works when the store opens it: older files are brought up
 * to date, newer or damaged ones stay as they are, and the finished schema refuses impossible
 * rows. The tests write a file by hand with `leaveFile`, or change one through the database, and
 * then ask the store, whose next call opens and migrates it. All helpers work on the shared
 * `fixture`, so each test has to create it first; it is ended after each test.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, expect, test } from 'vitest'
import { createTestStore, scope } from './testStore.ts'

let fixture: ReturnType<typeof createTestStore>
afterEach(() => fixture.env.end())

/** The first release knew neither attempts nor blockers; the second one no revisions. */
const FIRST = `
  CREATE TABLE cw_works (
    work_id TEXT PRIMARY KEY NOT NULL, local_epoch TEXT NOT NULL, owner_user_id TEXT NOT NULL,
    origin_workspace_id TEXT NOT NULL, origin_conversation_id TEXT NOT NULL, origin_request_ref TEXT NOT NULL,
    origin_aliases_json TEXT NOT NULL DEFAULT '[]', request_fingerprint TEXT NOT NULL, title TEXT NOT NULL,
    target_workspace_id TEXT NOT NULL, target_project_name TEXT NOT NULL, executor_kind TEXT NOT NULL,
    employee_id TEXT, approval_preset TEXT NOT NULL, contract_revision INTEGER NOT NULL DEFAULT 1,
    contract_json TEXT NOT NULL, contract_hash TEXT NOT NULL, related_work_id TEXT, routing_id TEXT,
    phase TEXT NOT NULL CHECK (phase IN ('queued', 'running', 'finalizing', 'succeeded', 'waiting_input')),
    state_seq INTEGER NOT NULL DEFAULT 1, run_workspace_id TEXT, run_id TEXT, engine_run_id TEXT,
    provider_session_ref TEXT, cancel_requested_at TEXT, cancel_source TEXT, result_outcome_id TEXT,
    report_state TEXT NOT NULL DEFAULT 'none', report_message_id TEXT, report_published_at TEXT,
    report_attempts INTEGER NOT NULL DEFAULT 0, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
    finished_at TEXT, UNIQUE (local_epoch, owner_user_id, origin_request_ref)
  );
  CREATE TABLE cw_outcomes (
    outcome_id TEXT PRIMARY KEY NOT NULL, work_id TEXT NOT NULL REFERENCES cw_works (work_id), run_id TEXT,
    contract_hash TEXT, kind TEXT NOT NULL CHECK (kind IN ('submission', 'result')), body_json TEXT NOT NULL,
    content_hash TEXT NOT NULL, created_at TEXT NOT NULL
  );
  CREATE TRIGGER cw_outcomes_no_delete BEFORE DELETE ON cw_outcomes
  BEGIN SELECT RAISE(ABORT, 'append-only'); END;
`
/**
 * Builds on the first schema, and widens the CHECK of the outcomes so that supplements can be
 * stored.
 */
const SECOND = `
  ${FIRST.replace(`('submission', 'result')`, `('submission', 'supplement', 'result')`)}
  ALTER TABLE cw_works ADD COLUMN current_attempt_no INTEGER NOT NULL DEFAULT 1;
  ALTER TABLE cw_works ADD COLUMN waiting_since TEXT;
  ALTER TABLE cw_outcomes ADD COLUMN attempt_no INTEGER;
  CREATE TABLE cw_attempts (
    work_id TEXT NOT NULL REFERENCES cw_works (work_id), attempt_no INTEGER NOT NULL, trigger_kind TEXT NOT NULL,
    run_workspace_id TEXT NOT NULL, run_id TEXT NOT NULL, engine_run_id TEXT, provider_session_ref TEXT,
    session_mode TEXT, supplement_cursor INTEGER, contract_revision INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL, started_at TEXT, ended_at TEXT, end_state TEXT, PRIMARY KEY (work_id, attempt_no)
  );
`

/**
 * One fixed time for all rows, so that a migration that put in its own time would be noticed.
 */
const AT = '2026-05-01T00:00:00.000Z'

/** Writes a file as an earlier release has left it, where the store looks for it. */
function leaveFile(version: number, schema: string, fill: (database: Sqlite.Database) => void): void {
  // The store must let go of the file first, so that its next call opens it anew and looks at the
  // version.
  fixture.env.databases.close(fixture.file)
  for (const name of readdirSync(dirname(fixture.file))) {
    // Emptied files count as new to SQLite, and a leftover write-ahead log has nothing left to
    // replay into the file written below.
    if (name.startsWith('continuous-work')) writeFileSync(`${dirname(fixture.file)}/${name}`, '')
  }
  // Opened directly and not through the environment, since the store's own way in would create the
  // present schema.
  const database = new Sqlite(fixture.file)
  database.exec(schema)
  fill(database)
  // This number in the head of the file is what the store reads before it opens it, and it tells
  // which release the file stems from.
  database.pragma(`user_version = ${version}`)
  database.close()
}

function insert(database: Sqlite.Database, table: string, row: Record<string, unknown>): void {
  // The keys serve both as columns and as names of the parameters. Columns that are not given get
  // their default or NULL.
  const columns = Object.keys(row)
  const values = columns.map((column) => `@${column}`)
  database.prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values.join(', ')})`).run(row)
}

/**
 * `phase` is missing and may not be NULL, so each caller has to give it. `state_seq` is 4 and not
 * the default 1, which shows whether a migration keeps the value.
 */
const oldWork = (id: string, row: Record<string, unknown> = {}) => ({
  work_id: id,
  local_epoch: scope.localEpoch,
  owner_user_id: scope.ownerUserId,
  origin_workspace_id: 'mivo',
  origin_conversation_id: 'origin-1',
  origin_request_ref: id,
  request_fingerprint: 'f',
  title: '周汇总',
  target_workspace_id: 'finance',
  target_project_name: 'p-finance',
  executor_kind: 'workspace',
  approval_preset: 'auto',
  contract_json: '{"goal":"周汇总","inputRefs":[]}',
  contract_hash: 'h1',
  state_seq: 4,
  run_workspace_id: 'finance',
  run_id: `run-${id}`,
  created_at: AT,
  updated_at: AT,
  ...row,
})

test('a file of the first release keeps every value and gets attempts, revisions and bindings', () => {
  fixture = createTestStore()
  leaveFile(1, FIRST, (database) => {
    // The old file has no table of attempts, so the attempt and its session can only come from
    // these columns of the work.
    insert(database, 'cw_works', oldWork('w1', { phase: 'running', provider_session_ref: 'session-1' }))
    const published = { report_state: 'published', report_message_id: 'm-1', result_outcome_id: 'o2' }
    insert(database, 'cw_works', oldWork('w2', { phase: 'succeeded', finished_at: AT, ...published }))
    for (const id of ['o1', 'o2']) {
      const outcome = { outcome_id: id, work_id: 'w2', kind: 'result', body_json: '{}', content_hash: 'c' }
      insert(database, 'cw_outcomes', { ...outcome, created_at: AT })
    }
  })
  const { store, file, env } = fixture
  // The old table has no column for where a report goes; the expected target is the conversation
  // in which the work was asked for.
  expect(store.getWorkForHost('w1')).toMatchObject({
    phase: 'running',
    stateSeq: 4,
    originKind: 'mivo',
    updatedAt: AT,
    reportTo: { workspaceId: 'mivo', conversationId: 'origin-1' },
  })
  expect(store.listAttempts('w1')).toMatchObject([{ trigger: 'initial', sessionMode: 'new', endState: null }])
  // End and time of the attempt are derived from the phase and `finished_at` of the work.
  expect(store.listAttempts('w2')).toMatchObject([{ endState: 'succeeded', endedAt: AT }])
  // Found only if the migration has turned `provider_session_ref` into a binding for execution.
  expect(store.findActiveWorkBySessionForHost(['session-1'])?.workId).toBe('w1')
  expect(store.getRevision('w2', 1)).toMatchObject({
    kind: 'initial',
    state: 'active',
    resultOutcomeId: 'o2',
    report: { state: 'published', messageId: 'm-1' },
  })
  // Both outcomes have the same time, yet each needs a number of its own.
  expect(store.listOutcomes('w2').map(({ seq }) => seq)).toEqual([1, 2])
  // Bringing a file up to date must not leave notices waiting to be sent.
  expect(store.listRevisionsNeedingNoticeForHost()).toEqual([])

  // Phases that the old file did not admit are there, and what is written for good is guarded again.
  store.requestCancel(scope, 'w1', { source: 'user_button' })
  // The trigger must still stand after the migration, and its refusal leaves the outcomes in
  // place.
  expect(() => env.databases.open(file).exec('DELETE FROM cw_outcomes')).toThrow('append-only')
  expect(env.databases.open(file).pragma('foreign_keys', { simple: true })).toBe(1)
})

test('a narrowed work gets its agreements back, and a step that fails can be tried again', () => {
  fixture = createTestStore()
  const { store, file, env } = fixture
  // What the old release noted when a unit was dropped. Together with the present contract it is
  // all there is to rebuild the first agreement from.
  const narrowing = {
    revision: 2,
    previousRevision: 1,
    previousContractHash: 'h0',
    excludedUnits: ['市场部'],
  }
  const contractOf = (...expectedUnits: string[]) => ({ goal: '周汇总', coverage: { expectedUnits } })
  leaveFile(2, SECOND, (database) => {
    const contract = { contract_json: JSON.stringify(contractOf('财务部')), contract_revision: 2 }
    insert(
      database,
      'cw_works',
      oldWork('w1', { phase: 'waiting_input', current_attempt_no: 2, ...contract }),
    )
    // `entries()` counts from 0: attempt 1 gets run `r0` and `session-1`, attempt 2 gets `r1` and
    // `session-2`. The second is the current one, as `current_attempt_no` says.
    for (const [attempt_no, session] of ['session-1', 'session-2'].entries()) {
      const run = { run_workspace_id: 'finance', run_id: `r${attempt_no}`, provider_session_ref: session }
      const attempt = { work_id: 'w1', attempt_no: attempt_no + 1, trigger_kind: 'initial', created_at: AT }
      insert(database, 'cw_attempts', { ...attempt, ...run })
    }
    const body = { body_json: JSON.stringify({ narrowing }), content_hash: 'c', created_at: AT }
    insert(database, 'cw_outcomes', { outcome_id: 'o1', work_id: 'w1', kind: 'supplement', ...body })
    // An attempt of a work that is gone.
    database.pragma('foreign_keys = OFF')
    // The row points to no work, which is possible only with the foreign keys switched off, and
    // makes the check after the migration fail.
    insert(database, 'cw_attempts', {
      work_id: 'lost',
      attempt_no: 1,
      trigger_kind: 'initial',
      run_workspace_id: 'x',
      run_id: 'x',
      created_at: AT,
    })
  })
  expect(() => store.getWorkForHost('w1')).toThrow('打不开')
  expect(env.logged.join()).toContain('foreign key check failed after migration (1)')
  // The copy exists already after the failed try, and is kept here to compare it after the second.
  const backup = readFileSync(`${file}.before-v3.bak`)
  const database = new Sqlite(file)
  // Still 2: the failed step was undone as a whole, otherwise the next try would start from a
  // half-changed file.
  expect(database.pragma('user_version', { simple: true })).toBe(2)
  database.exec(`DELETE FROM cw_attempts WHERE work_id = 'lost'`)
  database.close()

  // The same store succeeds now, so an earlier failure is not remembered as final.
  expect(store.getWorkForHost('w1')).toMatchObject({ phase: 'waiting_input', stateSeq: 4 })
  // The lost attempt has been deleted meanwhile, so a copy made again would differ from the first
  // one.
  expect(readFileSync(`${file}.before-v3.bak`)).toEqual(backup)
  // The first contract is the present one with the excluded unit put back: 财务部 remains, 市场部 is
  // added again. Its hash `h0` comes from the note, while `h1` stays with the narrowed one.
  expect(store.listRevisions('w1')).toMatchObject([
    { kind: 'initial', state: 'superseded', contractHash: 'h0', contract: contractOf('财务部', '市场部') },
    { kind: 'narrow', state: 'active', contractHash: 'h1', diff: { coverage: { removed: ['市场部'] } } },
  ])
  expect(store.getActiveExecutionSession('w1')).toBe('session-2')
  // The session of the first attempt no longer holds the work, but still leads to it.
  expect(store.findActiveWorkBySessionForHost(['session-1'])?.workId).toBe('w1')
})

test('works of workspaces that an earlier release has removed stay without one', () => {
  fixture = createTestStore()
  const { accept, file, env } = fixture
  const works = [accept(), accept()]
  const database = env.databases.open(file)
  // The removal is dated 2098, between the two works: the first was accepted before it, the second
  // is moved to 2099 and so comes after it.
  database.exec(`
    CREATE TABLE cw_removed_workspaces (project_name TEXT PRIMARY KEY NOT NULL, removed_at TEXT NOT NULL);
    UPDATE cw_works SET created_at = '2099-01-01' WHERE work_id = '${works[1]!.workId}';
    INSERT INTO cw_removed_workspaces SELECT target_project_name, '2098-01-01' FROM cw_works LIMIT 1;
  `)
  // Only a fresh opening runs the schema steps that take over the old table.
  env.databases.close(file)
  // The other one was accepted for the next workspace of that name.
  expect(fixture.store.getWorkForHost(works[0]!.workId)).not.toBeNull()
  const noted = env.databases.open(file).prepare('SELECT work_id FROM cw_works_out_of_place').pluck()
  expect(noted.all()).toEqual([works[0]!.workId])
})

test('the file of a newer program, or a damaged one, is left alone', () => {
  fixture = createTestStore()
  const { store, file } = fixture
  const hash = () => createHash('sha256').update(readFileSync(file)).digest('hex')
  leaveFile(4, 'CREATE TABLE cw_works (something TEXT)', () => {})
  const before = hash()
  expect(() => store.getWorkForHost('w1')).toThrow(
    expect.objectContaining({ code: 'WORK_TARGET_UNAVAILABLE' }),
  )
  expect(hash()).toBe(before)
  // Changes could also stand in the write-ahead log without touching the main file, so that one
  // must be absent or empty.
  expect(existsSync(`${file}-wal`) && readFileSync(`${file}-wal`).length > 0).toBe(false)

  // Longer than the 64 bytes that the store reads of the head. Without the SQLite mark its version
  // counts as 0, so it passes the check for newer files and fails only on opening.
  writeFileSync(file, 'no database, whatever the name says, and long enough to have a head of its own')
  const damaged = hash()
  // Drops the complaint about the newer file, so that exactly one entry is expected below for
  // three looks.
  fixture.env.logged.length = 0
  // Whoever looks every two seconds would fill the log.
  for (let look = 0; look < 3; look++) expect(() => store.getWorkForHost('w1')).toThrow('打不开')
  expect(hash()).toBe(damaged)
  expect(fixture.env.logged).toEqual([expect.stringContaining('The works cannot be read')])
})

test('the database itself refuses what no work can be', () => {
  fixture = createTestStore()
  const { store, accept, file, env } = fixture
  const { workId } = accept()
  // A trigger for each row stays silent on an empty table, so there must be an outcome and a
  // routing before the updates below can be refused.
  store.supplyWork({ workId, scope, source: 'mivo_turn', body: { material: true, items: [] } })
  store.insertRouting({ scope, originConversationId: 'c', originRequestRef: 'r' })
  const database = env.databases.open(file)
  for (const sql of [
    `UPDATE cw_outcomes SET body_json = '{}'`,
    `UPDATE cw_routing SET candidates_json = '[]'`,
    `UPDATE cw_revisions SET contract_json = '{}'`,
  ]) {
    expect(() => database.exec(sql)).toThrow('append-only')
  }
  // Each statement changes a single column, so the others no longer fit it, or, with `x`, sets a
  // phase that does not exist.
  for (const change of [
    `employee_id = 'emp-1'`,
    `executor_kind = 'employee'`,
    `run_id = 'run'`,
    `phase = 'x'`,
  ]) {
    expect(() => database.exec(`UPDATE cw_works SET ${change}`)).toThrow('CHECK')
  }
})
