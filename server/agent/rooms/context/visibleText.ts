import {
  stripInjectedPromptContext,
  userWordsOf,
} from '../../../../contracts/conversation/injectedPromptContext.ts'
import {
  isSdkBookkeepingTranscriptEntry,
  isSdkSyntheticTranscriptEntry,
} from '../../../../contracts/conversation/transcriptEntries.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'

export interface VisibleText {
  role: 'user' | 'assistant'
  content: string
  timestamp: string | null
}

/** What a person reads of a transcript entry: the user's own words or the agent's text, never its work. */
export function visibleText(entry: unknown): VisibleText | null {
  if (!isRecord(entry) || isSdkBookkeepingTranscriptEntry(entry) || isSdkSyntheticTranscriptEntry(entry)) {
    return null
  }
  const { role, content } = isRecord(entry.message) ? entry.message : {}
  if (role !== 'user' && role !== 'assistant') return null
  const text = textOf(content)
  const shown = role === 'user' ? userWordsOf(text) : stripInjectedPromptContext(text).trim()
  const timestamp = typeof entry.timestamp === 'string' ? entry.timestamp : null
  return shown === '' ? null : { role, content: shown, timestamp }
}

/** Nothing when the message calls a tool or carries what one answered. */
function textOf(content: unknown): string {
  if (typeof content === 'string') return content
  const blocks = Array.isArray(content) ? content.filter(isRecord) : []
  if (blocks.some(({ type }) => /tool_(use|result)$/.test(String(type)))) return ''
  return blocks
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
    .join('\n')
}
