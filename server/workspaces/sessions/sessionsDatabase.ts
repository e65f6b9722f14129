import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { addMissingColumns, type Database } from '../../base/data/databases.ts'
import { openOrSetAside } from '../../base/data/openOrSetAside.ts'
import { type Prepare, prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'

/** What the system knows about conversations beside the transcripts, each by itself: there may be tens of thousands. */
export interface SessionsDatabase {
  prepare: Prepare
  open(): Database
  /** Writes one row after the other, many in a transaction, and lets others have their turn in between. */
  writeAll<Row>(rows: readonly Row[], write: (row: Row) => void): Promise<void>
}

const ROWS_AT_ONCE = 1000

export function createSessionsDatabase(
  env: Pick<Environment, 'paths' | 'databases' | 'log'>,
): SessionsDatabase {
  const path = () => join(env.paths.getSorvaneDir(), 'sessions.db')
  /** Lists go on without titles, and the files of earlier releases are taken over anew. */
  const open = () => openOrSetAside(env, path(), createSchema)
  return {
    open,
    prepare: prepareOnce(open),
    async writeAll(rows, write) {
      for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
        if (from > 0) await nextTurn()
        const next = rows.slice(from, from + ROWS_AT_ONCE)
        open().transaction(() => next.forEach(write))()
      }
    },
  }
}

/** The fields of an entry by which sessions are looked for. */
export const SOUGHT_FIELDS = ['archivedAt', 'clientSessionId', 'runChangeSummaries'] as const

function createSchema(database: Database): void {
  database.exec(`
    CREATE TABLE IF NOT EXISTS session_metadata (
      position INTEGER PRIMARY KEY AUTOINCREMENT,
      project_name TEXT NOT NULL,
      session_id TEXT NOT NULL,
      user_id TEXT NOT NULL,
      entry TEXT NOT NULL,
      UNIQUE (project_name, session_id, user_id)
    );
    ${SOUGHT_FIELDS.map(
      (field) => `
        CREATE INDEX IF NOT EXISTS session_metadata_${field} ON session_metadata (project_name)
        WHERE entry ->> '${field}' IS NOT NULL;
      `,
    ).join('')}

    -- Files of earlier releases whose entries stand here by now.
    CREATE TABLE IF NOT EXISTS adopted_files (
      project_name TEXT NOT NULL,
      user_id TEXT NOT NULL,
      PRIMARY KEY (project_name, user_id)
    ) WITHOUT ROWID;

    -- Until when transcripts go. Of one that has changed since, it is read again.
    CREATE TABLE IF NOT EXISTS transcript_times (
      session_id TEXT NOT NULL,
      folder TEXT NOT NULL,
      changed_at REAL NOT NULL,
      size INTEGER NOT NULL,
      latest REAL NOT NULL,
      PRIMARY KEY (session_id, folder)
    ) WITHOUT ROWID;
  `)
  // As the file was then.
  addMissingColumns(database, 'adopted_files', { version: 'TEXT' })
}
