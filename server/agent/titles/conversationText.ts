import { isRecord } from '../../../contracts/isRecord.ts'
import type { SDKResultMessage } from '../live/agentSdk.ts'

/**
 * What was said, for a model that only has to see what it is about: without pictures, encoded data and tags,
 * and with files by their names alone.
 */
export function sanitizeConversationText(value: unknown): string {
  return textIn(value)
    .replace(/data:\S*/gi, ' ')
    .replace(/[A-Za-z0-9+/]{120,}={0,2}/g, ' ')
    .replace(/<[^>]{1,200}>/g, ' ')
    .replace(MENTIONED_FILE, (_, path: string) => lastSegment(path))
    .replace(PATH, (path) => (DATE.test(path) ? path : lastSegment(path)))
    .replace(/\s+/g, ' ')
    .trim()
}

/** Not the second half of a mail address. */
const MENTIONED_FILE = /(?<!\w)@([^\s/\\]+(?:[/\\][^\s/\\]+)*)/g
/** Also one that begins with a folder's name, as long as that can't be a part of the sentence. */
const PATH = /(?:[A-Za-z]:|(?<![\w.~-])[\w.~-]+)?(?:[/\\][^\s/\\]+){2,}/g
const DATE = /^\d{1,4}\/\d{1,2}\/\d{1,4}/

const lastSegment = (path: string) => path.split(/[/\\]/).at(-1)!

function textIn(value: unknown): string {
  if (!Array.isArray(value)) return ownTextOf(value)
  return value.map(ownTextOf).filter(Boolean).join('\n')
}

function ownTextOf(value: unknown): string {
  if (typeof value === 'string') return value
  if (!isRecord(value)) return ''
  if (typeof value.text === 'string') return value.text
  return typeof value.content === 'string' ? value.content : ''
}

const QUOTES = ['""', "''", '“”', '‘’']

/** Without the quotes around the whole text, of which only one layer goes. */
export function stripWrappingQuotes(text: string): string {
  const trimmed = text.trim()
  const isWrapped = QUOTES.some(([open, close]) => trimmed[0] === open && trimmed.at(-1) === close)
  return isWrapped && trimmed.length > 2 ? trimmed.slice(1, -1).trim() : trimmed
}

/** The only line of a model's answer, without what marks it as an item or names it; null for anything else. */
export function onlyLineOf(value: unknown, labels: RegExp): string | null {
  if (typeof value !== 'string') return null
  const lines = value.split(/\r?\n/).flatMap((line) => line.trim() || [])
  const [line] = lines
  if (line === undefined || lines.length > 1) return null
  // A number may also be a date or a version.
  return line
    .replace(/^(?:[-*]+|\d+[.)](?!\d))\s*/, '')
    .replace(labels, '')
    .trim()
}

export const hasEmoji = (text: string) => /\p{Extended_Pictographic}/u.test(text)

/** Characters as a reader counts them, without white space. */
export const countCharacters = (text: string) => [...text.replace(/\s/g, '')].length

/** One session of one user, as the generators of texts tell them apart. */
export interface SessionKey {
  userId?: string | number | null | undefined
  /** The workspace key. */
  projectName: string | null | undefined
  sessionId: string | null | undefined
}

export const sessionKey = ({ userId, projectName, sessionId }: SessionKey) =>
  [userId || 'default', projectName, sessionId].join(':')

/** How a turn has ended, as far as the texts about its conversation care. */
export interface TurnOutcome {
  resultMessage: Pick<SDKResultMessage, 'subtype' | 'is_error'> | null
  /** The user has stopped it. */
  aborted: boolean
}

export function endedWell({ resultMessage }: Pick<TurnOutcome, 'resultMessage'>): boolean {
  return !!resultMessage && !resultMessage.is_error && !/^error/i.test(resultMessage.subtype)
}
