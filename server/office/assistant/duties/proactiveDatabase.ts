import { statSync } from 'node:fs'
import { join } from 'node:path'
import { createRetry } from '../../../base/async/createRetry.ts'
import { addMissingColumns, type Database } from '../../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'

/** What the assistant knows of the things that it looks after by itself. */
export interface ProactiveDatabase {
  readonly file: string
  open(): Database
  prepare: Prepare
  /** All of it is written, or nothing. Within another one it is a part of that. */
  inTransaction<T>(work: () => T): T
  /** For whoever deletes something else: a file that nobody can read keeps nobody from that. */
  forget(work: () => void): void
}

export function createProactiveDatabase(env: Environment): ProactiveDatabase {
  const { databases, log, paths } = env
  const file = join(paths.getSorvaneDir(), 'proactive.db')
  const open = () => databases.open(file, createSchema)
  /** On a full disk it can't even be opened, and deleting something is what makes room. */
  let waiting: (() => void)[] = []
  const forgetLater = createRetry(env, 'let the duties forget what was deleted', async () => {
    const works = waiting
    waiting = []
    works.forEach(forget)
  })

  function forget(work: () => void): void {
    // Without an organisation there is none, and on a full disk an empty one.
    if (!statSync(file, { throwIfNoEntry: false })?.size) return
    try {
      open().transaction(work)()
    } catch (error) {
      const code = codeOf(error) ?? ''
      if (/^SQLITE_(?:FULL|IOERR)/.test(code)) {
        waiting.push(work)
        forgetLater()
        return
      }
      if (!/^SQLITE_(?:NOTADB|CORRUPT)/.test(code)) throw error
      log.warn('[MivoEvents] The duties are damaged, and have forgotten nothing:', messageOf(error))
    }
  }

  return {
    file,
    open,
    forget,
    prepare: prepareOnce(open),
    inTransaction: (work) => open().transaction(work)(),
  }
}

/** Rows of the first release have no duty yet, and are all of this one. */
const DUTY = `TEXT DEFAULT 'blueprint-maintenance'`

const TABLES: Record<string, Record<string, string>> = {
  /** What has happened, each thing once. Nothing is ever deleted here. */
  mivo_events: {
    eventId: 'TEXT PRIMARY KEY',
    type: 'TEXT NOT NULL',
    localEpoch: 'TEXT NOT NULL',
    /** What the fact is about, whatever its kind. */
    catalogId: 'TEXT NOT NULL',
    revision: 'INTEGER NOT NULL',
    idempotencyKey: 'TEXT NOT NULL UNIQUE',
    payload: 'TEXT NOT NULL',
    recordedAt: 'TEXT NOT NULL',
    status: `TEXT NOT NULL CHECK (status IN ('pending', 'committed', 'superseded'))`,
    consumed: 'INTEGER NOT NULL DEFAULT 0',
    dutyId: DUTY,
  },
  mivo_work: {
    workKey: 'TEXT PRIMARY KEY',
    localEpoch: 'TEXT NOT NULL',
    catalogId: 'TEXT NOT NULL',
    dutyId: DUTY,
    dutyVersion: 'TEXT NOT NULL',
    inputEventIds: `TEXT NOT NULL DEFAULT '[]'`,
    runId: 'TEXT',
    conversationId: 'TEXT',
    visibility: `TEXT NOT NULL DEFAULT 'internal'`,
    state: `TEXT NOT NULL DEFAULT 'investigating'`,
    nextWakeAt: 'TEXT',
    lastApplicationRevision: 'INTEGER NOT NULL DEFAULT 0',
    /** Empty: one server works on a data folder, and knows by itself who is at a work. */
    leaseOwner: 'TEXT',
    leaseUntil: 'INTEGER',
    leaseProcessId: 'INTEGER',
    wakeId: 'TEXT',
    updatedAt: 'TEXT NOT NULL',
    mustReason: 'TEXT',
    mustSince: 'TEXT',
    mustClockAt: 'TEXT',
    mustDeliveredAt: 'TEXT',
    userClosedAt: 'TEXT',
  },
  mivo_wakes: {
    wakeId: 'TEXT PRIMARY KEY',
    workKey: 'TEXT NOT NULL',
    inputEventIds: 'TEXT NOT NULL',
    attempts: 'INTEGER NOT NULL DEFAULT 0',
    failures: 'INTEGER',
    decision: 'TEXT',
    failurePhase: 'TEXT',
    status: `TEXT NOT NULL DEFAULT 'pending'`,
    nextAttemptAt: 'INTEGER NOT NULL DEFAULT 0',
    createdAt: 'TEXT NOT NULL',
  },
  mivo_agreements: {
    id: 'TEXT PRIMARY KEY',
    workKey: 'TEXT NOT NULL',
    localEpoch: 'TEXT NOT NULL',
    schedule: 'TEXT NOT NULL',
    status: `TEXT NOT NULL DEFAULT 'pending'`,
    wakeId: 'TEXT',
  },
  mivo_fallback_notices: {
    workKey: 'TEXT PRIMARY KEY',
    localEpoch: 'TEXT NOT NULL',
    dutyId: 'TEXT NOT NULL',
    reasonCode: 'TEXT NOT NULL',
    subjectName: 'TEXT',
    openedAt: 'TEXT NOT NULL',
    resolvedAt: 'TEXT',
  },
  mivo_identity_blocks: {
    code: 'TEXT NOT NULL',
    localEpoch: 'TEXT NOT NULL',
    recordedAt: 'TEXT NOT NULL',
    resolvedAt: 'TEXT',
  },
  mivo_attempts: {
    runId: 'TEXT PRIMARY KEY',
    /** What the attempt has said is published for this wake, also by a later process. */
    wakeId: 'TEXT',
    workKey: 'TEXT NOT NULL',
    localEpoch: 'TEXT NOT NULL',
    conversationId: 'TEXT',
    projectName: 'TEXT',
    userId: 'TEXT',
    startedAt: 'TEXT NOT NULL',
    mode: 'TEXT NOT NULL',
    status: `TEXT NOT NULL DEFAULT 'running'`,
    inspected: 'INTEGER NOT NULL DEFAULT 0',
    decision: 'TEXT',
    silentRejected: 'INTEGER NOT NULL DEFAULT 0',
    result: 'TEXT',
  },
  mivo_routine_locations: {
    subjectKey: 'TEXT PRIMARY KEY',
    workspaceId: 'TEXT NOT NULL',
    routineId: 'TEXT NOT NULL',
    workspacePath: 'TEXT NOT NULL',
    projectName: 'TEXT',
    workspaceName: 'TEXT',
    updatedAt: 'TEXT NOT NULL',
  },
  session_visibility: {
    conversationId: 'TEXT PRIMARY KEY',
    workKey: 'TEXT NOT NULL',
    canonicalId: 'TEXT NOT NULL',
    localEpoch: 'TEXT NOT NULL',
    visibility: `TEXT NOT NULL DEFAULT 'internal'`,
    initiatedBy: 'TEXT',
    wakeId: 'TEXT',
    projectName: 'TEXT',
    publishedAt: 'TEXT',
    unreadSince: 'TEXT',
    firstReplyAt: 'TEXT',
    originInstanceId: 'TEXT',
  },
}

const INDEXES = `
  CREATE UNIQUE INDEX IF NOT EXISTS mivo_identity_block ON mivo_identity_blocks (code, localEpoch);
  CREATE INDEX IF NOT EXISTS mivo_events_of_subject ON mivo_events (localEpoch, dutyId, catalogId);
  CREATE INDEX IF NOT EXISTS mivo_events_new ON mivo_events (localEpoch) WHERE consumed = 0;
  CREATE INDEX IF NOT EXISTS mivo_work_latest ON mivo_work (localEpoch, updatedAt);
  CREATE INDEX IF NOT EXISTS mivo_work_restless ON mivo_work (localEpoch)
    WHERE mustReason IS NOT NULL OR state NOT IN ('done', 'waiting_user');
  CREATE INDEX IF NOT EXISTS mivo_wakes_latest ON mivo_wakes (createdAt);
  CREATE INDEX IF NOT EXISTS mivo_wakes_of_work ON mivo_wakes (workKey);
  CREATE INDEX IF NOT EXISTS mivo_wakes_open ON mivo_wakes (nextAttemptAt)
    WHERE status IN ('pending', 'running');
  CREATE INDEX IF NOT EXISTS mivo_agreements_of_work ON mivo_agreements (workKey);
  CREATE INDEX IF NOT EXISTS mivo_attempts_of_wake ON mivo_attempts (wakeId);
  CREATE INDEX IF NOT EXISTS session_visibility_of_chain ON session_visibility (canonicalId);
`

function createSchema(database: Database): void {
  for (const [table, columns] of Object.entries(TABLES)) {
    const declared = Object.entries(columns).map(([name, declaration]) => `${name} ${declaration}`)
    database.exec(`CREATE TABLE IF NOT EXISTS ${table} (${declared.join(', ')})`)
    addMissingColumns(database, table, columns)
  }
  database.exec(INDEXES)
}
