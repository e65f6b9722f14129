import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import type { UserId } from '../../base/installation/userId.ts'
import { refusal } from './errors.ts'
import type { FailedTurn } from './failedTurns.ts'
import type { RunChangeSummary } from './runChangeSummaries.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { TranscriptFolders } from './transcriptFolders.ts'

const FILE_NAME = 'session-meta.json'
/** Like the transcripts beside it: it quotes what the user said. */
const FILE_MODE = 0o600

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
  createdAt?: string
  [field: string]: unknown
}

export type SessionMetadataById = Readonly<Record<string, Readonly<SessionMetadata>>>

type Change = (
  entry: SessionMetadata | undefined,
) => SessionMetadata | undefined | Promise<SessionMetadata | undefined>

/** The file that a workspace has for each user, beside the transcripts. */
export interface SessionMetadataFile {
  /** Everything that can be read, by session; shared by all callers, and frozen. */
  loadSessionMetadata(projectName: string, userId?: UserId): Promise<SessionMetadataById>
  /** What each user has of their own there, for what concerns everybody who works in the workspace. */
  listSessionMetadata(projectName: string): Promise<{ userId: string; entries: SessionMetadataById }[]>
  /** Lays fields over a session's entry and answers the whole entry. */
  updateSessionMetadata(
    projectName: string,
    sessionId: string,
    fields: SessionMetadata,
    userId?: UserId,
  ): Promise<SessionMetadata>
  /**
   * Decides and writes in one turn, after every change that was asked for before. Nothing is written, and the
   * answer is false, when the change answers undefined or the session was deleted.
   */
  changeSessionMetadata(
    projectName: string,
    sessionId: string,
    userId: UserId,
    change: Change,
  ): Promise<boolean>
  removeSessionMetadata(projectName: string, sessionId: string, userId?: UserId): Promise<boolean>
}

export function createSessionMetadataFile(
  env: Environment,
  { getKeyedFolders, listSessionUsers }: Pick<TranscriptFolders, 'getKeyedFolders' | 'listSessionUsers'>,
  isSessionDeleted: IsSessionDeleted = () => false,
): SessionMetadataFile {
  /** Every list asks for the entries; they are parsed once for each state of a file. */
  const lastRead = new Map<string, { version: string; entries: SessionMetadataById }>()
  const complaints = new Map<string, string>()

  /** The user's own file, which is the one that is written, and then the one of earlier releases. */
  function pathsOf(projectName: string, userId: UserId): [string, ...string[]] {
    if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
    const [own, ...earlier] = getKeyedFolders(projectName, userId)
    return [join(own, FILE_NAME), ...earlier.map((folder) => join(folder, FILE_NAME))]
  }

  async function readLeniently(path: string): Promise<SessionMetadataById> {
    const facts = await stat(path, { bigint: true }).catch(() => null)
    if (!facts) return NOTHING
    const version = `${facts.ino}-${facts.mtimeNs}-${facts.size}`
    const known = lastRead.get(path)
    if (known?.version === version) return known.entries
    try {
      const entries = Object.entries(toEntries(await env.stateFiles.read(path)))
      const readable = freeze(merge(Object.fromEntries(entries.filter(([, entry]) => isRecord(entry)))))
      lastRead.set(path, { version, entries: readable })
      return readable
    } catch (error) {
      // Lists are read all the time; one line says enough until something else is wrong.
      if (complaints.get(path) !== messageOf(error)) env.log.warn('No session metadata:', messageOf(error))
      complaints.set(path, messageOf(error))
      return NOTHING
    }
  }

  const changeSessionMetadata: SessionMetadataFile['changeSessionMetadata'] = async (
    projectName,
    sessionId,
    userId,
    change,
  ) => {
    const [own, ...earlier] = pathsOf(projectName, userId)
    const written = await env.stateFiles.update(
      own,
      async (current) => {
        if (isSessionDeleted(projectName, sessionId, userId)) return undefined
        const older = await Promise.all(earlier.map(readLeniently))
        // Those of an earlier release, the last, are taken over whole. Work without an account goes on with its own
        // where they are.
        const entries = merge(...older.slice(-1), toEntries(current))
        const known = [entries, ...older].map((each) => each[sessionId]).find(isRecord)
        const entry = await change(known && { ...known })
        return entry && Object.assign(entries, { [sessionId]: entry })
      },
      { damaged: 'setAside', mode: FILE_MODE, within: dirname(own) },
    )
    return written !== undefined
  }

  return {
    changeSessionMetadata,

    async loadSessionMetadata(projectName, userId) {
      if (!isPlainName(projectName)) return NOTHING
      const [own, ...earlier] = await Promise.all(pathsOf(projectName, userId).map(readLeniently))
      const older = earlier.filter((entries) => Object.keys(entries).length > 0)
      return older.length === 0 ? own! : Object.freeze(merge(...older.reverse(), own!))
    },

    async listSessionMetadata(projectName) {
      const userIds = await listSessionUsers()
      return Promise.all(
        userIds.map(async (userId) => ({
          userId,
          entries: await readLeniently(pathsOf(projectName, userId)[0]),
        })),
      )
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
      let removed = false
      // In every file: an entry that stayed in an earlier one would come back.
      for (const path of pathsOf(projectName, userId)) {
        const remove = (current: unknown) => {
          const entries = toEntries(current)
          if (!Object.hasOwn(entries, sessionId)) return undefined
          delete entries[sessionId]
          removed = true
          return entries
        }
        await env.stateFiles.update(path, remove, { mode: FILE_MODE }).catch((error) => {
          // Nobody finds an entry in a damaged file: the session can go all the same.
          if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
        })
      }
      return removed
    },
  }
}

const NOTHING: SessionMetadataById = Object.freeze(merge())

function toEntries(value: unknown): Record<string, SessionMetadata> {
  if (value === undefined) return merge()
  if (!isRecord(value) || Array.isArray(value)) throw refusal('METADATA_DAMAGED')
  return merge(value as SessionMetadataById)
}

/** The last one wins, entry by entry. Without a prototype, so that no session is there by inheritance. */
function merge(...sources: SessionMetadataById[]): Record<string, SessionMetadata> {
  return Object.assign(Object.create(null) as Record<string, SessionMetadata>, ...sources)
}

function freeze<T>(value: T): T {
  if (isRecord(value)) for (const member of Object.values(Object.freeze(value))) freeze(member)
  return value
}
