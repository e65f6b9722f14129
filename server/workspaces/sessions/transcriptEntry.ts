import {
  isSdkBookkeepingTranscriptEntry,
  isSdkSyntheticTranscriptEntry,
} from '../../../contracts/conversation/transcriptEntries.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import { parseJson } from '../../base/data/jsonValues.ts'

/** One line of a transcript as the agent program wrote it; only what is read here has a type. */
export interface TranscriptEntry {
  type?: unknown
  sessionId?: unknown
  session_id?: unknown
  uuid?: unknown
  timestamp?: unknown
  cwd?: unknown
  isSidechain?: unknown
  message?: unknown
  [field: string]: unknown
}

/** Entries of the conversation that carry no message: notices, summaries and the ends of turns. */
const WITHOUT_MESSAGE: readonly unknown[] = ['system', 'summary', 'result']

export function sessionIdOf(entry: TranscriptEntry): string | undefined {
  const id = entry.sessionId ?? entry.session_id
  return typeof id === 'string' && id !== '' ? id : undefined
}

/**
 * The entry as a part of the conversation; null for the many others that the agent program keeps beside it:
 * its requests to the model, and what it told the model about the machine.
 */
export function toConversationEntry(entry: TranscriptEntry): TranscriptEntry | null {
  if (entry.type === 'attachment') return steeredWords(entry)
  if (isSdkBookkeepingTranscriptEntry(entry) || isStopgap(entry.message) || isTaskNotice(entry)) return null
  return isRecord(entry.message) || WITHOUT_MESSAGE.includes(entry.type) ? entry : null
}

/** In the user's name the program tells the model that something in the background has ended. */
const isTaskNotice = ({ origin }: TranscriptEntry) => isRecord(origin) && origin.kind === 'task-notification'

/** After a stop or a failure the program writes these in the user's and in the agent's name. */
const STOPGAPS = [
  '[Request interrupted by user]',
  '[Request interrupted by user for tool use]',
  'No response requested.',
]

function isStopgap(message: unknown): boolean {
  if (!isRecord(message) || (message.role === 'assistant' && message.model !== '<synthetic>')) return false
  const { content } = message
  const text = Array.isArray(content) && content.length === 1 ? content[0]?.text : content
  return STOPGAPS.includes(text)
}

/** What the user says while a turn is running is stored as an attachment of the turn, not as a message. */
function steeredWords(entry: TranscriptEntry): TranscriptEntry | null {
  const { attachment, rendered: _, renderedRole: __, ...rest } = entry
  if (!isRecord(attachment) || attachment.type !== 'queued_command') return null
  if ((attachment.commandMode ?? 'prompt') !== 'prompt' || !attachment.prompt) return null
  return { ...rest, type: 'user', message: { role: 'user', content: attachment.prompt } }
}

/** What the user says with the entry; null for one of the agent, and for what tools answer in the user's name. */
export function wordsOfUser(entry: TranscriptEntry): string | null {
  const { message } = entry
  if (!isRecord(message) || message.role !== 'user' || isSdkSyntheticTranscriptEntry(entry)) return null
  const { content } = message
  const text = Array.isArray(content)
    ? content.flatMap((part) => (typeof part?.text === 'string' ? [part.text] : [])).join('\n')
    : content
  if (typeof text !== 'string') return null
  const words = text.trim()
  return (words.startsWith('<command-') ? typedCommand(words) : words) || null
}

const COMMAND_PARTS = [/<command-name>(.*?)<\/command-name>/s, /<command-args>(.*?)<\/command-args>/s]

/** A command as the user typed it, which is stored in pieces. */
function typedCommand(text: string): string {
  const parts = COMMAND_PARTS.map((part) => part.exec(text)?.[1]?.trim())
  return parts.filter(Boolean).join(' ')
}

interface ParsedLine {
  entries: TranscriptEntry[]
  /** What could not be parsed: the rest of a line that is still being written, or was cut by a crash. */
  remainder: string
}

/** The entries of one line: one, or several when the line break between two was never written. */
export function parseLine(line: string): ParsedLine {
  const entries: TranscriptEntry[] = []
  const take = (value: unknown) => {
    if (isRecord(value)) entries.push(value)
  }
  let rest = line.trim()
  while (rest !== '') {
    const whole = parseJson(rest)
    if (whole !== undefined) {
      take(whole)
      return { entries, remainder: '' }
    }
    const end = endOfFirstObject(rest)
    const first = end === -1 ? undefined : parseJson(rest.slice(0, end))
    if (first === undefined) return { entries, remainder: rest }
    take(first)
    rest = rest.slice(end).trim()
  }
  return { entries, remainder: '' }
}

/** The place after the first object; a brace inside a string closes nothing. */
function endOfFirstObject(text: string): number {
  let depth = 0
  for (let at = 0; at < text.length; at++) {
    switch (text[at]) {
      case '"':
        at = endOfString(text, at)
        if (at === -1) return -1
        break
      case '{':
        depth++
        break
      case '}':
        depth--
        if (depth <= 0) return at + 1
    }
  }
  return -1
}

/** The place of the quotation mark that closes the string which opens here. */
function endOfString(text: string, opening: number): number {
  for (let end = text.indexOf('"', opening + 1); end !== -1; end = text.indexOf('"', end + 1)) {
    let before = end
    while (text[before - 1] === '\\') before--
    if ((end - before) % 2 === 0) return end
  }
  return -1
}
