import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createKeyedTurns } from '../../base/async/createTurns.ts'
import { emptyLog } from '../../base/data/databases.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import type { UserId } from '../../base/installation/userId.ts'
import { createEarlierMetadata } from './earlierMetadata.ts'
import { refusal } from './errors.ts'
import type { FailedTurn } from './failedTurns.ts'
import type { RunChangeSummary } from './runChangeSummaries.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { SessionsDatabase, SOUGHT_FIELDS } from './sessionsDatabase.ts'
import type { TranscriptFolders } from './transcriptFolders.ts'

/** What the system knows about a session beside the transcript, which is the agent program's. */
export interface SessionMetadata {
  displayName?: string
  /** "auto" for the machine's titles; the user's own, and those of branches, are never replaced by it. */
  displayNameSource?: string
  /** Present, also without a value, as soon as the session was bound or left unbound for good. */
  employeeId?: string | null
  employeeName?: string | null
  /** What the page has called it before the agent gave it a name. */
  clientSessionId?: string
  origin?: { kind: string; workId?: string }
  /** Guests only: the user and the session's employee are derived. */
  participants?: object[]
  runChangeSummaries?: RunChangeSummary[]
  failedTurns?: FailedTurn[]
  model?: string
  archivedAt?: string | null
  progressSentence?: string
  progressUpdatedAt?: string
  forkedFrom?: { sessionId: string; messageUuid: string }
  /** What the assistant was told for its user's first conversation, and by which choice of theirs. */
  opening?: { script: string; chosenAt: string | null }
  createdAt?: string
  [field: string]: unknown
}

export type SessionMetadataById = Readonly<Record<string, Readonly<SessionMetadata>>>

type SoughtField = (typeof SOUGHT_FIELDS)[number]

type Change = (
  entry: SessionMetadata | undefined,
) => SessionMetadata | undefined | Promise<SessionMetadata | undefined>

/** One entry for each session of a workspace and user. What can't be read is missing; no list fails for it. */
export interface SessionMetadataStore {
  getSessionMetadata(
    projectName: string,
    sessionId: string,
    userId?: UserId,
  ): Promise<SessionMetadata | undefined>
  /** By session, in the order in which they were entered: of all, or of those that have a value in this field. */
  loadSessionMetadata(projectName: string, userId?: UserId, field?: SoughtField): Promise<SessionMetadataById>
  /** The same of everybody who works in the workspace, with whose it is. */
  listMetadataOfAll(
    projectName: string,
    field: SoughtField,
  ): Promise<{ userId: string; entry: SessionMetadata }[]>
  /** Lays fields over a session's entry and answers the whole entry. */
  updateSessionMetadata(
    projectName: string,
    sessionId: string,
    fields: SessionMetadata,
    userId?: UserId,
  ): Promise<SessionMetadata>
  /**
   * Decides and writes in one turn, after every change of this session that was asked for before. Nothing is written,
   * and the answer is false, when the change answers undefined or the session was deleted.
   */
  changeSessionMetadata(
    projectName: string,
    sessionId: string,
    userId: UserId,
    change: Change,
  ): Promise<boolean>
  removeSessionMetadata(projectName: string, sessionId: string, userId?: UserId): Promise<boolean>
  /** Of a workspace that is gone, and with it the user's own folder that is named after it. */
  forgetWorkspaceMetadata(projectName: string, userId: UserId): void
}

interface Row {
  session_id: string
  user_id: string
  entry: string
}

export function createSessionMetadataStore(
  env: Environment,
  database: SessionsDatabase,
  folders: Pick<TranscriptFolders, 'getReadableOwners' | 'getKeyedFolder'>,
  isSessionDeleted: IsSessionDeleted = () => false,
): SessionMetadataStore {
  const { open, prepare } = database
  const { getReadableOwners } = folders
  const earlier = createEarlierMetadata(env, database, folders)
  const inTurn = createKeyedTurns()
  let lastComplaint = ''

  /** Lists are read all the time; one line says enough until something else is wrong. */
  async function leniently<T>(read: () => Promise<T>, otherwise: T): Promise<T> {
    try {
      return await read()
    } catch (error) {
      const complaint = messageOf(error)
      if (complaint !== lastComplaint) env.log.error('No session metadata could be read:', complaint)
      lastComplaint = complaint
      return otherwise
    }
  }

  /** Whose entries count for a user, the nearest first. What an earlier release had of them has its place by then. */
  async function ownersIn(projectName: string, userId: UserId): Promise<[string, ...string[]]> {
    const owners = getReadableOwners(userId)
    for (const owner of owners) await earlier.adoptFile(projectName, owner)
    return owners
  }

  const COLUMNS = 'SELECT session_id, user_id, entry FROM session_metadata WHERE project_name = ?'

  function find(projectName: string, sessionId: string, owners: readonly string[]): Row | undefined {
    const rows = prepare<Row>(`${COLUMNS} AND session_id = ?`).all(projectName, sessionId)
    return owners.flatMap((owner) => rows.find((row) => row.user_id === owner) ?? [])[0]
  }

  const listRows = (projectName: string, field?: SoughtField) =>
    prepare<Row>(`${COLUMNS} ${field ? `AND entry ->> '${field}' IS NOT NULL` : ''} ORDER BY position`).all(
      projectName,
    )

  const changeSessionMetadata: SessionMetadataStore['changeSessionMetadata'] = async (
    projectName,
    sessionId,
    userId,
    change,
  ) => {
    if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
    const owners = await ownersIn(projectName, userId)
    return inTurn(JSON.stringify([projectName, sessionId]), async () => {
      if (isSessionDeleted(projectName, sessionId, userId)) return false
      const known = find(projectName, sessionId, owners)
      const entry = await change(known && parse(known))
      if (!entry) return false
      prepare(`
        INSERT INTO session_metadata (project_name, session_id, user_id, entry) VALUES (?, ?, ?, ?)
        ON CONFLICT (project_name, session_id, user_id) DO UPDATE SET entry = excluded.entry
      `).run(projectName, sessionId, owners[0], JSON.stringify(entry))
      return true
    })
  }

  return {
    changeSessionMetadata,

    async getSessionMetadata(projectName, sessionId, userId) {
      if (!isPlainName(projectName)) return undefined
      return leniently(async () => {
        const row = find(projectName, sessionId, await ownersIn(projectName, userId))
        return row && parse(row)
      }, undefined)
    },

    async loadSessionMetadata(projectName, userId, field) {
      const entries: Record<string, SessionMetadata> = Object.create(null)
      if (!isPlainName(projectName)) return entries
      return leniently(async () => {
        const owners = await ownersIn(projectName, userId)
        for (const row of listRows(projectName, field)) {
          const { session_id: id, user_id: owner } = row
          if (!owners.includes(owner)) continue
          // The nearest one counts as a whole, also where it lacks the field.
          if (owner === owners[0] || find(projectName, id, owners)?.user_id === owner)
            entries[id] = parse(row)
        }
        return entries
      }, entries)
    },

    async listMetadataOfAll(projectName, field) {
      return leniently(async () => {
        const userIds = await readdir(join(env.paths.getSystemDir(), 'users')).catch(() => [])
        for (const userId of userIds) await earlier.adoptFile(projectName, userId)
        return listRows(projectName, field)
          .filter((row) => row.user_id !== '')
          .map((row) => ({ userId: row.user_id, entry: parse(row) }))
      }, [])
    },

    async updateSessionMetadata(projectName, sessionId, fields, userId) {
      if (!sessionId) throw refusal('SESSION_ID_REQUIRED')
      let updated: SessionMetadata = {}
      await changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        updated = { ...entry, ...fields }
        return updated
      })
      return updated
    },

    async removeSessionMetadata(projectName, sessionId, userId) {
      if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
      const owners = await ownersIn(projectName, userId)
      return inTurn(JSON.stringify([projectName, sessionId]), async () => {
        let removed = false
        // Of each owner: an entry that stayed would come back.
        for (const owner of owners) {
          await earlier.removeFromFile(projectName, owner, sessionId)
          const sql = 'DELETE FROM session_metadata WHERE project_name = ? AND session_id = ? AND user_id = ?'
          if (prepare(sql).run(projectName, sessionId, owner).changes > 0) removed = true
        }
        if (removed) emptyLog(open())
        return removed
      })
    },

    forgetWorkspaceMetadata(projectName, userId) {
      const owners = getReadableOwners(userId)
      const remove = prepare('DELETE FROM session_metadata WHERE project_name = ? AND user_id = ?')
      for (const owner of owners) remove.run(projectName, owner)
      earlier.forgetAdoption(projectName, owners[0])
      emptyLog(open())
    },
  }
}

const parse = ({ entry }: Row) => JSON.parse(entry) as SessionMetadata
