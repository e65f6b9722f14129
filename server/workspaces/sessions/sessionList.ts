import type { Rooms } from '../../agent/rooms/index.ts'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import type { AssistantSessionsNeeds } from './assistantSessions.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { Participant } from './sessionIdentity.ts'
import type { SessionMetadata, SessionMetadataStore } from './sessionMetadata.ts'
import { type SessionRecord, type SessionRecords, UNTITLED } from './sessionRecords.ts'
import type { OpenWorkspaceTranscripts } from './sessionTranscripts.ts'
import { pathOf } from './transcriptFolders.ts'
import type { DatedTranscript, TranscriptTimes } from './transcriptTimes.ts'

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
  /** Finds a transcript in each folder of the user. Who lists many workspaces lets them share the answer. */
  findFirstTranscripts?: () => Promise<string[]>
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
  extends Pick<SessionMetadataStore, 'getSessionMetadata' | 'loadSessionMetadata'>,
    Pick<SessionRecords, 'parseJsonlSessions'>,
    Pick<TranscriptTimes, 'readTranscriptTimes'> {
  openWorkspaceTranscripts: OpenWorkspaceTranscripts
  isSessionDeleted: IsSessionDeleted
}

/** A transcript that is named after a session. No message of the session is later than its latest. */
interface Candidate extends Pick<DatedTranscript, 'folder' | 'sessionId' | 'latest'> {
  /** In other folders. */
  others?: DatedTranscript[]
}

export function createSessionList(env: Environment, needs: ListedSessionNeeds, parts: Parts): SessionList {
  async function list(
    projectName: string,
    page: { limit: number; offset: number },
    userId: UserId,
    { archived, findFirstTranscripts }: ListOptions,
    parse: (file: string) => Promise<SessionRecord[]>,
  ): Promise<SessionPage & { hasArchived: boolean }> {
    const [transcripts, putAwayOnce] = await Promise.all([
      parts.openWorkspaceTranscripts(projectName, userId, { findFirst: findFirstTranscripts }),
      parts.loadSessionMetadata(projectName, userId, 'archivedAt'),
    ])
    const { isVisible } = needs.assistant.sessionVisibilitySnapshot()

    const read = async (candidate: Candidate): Promise<SessionRecord[]> => {
      const records = await Promise.all(
        [candidate, ...(candidate.others ?? [])].map(async (file) => {
          const path = pathOf(file)
          return (await parse(path)).filter((record) => transcripts.isOwn(path, record.cwd))
        }),
      )
      return records.flat()
    }
    const isArchived = ({ id, lastActivity }: SessionRecord) =>
      isSessionArchived(putAwayOnce[id], Date.parse(lastActivity))
    /** Only a transcript that goes on behind that time may belong to a session that is in use again. */
    const isPutAway = async (candidate: Candidate) =>
      isSessionArchived(putAwayOnce[candidate.sessionId], candidate.latest) ||
      (await read(candidate)).every(isArchived)

    const files = await parts.readTranscriptTimes(await transcripts.list())
    const known = groupBySession(files).filter(({ sessionId }) => isVisible(sessionId))
    // From the few to the many: a workspace has thousands of sessions and has put hardly any away.
    const hasMarks = Object.keys(putAwayOnce).length > 0
    const marked = hasMarks ? known.filter(({ sessionId }) => putAwayOnce[sessionId]) : []
    const answers = await mapInOrder(marked, TRANSCRIPTS_AT_ONCE, isPutAway)
    const putAway = new Set(marked.filter((_, index) => answers[index]))
    const isShown = (candidate: Candidate) => passesArchiveFilter(archived, putAway.has(candidate))
    const candidates = putAway.size === 0 && archived !== 'only' ? known : known.filter(isShown)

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
    const listed = shown.slice(page.offset, wanted).map(async (session) => {
      const entry = await parts.getSessionMetadata(projectName, session.id, userId)
      return toListedSession(needs, session, entry, userId)
    })
    return {
      sessions: await Promise.all(listed),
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
function groupBySession(files: DatedTranscript[]): Candidate[] {
  let candidates: Candidate[] = files
  // They come folder by folder, and in one folder no name is there twice.
  if (files[0]?.folder !== files.at(-1)?.folder) {
    const groups = Map.groupBy(files, ({ sessionId }) => sessionId)
    candidates = Array.from(groups.values(), ([first, ...others]) => {
      if (others.length === 0) return first!
      const latest = Math.max(first!.latest, ...others.map((file) => file.latest))
      return { ...first!, latest, others }
    })
  }
  return candidates.toSorted((a, b) => b.latest - a.latest)
}

/** The same session from another file. */
function merge(known: SessionRecord | undefined, record: SessionRecord): SessionRecord {
  if (!known) return record
  const { cwd = record.cwd } = known
  const [createdAt] = [known.createdAt, record.createdAt].sort()
  // Whoever goes on in a session of the workspace's own does so in a copy of its transcript.
  const isCopy = known.createdAt === record.createdAt
  const counts = [known.messageCount, record.messageCount] as const
  const [, lastActivity] = [known.lastActivity, record.lastActivity].sort()
  return {
    ...known,
    summary: known.summary === UNTITLED ? record.summary : known.summary,
    messageCount: isCopy ? Math.max(...counts) : counts[0] + counts[1],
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
