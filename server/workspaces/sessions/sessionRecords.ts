import { type Stats, statSync } from 'node:fs'
import { crc32 } from 'node:zlib'
import { stripInjectedPromptContext } from '../../../contracts/conversation/injectedPromptContext.ts'
import { isSdkSyntheticTranscriptEntry } from '../../../contracts/conversation/transcriptEntries.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { Environment } from '../../base/environment.ts'
import { parseLine, sessionIdOf, type TranscriptEntry, toConversationEntry } from './transcriptEntry.ts'
import { readWholeLines, type TranscriptReader } from './transcriptLines.ts'

const MINUTE_MS = 60_000
const TIME_TO_LIVE_MS = 60 * MINUTE_MS
const CLEANUP_INTERVAL_MS = 10 * MINUTE_MS
const MAX_ENTRIES = 10_000
const PURPOSE = 'parseJsonlSessions'

interface Entry extends Reading {
  version: string
  cachedAt: number
}

interface FileState {
  inode: number
  size: number
}

interface Reading {
  records: SessionRecord[]
  /** Missing when the file has to be read from its beginning again. */
  mark?: Mark | undefined
}

/**
 * Where a reading has ended. The agent program writes at the end of its transcripts, so that what stands before needs
 * no second look as long as it is the same file, and ends there with the same lines: they have their own ids and times.
 */
interface Mark {
  inode: number
  position: number
  /** How many bytes before the position are compared, and their checksum. */
  bytes: number
  checksum: number
}

const MARK_BYTES = 4096

/** What each transcript tells about its sessions; only what is new in a file is read. */
export interface SessionRecords {
  parseJsonlSessions(file: string): Promise<SessionRecord[]>
}

export function createSessionRecords(
  env: Environment,
  reader: TranscriptReader,
  { now = Date.now, maxEntries = MAX_ENTRIES }: { now?: () => number; maxEntries?: number } = {},
): SessionRecords {
  const cache = new Map<string, Entry>()
  /** Shared by those who ask for the same state of a file: it may have grown since a reading began. */
  const running = new Map<string, Promise<SessionRecord[]>>()
  let cleanedAt = now()

  async function parse(file: string, { mtime, size, ino }: Stats, version: string): Promise<SessionRecord[]> {
    const known = cache.get(file)
    const { records, mark } = reader.isTooLarge(file, size, PURPOSE)
      ? { records: [] }
      : await readSessions(file, { inode: ino, size }, known)
    for (const record of records) {
      record.lastActivity ||= mtime.toISOString()
      record.createdAt ||= record.lastActivity
      Object.freeze(record)
    }
    cache.delete(file)
    cache.set(file, { version, records, mark, cachedAt: now() })
    if (now() - cleanedAt > CLEANUP_INTERVAL_MS || cache.size > maxEntries) cleanup()
    return records
  }

  async function readSessions(file: string, state: FileState, known?: Reading): Promise<Reading> {
    const start = { inode: state.inode, position: 0, bytes: 0, checksum: 0 }
    const quick =
      (known?.mark && (await readOn(file, state, known.records, known.mark))) ??
      (await readOn(file, state, [], start))
    if (quick) return quick
    // Somebody sent a picture: such lines are shortened while they are read.
    const collector = createSessionCollector()
    for await (const lines of reader.readLines(file, PURPOSE)) collector.add(Buffer.from(lines.join('\n')))
    return { records: collector.finish() }
  }

  /** Entries stand in the order in which they were cached. */
  function cleanup(): void {
    cleanedAt = now()
    const before = cache.size
    for (const [file, { cachedAt }] of cache) {
      if (now() - cachedAt > TIME_TO_LIVE_MS) cache.delete(file)
    }
    if (cache.size > maxEntries) {
      for (const file of [...cache.keys()].slice(0, Math.floor(cache.size / 2))) cache.delete(file)
    }
    const removed = before - cache.size
    if (removed > 0) {
      env.log.info(`🧹 Session cache cleanup: ${removed} entries removed, ${cache.size} remaining`)
    }
  }

  return {
    async parseJsonlSessions(file) {
      // Whoever asks has just listed the file: the system answers without the disk, and sooner than another thread.
      const stats = statSync(file)
      const version = `${stats.ino}-${stats.ctimeMs}-${stats.size}`
      const known = cache.get(file)
      if (known?.version === version) return known.records
      const reading = `${version} ${file}`
      const parsing =
        running.get(reading) ?? parse(file, stats, version).finally(() => running.delete(reading))
      running.set(reading, parsing)
      return parsing
    },
  }
}

/** Reads what follows the mark; undefined when that isn't this file's, or a line is too long. */
async function readOn(
  file: string,
  { inode, size }: FileState,
  earlier: readonly SessionRecord[],
  mark: Mark,
): Promise<Reading | undefined> {
  if (mark.inode !== inode || mark.position >= size) return undefined
  const collector = createSessionCollector(earlier)
  let next: Mark | undefined
  let seen = mark.bytes
  const isWhole = await readWholeLines(file, { from: mark.position - seen, to: size }, (lines) => {
    if (seen > 0 && crc32(lines.subarray(0, seen)) !== mark.checksum) return false
    collector.add(lines.subarray(seen))
    seen = 0
    const end = lines.subarray(-MARK_BYTES)
    // Of a line that is still being written, the rest would be taken for another.
    const isComplete = end.at(-1) === LINE_FEED
    next = isComplete ? { inode, position: size, bytes: end.length, checksum: crc32(end) } : undefined
    return true
  })
  if (!isWhole) return undefined
  const records = collector.finish()
  // Without a time of its own a session gets the file's, which changes.
  const isDated = records.every(({ lastActivity }) => lastActivity !== '')
  return { records, mark: isDated ? next : undefined }
}

export const UNTITLED = 'New Session'

const LINE_FEED = 0x0a

/** What a transcript tells about a session, without its messages. */
export interface SessionRecord {
  id: string
  /** The user's first words, until somebody gives the session a title. */
  summary: string
  messageCount: number
  /** ISO times of the newest and the oldest entry. */
  lastActivity: string
  createdAt: string
  /** The folder in which the session was started. */
  cwd?: string
}

/** Collects one record for each session; transcripts of earlier releases held several. */
interface SessionCollector {
  /** Takes the next lines; only those that have to be understood are decoded. */
  add(lines: Buffer): void
  finish(): SessionRecord[]
}

function createSessionCollector(earlier: readonly SessionRecord[] = []): SessionCollector {
  const records = new Map(earlier.map((record) => [record.id, { ...record }]))
  let current: SessionRecord | undefined

  function addEntry(entry: TranscriptEntry): void {
    const id = sessionIdOf(entry)
    if (!id || entry.isSidechain === true) return
    // The program titles a branch when it makes it; the messages in it are as old as they were.
    if (entry.type === 'custom-title') noteTime(records.get(id), entry)
    const { message } = toConversationEntry(entry) ?? {}
    if (!isRecord(message)) return
    current = records.get(id) ?? { id, summary: UNTITLED, messageCount: 0, lastActivity: '', createdAt: '' }
    records.set(id, current)
    current.messageCount++
    noteTime(current, entry)
    if (current.cwd === undefined && typeof entry.cwd === 'string') current.cwd = entry.cwd
    if (current.summary === UNTITLED) current.summary = titleFrom(entry, message) ?? UNTITLED
  }

  return {
    add(lines) {
      const look = createGlance(lines)
      const parse = (from: number, to: number) => parseLine(lines.toString('utf8', from, to)).entries
      /** Where the last message lies that was only counted: its time is still of interest. */
      let lastFrom = -1
      let lastTo = -1
      const noteLast = () => {
        if (lastFrom === -1) return
        for (const entry of parse(lastFrom, lastTo)) noteTime(current, entry)
        lastFrom = -1
      }
      for (let from = 0, to = 0; from < lines.length; from = to + 1) {
        to = lines.indexOf(LINE_FEED, from)
        if (to === -1) to = lines.length
        const seen = look(from, to, current?.id)
        if (seen === 'nothing') continue
        if (current && (seen === 'answer' || (seen === 'words' && current.summary !== UNTITLED))) {
          current.messageCount++
          lastFrom = from
          lastTo = to
          continue
        }
        noteLast()
        parse(from, to).forEach(addEntry)
      }
      noteLast()
    },
    finish: () => [...records.values()],
  }
}

function noteTime(record: SessionRecord | undefined, { timestamp }: TranscriptEntry): void {
  if (!record || typeof timestamp !== 'string') return
  if (record.lastActivity === '' || timestamp > record.lastActivity) record.lastActivity = timestamp
  if (record.createdAt === '' || timestamp < record.createdAt) record.createdAt = timestamp
}

/** Only words that somebody typed: what tools answer is stored in the user's name as well. */
function titleFrom(entry: TranscriptEntry, { role, content }: Record<string, unknown>): string | null {
  if (role !== 'user' || entry.promptSource === 'system' || isSdkSyntheticTranscriptEntry(entry)) return null
  const isToolResult = Array.isArray(content) && content.some((part) => part?.type === 'tool_result')
  return isToolResult ? null : buildSessionSummaryFromContent(content)
}

/**
 * What a line is: a message of the session, which the user wrote or the agent, nothing of interest, or
 * something that has to be parsed.
 */
type Glance = (from: number, to: number, sessionId?: string) => 'words' | 'answer' | 'nothing' | 'unclear'

/** What tells entries apart stands within so much of their beginnings and ends; if not, they are parsed. */
const EDGE_BYTES = 512

/**
 * Tells most lines apart without parsing them, which would take longer than everything else about a list: of a
 * long line only both ends are looked at. It relies on one thing: inside a string every quotation mark is
 * escaped.
 */
function createGlance(bytes: Buffer): Glance {
  let glued = -1
  let session = { id: '', mark: '' }

  /** Where the line break between two entries was never written. */
  function isGlued(from: number, to: number): boolean {
    if (glued < from) glued = bytes.indexOf('}{"', from)
    if (glued === -1) glued = Number.POSITIVE_INFINITY
    return glued < to
  }

  return (from, to, sessionId = '') => {
    const head = bytes.toString('latin1', from, Math.min(to, from + EDGE_BYTES))
    if (head.startsWith('{"type":"api-request')) return 'nothing'
    const start = MESSAGE_START.exec(head)
    if (!start) {
      const line = head.length === to - from ? head : bytes.subarray(from, to)
      const isTitle = head.startsWith('{"type":"custom-title"')
      return isTitle || line.includes('"message":') || line.includes('"queued_command"')
        ? 'unclear'
        : 'nothing'
    }
    if (session.id !== sessionId) session = { id: sessionId, mark: `"sessionId":"${sessionId}"` }
    const tail = bytes.toString('latin1', Math.max(from, to - EDGE_BYTES), to)
    if (!tail.includes(session.mark) || tail.includes('"task_notification"') || isGlued(from, to)) {
      return 'unclear'
    }
    if (start[1] === 'user') return 'words'
    return tail.includes('"type":"assistant"') ? 'answer' : 'unclear'
  }
}

/** The user's entries say so in front of the message, the agent's behind it. */
const MESSAGE_START =
  /^\{"parentUuid":(?:null|"[^"]*"),"isSidechain":false,(?:"(?!type")\w+":"(?:[^"\\]|\\.)*",)*(?:"type":"(user)",)?"message":\{/

const LONGEST = 50

/** What people type to see whether anybody is there says nothing about the conversation. */
const GREETINGS = new Set(['warmup', 'hello', 'hi', '你好', 'test', 'testing', 'start', 'begin'])

/** The beginning of what the user said, as a title for want of a better one; null when it says nothing. */
export function buildSessionSummaryFromContent(content: unknown): string | null {
  const text = stripInjectedPromptContext(extractTextFromMessageContent(content)).trim()
  if (text === '' || text.startsWith('<command-name>')) return null
  if (GREETINGS.has(text.toLowerCase()) || text.includes('Automatically configured tool permissions'))
    return null
  if (text.length <= LONGEST) return text
  // Half an emoji would show as a broken character.
  return `${text.slice(0, LONGEST).replace(/[\uD800-\uDBFF]$/, '')}...`
}

function extractTextFromMessageContent(content: unknown): string {
  if (typeof content === 'string') return content.trim()
  if (Array.isArray(content)) return content.filter(isRecord).map(textOfPart).join('\n').trim()
  return isRecord(content) ? textOfPart(content).trim() : ''
}

function textOfPart({ text, content }: Record<string, unknown>): string {
  if (typeof text === 'string') return text
  return typeof content === 'string' ? content : ''
}
