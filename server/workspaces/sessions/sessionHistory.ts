import { open, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import {
  stripInjectedPromptContextFromTranscriptEntry,
  userWordsOf,
} from '../../../contracts/conversation/injectedPromptContext.ts'
import { isSdkSyntheticTranscriptEntry } from '../../../contracts/conversation/transcriptEntries.ts'
import type { Environment } from '../../base/environment.ts'
import { isPlainName } from '../../base/files/pathInside.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import { type AssistantSessionsNeeds, currentSessionId } from './assistantSessions.ts'
import { tellFailedCalls } from './failedCalls.ts'
import { restoreFailedTurns } from './failedTurns.ts'
import { createReplay, type HistoryOmitted, nothingOmitted, type Replay } from './replay.ts'
import type { IsSessionDeleted } from './sessionDeletion.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'
import {
  parseLine,
  sessionIdOf,
  type TranscriptEntry,
  toConversationEntry,
  wordsOfUser,
} from './transcriptEntry.ts'
import type { TranscriptReader } from './transcriptLines.ts'

const PURPOSE = 'getSessionMessages'
/** So much at the end of a transcript keeps what tools have answered; of the rest only the beginnings stay. */
const RECENT_BYTES = 8 * 1024 * 1024
const WINDOW_BYTES = 256 * 1024

interface History {
  messages: TranscriptEntry[]
  omitted: HistoryOmitted
}

/** What was said in a session. */
export interface SessionHistory {
  /** The whole conversation, small enough for a page. What can't be read is left out; it never fails. */
  getSessionHistory(projectName: string, sessionId: string, userId?: UserId): Promise<History>
  getSessionMessages(projectName: string, sessionId: string, userId?: UserId): Promise<TranscriptEntry[]>
  /** The last messages as they were stored, to know what is going on. */
  getRecentSessionMessages(projectName: string, sessionId: string, userId?: UserId): Promise<TranscriptTail>
}

interface Parts
  extends Pick<SessionMetadataStore, 'getSessionMetadata'>,
    Pick<SessionTranscripts, 'getSessionTranscriptFiles'> {
  reader: TranscriptReader
  isSessionDeleted: IsSessionDeleted
  readSessionTranscriptTail: ReadSessionTranscriptTail
}

export function createSessionHistory(
  env: Environment,
  needs: AssistantSessionsNeeds,
  parts: Parts,
): SessionHistory {
  const { reader, isSessionDeleted, readSessionTranscriptTail } = parts
  const running = new Map<string, Promise<History>>()
  const waiting = new Map<string, Promise<History>>()

  /**
   * Reads a session once for all who ask at the same time. Whoever asks while it is being read waits for the next
   * reading: the present one may have passed the place where the latest words now stand.
   */
  function readOnce(key: string, read: () => Promise<History>): Promise<History> {
    const begin = () => {
      waiting.delete(key)
      const reading = read().finally(() => running.delete(key))
      running.set(key, reading)
      return reading
    }
    const present = running.get(key)
    const reading = waiting.get(key) ?? (present ? present.then(begin, begin) : begin())
    if (present) waiting.set(key, reading)
    return reading
  }

  async function failedTurnsOf(projectName: string, sessionId: string, userId: UserId) {
    return (await parts.getSessionMetadata(projectName, sessionId, userId))?.failedTurns
  }

  async function readSession(projectName: string, sessionId: string, userId: UserId): Promise<History> {
    const replay = createReplay()
    const hostTurns = new Set<unknown>()
    try {
      const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
      /** The same session may lie in two folders, whole or in part. */
      const seen = files.length > 1 ? new Set<unknown>() : null
      for (const file of files) await replayFile(file, sessionId, { replay, hostTurns, seen })
      const failedTurns = await failedTurnsOf(projectName, sessionId, userId)
      const entries = restoreFailedTurns(replay.entries, failedTurns)
      return { messages: tellFailedCalls(entries, hostTurns), omitted: replay.omitted }
    } catch (error) {
      env.log.error(`Error reading messages for session ${sessionId}:`, error)
      return { messages: [], omitted: replay.omitted }
    }
  }

  async function replayFile(
    file: string,
    sessionId: string,
    { replay, hostTurns, seen }: { replay: Replay; hostTurns: Set<unknown>; seen: Set<unknown> | null },
  ): Promise<void> {
    const { size } = await stat(file)
    if (reader.isTooLarge(file, size, PURPOSE)) return
    const recentSince = size > RECENT_BYTES ? await readTimeAt(file, size - RECENT_BYTES) : ''
    const replayLine = (line: string) => {
      const { entries, remainder } = parseLine(line)
      if (remainder) env.log.warn(`Error parsing line: ${remainder.length} characters of ${basename(file)}`)
      for (const entry of entries) {
        if (sessionIdOf(entry) !== sessionId || entry.isSidechain === true) continue
        const shown = toConversationEntry(entry)
        // What the program tells the model in the user's name was never on the page.
        if (!shown || isSdkSyntheticTranscriptEntry(shown) || seen?.has(shown.uuid)) continue
        if (shown.uuid !== undefined) seen?.add(shown.uuid)
        const words = wordsOfUser(shown)
        if (words !== null && userWordsOf(words) === '') hostTurns.add(shown.uuid)
        const inUsersWords = stripInjectedPromptContextFromTranscriptEntry(shown)
        const annotated = needs.assistant.annotateSessionEntry(sessionId, inUsersWords)
        replay.add(annotated, String(entry.timestamp) >= recentSince)
      }
    }
    for await (const lines of reader.readLines(file, PURPOSE)) lines.forEach(replayLine)
  }

  const getSessionHistory: SessionHistory['getSessionHistory'] = async (projectName, id, userId) => {
    if (!isPlainName(projectName) || isSessionDeleted(projectName, id, userId)) {
      return { messages: [], omitted: nothingOmitted() }
    }
    const sessionId = currentSessionId(needs, projectName, id)
    const key = [projectName, sessionId, userIdText(userId) ?? ''].join('\0')
    const reading = readOnce(key, () => readSession(projectName, sessionId, userId))
    const { messages, omitted } = await reading
    return { messages: [...messages], omitted: { ...omitted } }
  }

  return {
    getSessionHistory,
    getSessionMessages: async (...session) => (await getSessionHistory(...session)).messages,

    async getRecentSessionMessages(projectName, sessionId, userId) {
      if (isSessionDeleted(projectName, sessionId, userId)) return { entries: [], truncated: false }
      const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
      const tails = await Promise.all(files.map((file) => readSessionTranscriptTail(file, sessionId)))
      const failedTurns = await failedTurnsOf(projectName, sessionId, userId)
      return {
        entries: restoreFailedTurns(
          tails.flatMap((tail) => tail.entries),
          failedTurns,
        ),
        truncated: tails.some((tail) => tail.truncated),
      }
    },
  }
}

/** About when a transcript was written at this place; the empty text, which is before all times, if unknown. */
async function readTimeAt(file: string, position: number): Promise<string> {
  const handle = await open(file, 'r')
  try {
    const { buffer } = await handle.read({ buffer: Buffer.alloc(WINDOW_BYTES), position })
    return /"timestamp":"([^"]+)"/.exec(buffer.toString('latin1'))?.[1] ?? ''
  } finally {
    await handle.close()
  }
}

const SESSION_TAIL_BYTES = 512 * 1024
const MAX_ENTRIES = 100
const MAX_RESULTS = 32

interface TranscriptTail {
  /** The last messages of the session, oldest first. */
  entries: TranscriptEntry[]
  /** Whether there is more than that. */
  truncated: boolean
}

/** Reads the end of a transcript, however long it is, and again only when it has changed. */
type ReadSessionTranscriptTail = (file: string, sessionId: string) => Promise<TranscriptTail>

export function createReadSessionTranscriptTail(): ReadSessionTranscriptTail {
  const results = new Map<string, { version: string; tail: TranscriptTail }>()

  return async (file, sessionId) => {
    const { ino, size, mtimeMs, ctimeMs } = await stat(file)
    const key = `${file}\0${sessionId}`
    const version = [ino, size, mtimeMs, ctimeMs].join(' ')
    const known = results.get(key)
    if (known?.version === version) return known.tail

    const start = Math.max(0, size - SESSION_TAIL_BYTES)
    const bytes = Buffer.alloc(size - start)
    const handle = await open(file, 'r')
    let read = 0
    try {
      while (read < bytes.length) {
        const { bytesRead } = await handle.read(bytes, read, bytes.length - read, start + read)
        if (bytesRead === 0) break
        read += bytesRead
      }
    } finally {
      await handle.close()
    }
    // The first line is cut somewhere, perhaps within a character.
    const text = bytes.toString('utf8', start === 0 ? 0 : bytes.indexOf('\n') + 1, read)
    const entries: TranscriptEntry[] = []
    for (const entry of text.split('\n').flatMap((line) => parseLine(line).entries)) {
      const message = messageOf(sessionId, entry)
      if (message) entries.push(message)
    }
    const tail = {
      entries: entries.slice(-MAX_ENTRIES),
      truncated: start > 0 || entries.length > MAX_ENTRIES,
    }

    if (results.size >= MAX_RESULTS) results.delete(results.keys().next().value!)
    results.set(key, { version, tail })
    return tail
  }
}

/** Null for what belongs to another session, to a helper of the agent, or to the agent program itself. */
function messageOf(sessionId: string, entry: TranscriptEntry): TranscriptEntry | null {
  if (sessionIdOf(entry) !== sessionId || entry.isSidechain === true) return null
  if (isSdkSyntheticTranscriptEntry(entry)) return null
  const shown = toConversationEntry(entry)
  return shown?.message ? shown : null
}
