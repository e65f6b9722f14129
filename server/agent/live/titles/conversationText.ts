import { isRecord } from '../../../../contracts/isRecord.ts'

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
