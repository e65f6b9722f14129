import type { Rooms } from '../../agent/rooms/index.ts'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { AssistantSessionsNeeds } from './assistantSessions.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { Participant } from './sessionIdentity.ts'
import type { SessionMetadata, SessionMetadataFile } from './sessionMetadata.ts'
import { type SessionRecord, type SessionRecords, UNTITLED } from './sessionRecords.ts'
import type { OpenWorkspaceTranscripts } from './sessionTranscripts.ts'
import type { TranscriptFile } from './transcriptFolders.ts'
import type { ReadTranscriptTimes } from './transcriptTimes.ts'

const DEFAULT_LIMIT = 20
const TRANSCRIPTS_AT_ONCE = 8
interface SessionPage {
  sessions: ListedSession[]
  hasMore: boolean
  total: number
}

interface SessionSummaryPage extends SessionPage {
  isLightweight: true
  /** Whether some of the workspace's sessions were put away. */
  hasArchived: boolean
}

interface ListOptions {
  archived?: ArchiveFilter
  /** Lists every transcript of the user. Who lists many workspaces lets them share one listing. */
  fallbackSessionFiles?: () => Promise<string[]>
}

type List<Options, Page> = (
  projectName: string,
  limit?: number,
  offset?: number,
  userId?: UserId,
  options?: Options,
) => Promise<Page>

/** The sessions of a workspace, the latest first; only the transcripts of those that are shown are read. */
export interface SessionList {
  /** Leaves out what can't be read. */
  getSessionsSummary: List<ListOptions, SessionSummaryPage>
  /** Fails when a transcript can't be read. */
  getSessions: List<Pick<ListOptions, 'archived'>, SessionPage>
}

interface Parts
  extends Pick<SessionMetadataFile, 'loadSessionMetadata'>,
    Pick<SessionRecords, 'parseJsonlSessions'> {
  openWorkspaceTranscripts: OpenWorkspaceTranscripts
  readTranscriptTimes: ReadTranscriptTimes
  isSessionDeleted: IsSessionDeleted
}

/** The transcripts that are named after one session; they may lie in several folders. */
interface Candidate {
  sessionId: string
  files: TranscriptFile[]
  /** No message of the session is later, in milliseconds. */
  latest: number
}

export function createSessionList(env: Environment, needs: ListedSessionNeeds, parts: Parts): SessionList {
  async function list(
    projectName: string,
    page: { limit: number; offset: number },
    userId: UserId,
    { archived, fallbackSessionFiles }: ListOptions,
    parse: (file: string) => Promise<SessionRecord[]>,
  ): Promise<SessionPage & { hasArchived: boolean }> {
    const [transcripts, metadata] = await Promise.all([
      parts.openWorkspaceTranscripts(projectName, userId, { listAll: fallbackSessionFiles }),
      parts.loadSessionMetadata(projectName, userId),
    ])
    const { isVisible } = needs.assistant.sessionVisibilitySnapshot()

    const read = async ({ files }: Candidate): Promise<SessionRecord[]> => {
      const records = await Promise.all(
        files.map(async ({ path }) =>
          (await parse(path)).filter((record) => transcripts.isOwn(path, record.cwd)),
        ),
      )
      return records.flat()
    }
    const isArchived = ({ id, lastActivity }: SessionRecord) =>
      isSessionArchived(metadata[id], Date.parse(lastActivity))
    /** Only a transcript that goes on behind that time may belong to a session that is in use again. */
    const isPutAway = async (candidate: Candidate) =>
      isSessionArchived(metadata[candidate.sessionId], candidate.latest) ||
      (await read(candidate)).every(isArchived)

    const files = await transcripts.list()
    const times = await parts.readTranscriptTimes(files)
    const known = groupBySession(files, times).filter(({ sessionId }) => isVisible(sessionId))
    // From the few to the many: a workspace has thousands of sessions and has put hardly any away.
    const archivedIds = new Set(Object.keys(metadata).filter((id) => metadata[id]!.archivedAt))
    const marked = archivedIds.size === 0 ? [] : known.filter(({ sessionId }) => archivedIds.has(sessionId))
    const answers = await mapInOrder(marked, TRANSCRIPTS_AT_ONCE, isPutAway)
    const putAway = new Set(marked.filter((_, index) => answers[index]))
    const candidates = known.filter((candidate) => passesArchiveFilter(archived, putAway.has(candidate)))

    const sessions = new Map<string, SessionRecord>()
    const wanted = page.offset + page.limit
    let shown: SessionRecord[] = []
    let next = 0
    /** Whether no transcript that is left can hold a session of this page. */
    const isComplete = () => {
      const last = shown[wanted - 1]
      return wanted === 0 || (!!last && Date.parse(last.lastActivity) >= candidates[next]!.latest)
    }
    while (next < candidates.length && !isComplete()) {
      const batch = candidates.slice(next, next + Math.max(wanted - shown.length, 1))
      next += batch.length
      for (const record of (await mapInOrder(batch, TRANSCRIPTS_AT_ONCE, read)).flat()) {
        if (!isVisible(record.id) || parts.isSessionDeleted(projectName, record.id, userId)) continue
        sessions.set(record.id, merge(sessions.get(record.id), record))
      }
      shown = [...sessions.values()]
        .filter((session) => passesArchiveFilter(archived, isArchived(session)))
        .sort((a, b) => Date.parse(b.lastActivity) - Date.parse(a.lastActivity))
    }

    const total = shown.length + candidates.length - next
    return {
      sessions: shown
        .slice(page.offset, wanted)
        .map((session) => toListedSession(needs, session, metadata[session.id], userId)),
      hasMore: total > wanted,
      total,
      hasArchived: putAway.size > 0,
    }
  }

  return {
    async getSessionsSummary(projectName, limit, offset, userId, options = {}) {
      const parse = (file: string) =>
        parts.parseJsonlSessions(file).catch((error) => {
          env.log.warn(`Error reading session summary from ${file}:`, messageOf(error))
          return []
        })
      const page = await list(projectName, pageOf(limit, offset), userId, options, parse)
      const sessions = page.sessions.map((session) => ({ ...session, isLightweight: true as const }))
      return { ...page, sessions, isLightweight: true }
    },

    async getSessions(projectName, limit, offset, userId, options = {}) {
      const { hasArchived: _, ...page } = await list(
        projectName,
        pageOf(limit, offset),
        userId,
        options,
        parts.parseJsonlSessions,
      )
      return page
    },
  }
}

/** What isn't a number was never said. */
function pageOf(limit = DEFAULT_LIMIT, offset = 0) {
  return {
    limit: Number.isNaN(limit) ? DEFAULT_LIMIT : Math.max(0, limit),
    offset: Number.isNaN(offset) ? 0 : Math.max(0, offset),
  }
}

/** The one that goes on longest comes first. */
function groupBySession(files: readonly TranscriptFile[], times: readonly number[]): Candidate[] {
  const groups = new Map<string, Candidate>()
  for (const [index, file] of files.entries()) {
    const { sessionId } = file
    const latest = times[index]!
    const group = groups.get(sessionId)
    if (!group) groups.set(sessionId, { sessionId, latest, files: [file] })
    else {
      group.files.push(file)
      group.latest = Math.max(group.latest, latest)
    }
  }
  return [...groups.values()].sort((a, b) => b.latest - a.latest)
}

/** The same session from another file. */
function merge(known: SessionRecord | undefined, record: SessionRecord): SessionRecord {
  if (!known) return record
  const { cwd = record.cwd } = known
  const [createdAt] = [known.createdAt, record.createdAt].sort()
  const [, lastActivity] = [known.lastActivity, record.lastActivity].sort()
  return {
    ...known,
    summary: known.summary === UNTITLED ? record.summary : known.summary,
    messageCount: known.messageCount + record.messageCount,
    lastActivity: lastActivity!,
    createdAt: createdAt!,
    ...(cwd !== undefined && { cwd }),
  }
}

export interface ListedSessionNeeds extends AssistantSessionsNeeds {
  rooms: Pick<Rooms, 'deriveSessionParticipants'>
}

/** A session as lists show it. What isn't known is left out. */
interface ListedSession extends SessionRecord {
  isLightweight?: true
  displayName?: string
  displayNameSource?: string
  origin?: { kind: string; workId?: string }
  progressSentence?: string
  progressUpdatedAt?: string
  participants: Participant[]
}

function toListedSession(
  needs: ListedSessionNeeds,
  session: SessionRecord,
  entry: SessionMetadata | undefined,
  userId: UserId,
): ListedSession {
  const { displayName, displayNameSource, origin, progressSentence, progressUpdatedAt } = entry ?? {}
  const participants = needs.rooms.deriveSessionParticipants(session, entry, userIdText(userId) ?? 'default')
  return {
    ...session,
    ...(displayName && { displayName }),
    ...(displayNameSource && { displayNameSource }),
    ...(origin?.kind && { origin }),
    ...(progressSentence?.trim() && {
      progressSentence,
      ...(progressUpdatedAt && { progressUpdatedAt }),
    }),
    participants: needs.assistant.mivoParticipants(session.id, participants),
  }
}

/** Which sessions a list shows: those in use, those put away, or both. */
type ArchiveFilter = 'exclude' | 'only' | 'include'

function passesArchiveFilter(filter: unknown, isArchived: boolean): boolean {
  return filter === 'include' || isArchived === (filter === 'only')
}

/** A session that went on after it was put away is in use again. Times are in milliseconds. */
function isSessionArchived(entry: SessionMetadata | undefined, lastActivity: number): boolean {
  return Date.parse(entry?.archivedAt ?? '') >= (lastActivity || 0)
}
