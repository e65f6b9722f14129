import { isSdkSyntheticTranscriptEntry } from '../../../contracts/conversation/transcriptEntries.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import { createGlance } from './glance.ts'
import { parseLine } from './parseLine.ts'
import { buildSessionSummaryFromContent } from './sessionTitle.ts'
import { sessionIdOf, type TranscriptEntry, toConversationEntry } from './transcriptEntry.ts'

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
export interface SessionCollector {
  /** Takes the next lines; only those that have to be understood are decoded. */
  add(lines: Buffer): void
  finish(): SessionRecord[]
}

export function createSessionCollector(): SessionCollector {
  const records = new Map<string, SessionRecord>()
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
