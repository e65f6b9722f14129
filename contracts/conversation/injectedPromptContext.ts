import { isRecord } from '../isRecord.ts'

/**
 * The agent records a turn's whole prompt as the user's message, with everything that the host put into it.
 * These marks tell the two apart, so that history and titles show, and quotes rest on, the user's own words.
 */

const HOST_TURN_MARKER = '<!-- kavro:host-turn -->'
const CONTEXT_START = '<!-- kavro:injected-context -->'
const CONTEXT_END = '<!-- /kavro:injected-context -->'

/** First line of the turn with which the assistant wakes up on its own; the duty's description follows. */
export const PROACTIVE_SOURCE_MARKER = '<!-- kavro:proactive-source -->'

/** Stored transcripts still hold host turns and memories from before they were marked. */
const UNMARKED_HOST_TURNS: readonly string[] = ['## 这是一件由 Oza 跟进的工作', '## 这件工作按新约定接着做']
const UNMARKED_MEMORIES = /^## 与当前工作相关的历史记忆\n\n(?:- .*(?:\n|$))+\n*/

/** Makes quoted text safe: it can neither open nor close a mark. */
export function neutralizeMarkers(text: string): string {
  return text.replaceAll('<!--', '＜!--').replaceAll('-->', '--＞')
}

/** The host's context as a marked block, to stand in front of the user's words. */
export function buildInjectedPromptPrefix(context: string | null | undefined): string {
  return context ? `${markContext(context)}\n\n` : ''
}

/** The host's context as a marked block, to follow the user's words. */
export function buildInjectedPromptSuffix(context: string | null | undefined): string {
  return context ? `\n\n${markContext(context)}` : ''
}

/** Puts the host's context in front of a prompt. A host turn keeps its marker as the first line. */
export function prependInjectedPromptContext(
  prompt: string | null | undefined,
  context: string | null | undefined,
): string {
  const text = prompt ?? ''
  const prefix = buildInjectedPromptPrefix(context)
  if (!prefix || !text.startsWith(HOST_TURN_MARKER)) return prefix + text
  return markHostTurn(prefix + withoutHostTurnMarker(text))
}

/** Marks a turn that the host wrote whole. */
export function markHostTurn(text: string): string {
  return `${HOST_TURN_MARKER}\n${text}`
}

/** What the user said in a turn; nothing when the host wrote it, whatever else it holds. */
export function userWordsOf(text: unknown): string {
  if (typeof text !== 'string') return ''
  // The host's blocks go first: what they quote must not decide where a reminder ends.
  const words = withoutBlocks(withoutContext(text), '<system-reminder>', '</system-reminder>').trim()
  const byHost = [HOST_TURN_MARKER, PROACTIVE_SOURCE_MARKER, ...UNMARKED_HOST_TURNS]
  return byHost.some((start) => words.startsWith(start)) ? '' : words
}

/** A turn as history shows it. Where nothing of the user's is left, the host's text is what there is to show. */
export function stripInjectedPromptContext<T>(text: T): T | string {
  if (typeof text !== 'string') return text
  if (text.startsWith(HOST_TURN_MARKER))
    return stripInjectedPromptContext(withoutHostTurnMarker(text)) || text
  const shown = withoutContext(text)
  return shown === text ? text : shown.trim() || text
}

/** The same for a message's content, a text or a list of parts; what doesn't change stays the same object. */
export function stripInjectedPromptContextFromMessageContent<T>(content: T): T {
  if (!Array.isArray(content)) return stripInjectedPromptContext(content) as T
  const parts = content.map((part: unknown) => {
    if (!isRecord(part) || part.type !== 'text' || typeof part.text !== 'string') return part
    const text = stripInjectedPromptContext(part.text)
    return text === part.text ? part : { ...part, text }
  })
  return parts.some((part, index) => part !== content[index]) ? (parts as T) : content
}

/** The same for a transcript entry, of which only the user's messages carry the host's context. */
export function stripInjectedPromptContextFromTranscriptEntry<T>(entry: T): T {
  if (!isRecord(entry) || !isRecord(entry.message) || entry.message.role !== 'user') return entry
  const content = stripInjectedPromptContextFromMessageContent(entry.message.content)
  return content === entry.message.content ? entry : { ...entry, message: { ...entry.message, content } }
}

/** The turn as it was before context was put in front of it. */
export function stripLeadingInjectedContext(text: string): string {
  let rest = text
  while (rest.startsWith(CONTEXT_START)) {
    const end = rest.indexOf(CONTEXT_END)
    if (end < 0) break
    rest = rest.slice(end + CONTEXT_END.length).replace(/^\n{1,2}/, '')
  }
  return rest
}

/** Whether a duty started the turn, and not the user. */
export function isProactiveSourceTurn(text: unknown): boolean {
  return typeof text === 'string' && stripLeadingInjectedContext(text).startsWith(PROACTIVE_SOURCE_MARKER)
}

function markContext(context: string): string {
  return `${CONTEXT_START}\n${neutralizeMarkers(context)}\n${CONTEXT_END}`
}

function withoutHostTurnMarker(text: string): string {
  return text.slice(HOST_TURN_MARKER.length).replace(/^\n/, '')
}

function withoutContext(text: string): string {
  return withoutBlocks(text, CONTEXT_START, CONTEXT_END).replace(UNMARKED_MEMORIES, '')
}

/** Removes everything from each start to the end that follows it; a start without an end is ordinary text. */
function withoutBlocks(text: string, start: string, end: string): string {
  let kept = ''
  let from = 0
  for (;;) {
    const opened = text.indexOf(start, from)
    const closed = opened < 0 ? -1 : text.indexOf(end, opened)
    if (closed < 0) return kept + text.slice(from)
    kept += text.slice(from, opened)
    from = closed + end.length
  }
}
