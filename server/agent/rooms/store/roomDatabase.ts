import { existsSync } from 'node:fs'
import Sqlite from 'better-sqlite3'
import { type Database, IN_MEMORY } from '../../../base/databases.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { type Prepare, prepareOnce } from '../../../base/preparedStatements.ts'
import type { RoomMessageStatus, RoomScope } from '../vocabulary.ts'
import { SESSION_ROOM_SCHEMA_VERSION, updateLayout } from './layout.ts'
import { type KnownKinds, widenMessageKinds } from './messageKinds.ts'

/** What the store's operations work on. */
export interface RoomDatabase {
  prepare: Prepare
  /** All of it or nothing, also when an operation refuses in the middle. */
  transaction<T>(work: () => T): T
  kinds: KnownKinds
  log: Log
  /**
   * Replies that have ended although the file still says that they stream, because the write failed. Never
   * their text.
   */
  unsavedEnds: Map<string, RoomScope & { status: RoomMessageStatus }>
}

/** Null when the file can't be used, which then stays as it is. */
export function openRoomDatabase(env: Environment, filename: string): RoomDatabase | null {
  try {
    let kinds: KnownKinds | undefined
    const prepareFile = (file: Database) => {
      updateLayout(file)
      kinds = widenMessageKinds(file, filename, env.log)
    }
    refuseNewerFile(filename)
    const first = env.databases.open(filename, prepareFile)
    // Another store of this process may have opened the file before.
    kinds ??= widenMessageKinds(first, filename, env.log)
    const open = () => (filename === IN_MEMORY ? first : env.databases.open(filename, prepareFile))
    return {
      prepare: prepareOnce(open),
      transaction: (work) => open().transaction(work).immediate(),
      get kinds() {
        return kinds!
      },
      log: env.log,
      unsavedEnds: new Map(),
    }
  } catch (error) {
    env.log.error('[SessionRoom] store unavailable', { reason: codeOf(error) ?? 'failed' })
    return null
  }
}

/** Looks before the file is opened for writing, which alone would change it. */
function refuseNewerFile(filename: string): void {
  if (filename === IN_MEMORY || !existsSync(filename)) return
  const file = new Sqlite(filename, { readonly: true })
  try {
    const version = file.pragma('user_version', { simple: true }) as number
    if (version <= SESSION_ROOM_SCHEMA_VERSION) return
  } finally {
    file.close()
  }
  throw Object.assign(new Error('The file is of a later release'), { code: 'newer-version' })
}
