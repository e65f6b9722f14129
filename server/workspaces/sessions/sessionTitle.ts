import { stripInjectedPromptContext } from '../../../contracts/conversation/injectedPromptContext.ts'
import { isRecord } from '../../../contracts/isRecord.ts'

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
