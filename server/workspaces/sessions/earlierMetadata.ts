import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../contracts/isRecord.ts'
import { createKeyedTurns } from '../../base/async/createTurns.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { assertRealPathInside } from '../../base/files/pathInside.ts'
import { refusal } from './errors.ts'
import type { SessionsDatabase } from './sessionsDatabase.ts'
import type { TranscriptFolders } from './transcriptFolders.ts'

const FILE_NAME = 'session-meta.json'
/** Like the transcripts beside it: it quotes what the user said. */
const FILE_MODE = 0o600

/**
 * The file that earlier releases had for each workspace and user, beside the transcripts. Its entries are taken over
 * once. The file stays, for whoever goes back to such a release, and what that has added is taken over as well; only what
 * is deleted here goes there, too.
 */
export interface EarlierMetadata {
  /** Before the entries of this workspace and user are read. A damaged file is looked at again when it has changed. */
  adoptFile(projectName: string, owner: string): Promise<void>
  removeFromFile(projectName: string, owner: string, sessionId: string): Promise<void>
  /** For a workspace that is gone: a backup may bring it back, with the file. */
  forgetAdoption(projectName: string, owner: string): void
}

export function createEarlierMetadata(
  { stateFiles, log }: Pick<Environment, 'stateFiles' | 'log'>,
  { prepare, writeAll }: SessionsDatabase,
  { getKeyedFolder }: Pick<TranscriptFolders, 'getKeyedFolder'>,
): EarlierMetadata {
  const inTurn = createKeyedTurns()
  const adopted = new Set<string>()
  /** In which state a file could not be read. */
  const damaged = new Map<string, string>()

  async function adopt(projectName: string, owner: string): Promise<boolean> {
    const folder = getKeyedFolder(projectName, owner)
    const path = join(folder, FILE_NAME)
    // Whoever restores a backup may still bring one.
    if (!existsSync(path)) return false
    const facts = await stat(path)
    const version = `${facts.ino}-${facts.mtimeMs}-${facts.size}`
    const noted = 'SELECT 1 FROM adopted_files WHERE project_name = ? AND user_id = ? AND version = ?'
    if (prepare(noted).get(projectName, owner, version)) return true
    if (damaged.get(path) === version) return false
    let entries: [string, unknown][]
    try {
      await assertRealPathInside(folder, path)
      entries = toEntries(await stateFiles.read(path))
    } catch (error) {
      if (!(error instanceof AppError)) throw error
      damaged.set(path, version)
      log.error('What an earlier release knew about conversations could not be taken over:', messageOf(error))
      return false
    }
    // After a kill it begins anew, and leaves alone what is there by then.
    const insert = `
      INSERT OR IGNORE INTO session_metadata (project_name, session_id, user_id, entry) VALUES (?, ?, ?, ?)
    `
    await writeAll(entries, ([sessionId, entry]) => {
      if (isRecord(entry)) prepare(insert).run(projectName, sessionId, owner, JSON.stringify(entry))
    })
    const note = 'INSERT OR REPLACE INTO adopted_files (project_name, user_id, version) VALUES (?, ?, ?)'
    prepare(note).run(projectName, owner, version)
    return true
  }

  return {
    async adoptFile(projectName, owner) {
      const key = JSON.stringify([projectName, owner])
      if (adopted.has(key)) return
      await inTurn(key, async () => {
        if (!adopted.has(key) && (await adopt(projectName, owner))) adopted.add(key)
      })
    },

    async removeFromFile(projectName, owner, sessionId) {
      const folder = getKeyedFolder(projectName, owner)
      const path = join(folder, FILE_NAME)
      if (!existsSync(path)) return
      const remove = (current: unknown) => {
        const entries = toEntries(current)
        const others = entries.filter(([id]) => id !== sessionId)
        return others.length === entries.length ? undefined : Object.fromEntries(others)
      }
      await stateFiles.update(path, remove, { mode: FILE_MODE, within: folder }).catch((error) => {
        // Nothing was taken from a file that is damaged, or leads elsewhere: the session can go all the same.
        if (!(error instanceof AppError)) throw error
      })
    },

    forgetAdoption(projectName, owner) {
      adopted.delete(JSON.stringify([projectName, owner]))
      prepare('DELETE FROM adopted_files WHERE project_name = ? AND user_id = ?').run(projectName, owner)
    },
  }
}

function toEntries(value: unknown): [string, unknown][] {
  if (value === undefined) return []
  if (!isRecord(value) || Array.isArray(value)) throw refusal('METADATA_DAMAGED')
  return Object.entries(value)
}
