import { existsSync, realpathSync } from 'node:fs'
import { isPathInside } from '../files/pathInside.ts'
import type { Variables } from '../processes/processes.ts'

const SETTINGS = [
  ...['SORVANE_DB_PATH', 'KAVRO_LEDGER_DB_PATH', 'KAVRO_RUNDATA_DB_PATH', 'KAVRO_SESSION_ROOM_DB_PATH'],
  'KAVRO_MEMORY_GOVERNANCE_DB_PATH',
]

/**
 * The system's databases that people have put elsewhere than in its own folders, each with its latest changes: where
 * they really are.
 */
export function databasesElsewhere(variables: Variables): string[] {
  const databases = SETTINGS.flatMap((name) => variables[name] || [])
  return databases
    .flatMap((path) => [path, `${path}-wal`])
    .filter(existsSync)
    .map((path) => realpathSync(path))
}

/** The folder with what was signed, sent or delivered in any workspace, if it lies elsewhere, too. */
export function blobsElsewhere({ KAVRO_FILE_BLOB_DIR: folder }: Variables): string | null {
  return folder && existsSync(folder) ? realpathSync(folder) : null
}

/** Whether a real path is that of one of them, or of a folder that holds one. */
export function leadsToDatabaseElsewhere(variables: Variables, path: string): boolean {
  const blobs = blobsElsewhere(variables)
  if (blobs && (isPathInside(blobs, path) || isPathInside(path, blobs))) return true
  return databasesElsewhere(variables).some((database) => isPathInside(path, database))
}
