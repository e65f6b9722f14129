import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { type Database, emptyLog } from '../../base/data/databases.ts'
import { type JsonRecord, stringOf } from '../../base/data/jsonValues.ts'
import { openOrSetAside } from '../../base/data/openOrSetAside.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { readJsonlLines } from '../../base/transcript/readJsonlLines.ts'
import type { MediaStore } from './media/mediaStore.ts'

/** The cards of conversations: the agent's own transcripts hold long ones only in part. */
export interface SessionArtifacts {
  /**
   * A later state of the same artifact takes the place of the earlier one; of a renewed one in every conversation that
   * shows it. False for what is too large, and for a conversation that was deleted meanwhile.
   */
  keepSessionArtifact(
    projectName: string,
    sessionId: string,
    artifact: JsonRecord,
    options?: { isRenewed?: boolean },
  ): boolean
  /** In the order in which they came, with addresses of pictures and films that work. */
  listSessionArtifacts(session: { projectName: string; sessionId: string }): JsonRecord[]
  /** A branch shows the cards of which its own transcript speaks. Never fails. */
  branchSessionArtifacts(
    projectName: string,
    branch: { from: string; to: string; transcriptFile: string },
  ): Promise<void>
  /** Where cards have the rest of their contents, each with a conversation that shows it and is none of these. */
  findDataReferences(projectName: string, options: { besides: readonly string[] }): Map<string, string>
  /** The ids of the cards that only these conversations show. */
  listOwnCards(projectName: string, sessionIds: readonly string[]): string[]
  /** The stored pictures and films that only the cards of these conversations show. */
  listOwnMedia(projectName: string, sessionIds: readonly string[]): string[]
  forgetSessionArtifacts(projectName: string, sessionIds: readonly string[]): void
  /** Of all sessions of a workspace that is gone. */
  removeStore(projectName: string): Promise<void>
}

const LARGEST = 16 * 1024 * 1024

export function createSessionArtifacts(
  { paths, databases, log }: Pick<Environment, 'paths' | 'databases' | 'log'>,
  { signMediaUrlsAnew }: Pick<MediaStore, 'signMediaUrlsAnew'>,
): SessionArtifacts {
  const pathOf = (projectName: string) => join(paths.getProjectStateDir(projectName), 'artifacts.sqlite')

  /** A damaged file must neither keep new cards from being seen, nor a conversation from going. */
  const open = (projectName: string) => openOrSetAside({ databases, log }, pathOf(projectName), createSchema)

  /** What a tool was still making when its conversation was deleted comes too late. */
  const forgotten = new Set<string>()

  /** To look creates nothing. */
  const existing = (projectName: string) => (existsSync(pathOf(projectName)) ? open(projectName) : null)

  return {
    keepSessionArtifact(projectName, sessionId, artifact, { isRenewed = false } = {}) {
      if (forgotten.has(sessionId)) return false
      const envelope = JSON.stringify(artifact)
      if (envelope.length > LARGEST) {
        log.warn(
          '[Artifacts] A card is too large to be kept for its conversation:',
          artifact.id,
          envelope.length,
        )
        return false
      }
      const database = open(projectName)
      const artifactId = stringOf(artifact.id)
      database
        .prepare(
          `INSERT INTO session_artifacts (session_id, artifact_id, envelope) VALUES (?, ?, ?)
           ON CONFLICT (session_id, artifact_id) DO UPDATE SET envelope = excluded.envelope`,
        )
        .run(sessionId, artifactId, envelope)
      if (isRenewed) {
        const sql = 'UPDATE session_artifacts SET envelope = ? WHERE artifact_id = ?'
        database.prepare(sql).run(envelope, artifactId)
      }
      return true
    },

    listSessionArtifacts({ projectName, sessionId }) {
      const sql = 'SELECT envelope FROM session_artifacts WHERE session_id = ? ORDER BY position'
      const envelopes = existing(projectName)?.prepare<[string], string>(sql).pluck().all(sessionId) ?? []
      return envelopes.map((envelope) => JSON.parse(signMediaUrlsAnew(projectName, envelope)))
    },

    async branchSessionArtifacts(projectName, { from, to, transcriptFile }) {
      try {
        const sql = 'SELECT artifact_id FROM session_artifacts WHERE session_id = ?'
        const ids = existing(projectName)?.prepare<[string], string>(sql).pluck().all(from) ?? []
        if (ids.length === 0) return
        const shared = new Set<string>()
        for await (const lines of readJsonlLines(transcriptFile)) {
          for (const id of ids) if (lines.some((line) => line.includes(id))) shared.add(id)
        }
        open(projectName)
          .prepare(
            `INSERT OR IGNORE INTO session_artifacts (session_id, artifact_id, envelope)
             SELECT ?, artifact_id, envelope FROM session_artifacts
             WHERE session_id = ? AND artifact_id IN (SELECT value FROM json_each(?)) ORDER BY position`,
          )
          .run(to, from, JSON.stringify([...shared]))
      } catch (error) {
        log.warn('[Artifacts] A branch has not got its cards:', to, messageOf(error))
      }
    },

    findDataReferences(projectName, { besides }) {
      const sql = `SELECT json_extract(envelope, '$.dataRef'), session_id FROM session_artifacts
        WHERE envelope LIKE '%"dataRef":"%' AND session_id NOT IN (SELECT value FROM json_each(?))`
      const found = existing(projectName)?.prepare<[string], [string, string]>(sql).raw()
      return new Map(found?.all(JSON.stringify(besides)))
    },

    listOwnCards(projectName, sessionIds) {
      const sql = `SELECT artifact_id FROM session_artifacts GROUP BY artifact_id
        HAVING min(session_id IN (SELECT value FROM json_each(?)))`
      const found = existing(projectName)?.prepare<[string], string>(sql).pluck()
      return found?.all(JSON.stringify(sessionIds)) ?? []
    },

    listOwnMedia(projectName, sessionIds) {
      const database = existing(projectName)
      if (!database) return []
      const mediaOf = (whose: 'IN' | 'NOT IN') => {
        const sql = `SELECT envelope FROM session_artifacts
          WHERE session_id ${whose} (SELECT value FROM json_each(?)) AND envelope LIKE '%"mediaRefId":"%'`
        const ids = new Set<string>()
        for (const envelope of database
          .prepare<[string], string>(sql)
          .pluck()
          .iterate(JSON.stringify(sessionIds))) {
          for (const [, id] of envelope.matchAll(/"mediaRefId":"([\da-f]{64})"/g)) ids.add(id!)
        }
        return ids
      }
      const own = mediaOf('IN')
      return own.size > 0 ? [...own.difference(mediaOf('NOT IN'))] : []
    },

    forgetSessionArtifacts(projectName, sessionIds) {
      for (const sessionId of sessionIds) forgotten.add(sessionId)
      const database = existing(projectName)
      if (!database) return
      const sql = 'DELETE FROM session_artifacts WHERE session_id IN (SELECT value FROM json_each(?))'
      database.prepare(sql).run(JSON.stringify(sessionIds))
      emptyLog(database)
    },

    async removeStore(projectName) {
      const path = pathOf(projectName)
      databases.close(path)
      const names = await readdir(dirname(path)).catch(() => [])
      // With its log, and with damaged ones.
      const own = names.filter((name) => name.startsWith(basename(path)))
      for (const name of own) await rm(join(dirname(path), name), { force: true })
    },
  }
}

function createSchema(database: Database): void {
  database.exec(`
    CREATE TABLE IF NOT EXISTS session_artifacts (
      position INTEGER PRIMARY KEY AUTOINCREMENT,
      session_id TEXT NOT NULL,
      artifact_id TEXT NOT NULL,
      envelope TEXT NOT NULL,
      UNIQUE (session_id, artifact_id)
    )
  `)
}
