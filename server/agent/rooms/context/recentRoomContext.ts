import { open, realpath, stat } from 'node:fs/promises'
import { basename, relative, resolve, sep } from 'node:path'
import {
  stripInjectedPromptContext,
  userWordsOf,
} from '../../../../contracts/conversation/injectedPromptContext.ts'
import { roomAnswerText } from '../../../../contracts/conversation/roomAnswerText.ts'
import {
  isSdkBookkeepingTranscriptEntry,
  isSdkSyntheticTranscriptEntry,
} from '../../../../contracts/conversation/transcriptEntries.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { opennessOf } from '../../../base/files/systemPaths.ts'
import { firstCharacters, lastCharacters } from '../../../base/text/clipText.ts'
import { sortByTime } from '../../../base/transcript/sortByTime.ts'
import type { RoomsNeeds } from '../needs.ts'
import type { RoomMessageRow } from '../store/messageRows.ts'
import type { SessionRoomStore } from '../store/sessionRoomStore.ts'
import { readRecord } from '../storedJson.ts'
import { displayAuthorName, type RoomScope } from '../vocabulary.ts'

const CONTEXT_CHARS = 4000
const OMITTED = '（更早的对话已省略）\n'

export interface ContextMessage {
  role: 'user' | 'assistant'
  content: string
}

type Room = RoomScope & { employeeName: string | null }

export type GetRecentRoomContext = (room: Room, beforeSeq: number) => Promise<ContextMessage[]>

/** What was said last in a conversation and with the assistant beside it, oldest first. */
export function createGetRecentRoomContext(needs: RoomsNeeds, store: SessionRoomStore): GetRecentRoomContext {
  return async (room, beforeSeq) => {
    const { conversationId, workspaceId, userId } = room
    const { entries, truncated } = await needs.sessions.getRecentSessionMessages(
      workspaceId,
      conversationId,
      userId,
    )
    const spoken = entries.flatMap((entry) => {
      const message = visibleText(entry)
      if (!message) return []
      const speaker = message.role === 'user' ? '用户' : (room.employeeName ?? '助手')
      return [{ ...message, content: `[${speaker}] ${message.content}` }]
    })
    const asked = listExchanges(store, { conversationId, workspaceId, userId }, beforeSeq)
    return keepNewest(sortByTime([...spoken, ...asked]), truncated)
  }
}

/** The assistant's answers in the room and the questions that they answer. */
function listExchanges(store: SessionRoomStore, scope: RoomScope, beforeSeq: number) {
  // More than there is room for, since not all of a stored text is shown.
  const listed = store.listRecentExchanges({ scope, beforeSeq, chars: 2 * CONTEXT_CHARS })
  return (listed.ok ? listed.messages : []).map((row) => ({
    role: row.author_kind === 'user' ? ('user' as const) : ('assistant' as const),
    content: wordsOf(row),
    timestamp: row.created_at,
  }))
}

/** The assistant would copy a label in front of its own earlier answers into the next one. */
function wordsOf(row: RoomMessageRow): string {
  const text = roomAnswerText(row.content, readRecord(row.usage_json).retrieved as boolean | undefined)
  if (row.author_kind === 'mivo') return text
  return `[${displayAuthorName({ kind: row.author_kind, name: row.author_name }, '用户')}] ${text}`
}

function keepNewest(messages: ContextMessage[], wasTruncated: boolean): ContextMessage[] {
  const kept: ContextMessage[] = []
  let left = CONTEXT_CHARS
  let isShortened = wasTruncated
  for (const { role, content } of messages.toReversed()) {
    if (left <= 0) {
      isShortened = true
      break
    }
    const text = lastCharacters(content, left)
    if (text.length < content.length) isShortened = true
    if (text !== '') kept.unshift({ role, content: text })
    left -= content.length
  }
  const first = kept[0]
  if (first && isShortened) first.content = OMITTED + first.content
  return kept
}

interface VisibleText {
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
  const text = spokenText(content)
  const shown = role === 'user' ? userWordsOf(text) : stripInjectedPromptContext(text).trim()
  const timestamp = typeof entry.timestamp === 'string' ? entry.timestamp : null
  return shown === '' ? null : { role, content: shown, timestamp }
}

/** Nothing when the message calls a tool or carries what one answered. */
function spokenText(content: unknown): string {
  if (typeof content === 'string') return content
  const blocks = Array.isArray(content) ? content.filter(isRecord) : []
  if (blocks.some(({ type }) => /tool_(use|result)$/.test(String(type)))) return ''
  return blocks
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
    .join('\n')
}

const MAX_FILES = 10
const MAX_CHARS = 20_000
const MAX_FILE_BYTES = 80_000
const READABLE = /\.(txt|md|csv|tsv|json|ya?ml|xml|html|jsx?|tsx?|py|css|sql|log)$/i

/** The text of the files that a question names, as far as they lie in its workspace and can be read. */
export async function readRoomFileRefs(projectPath: string, refs: readonly unknown[]): Promise<string> {
  const workspace = await realpath(projectPath)
  const parts: string[] = []
  let left = MAX_CHARS
  for (const ref of refs.slice(0, MAX_FILES)) {
    const part = await readRef(workspace, isRecord(ref) ? ref.path : ref, left)
    left -= part.chars
    parts.push(part.text)
  }
  return parts.join('\n\n')
}

interface Part {
  text: string
  /** How much of the budget it takes. */
  chars: number
}

async function readRef(workspace: string, ref: unknown, left: number): Promise<Part> {
  if (typeof ref !== 'string') return note('文件引用无效')
  const name = basename(ref)
  try {
    // Links are followed first: one inside the workspace may lead out of it.
    const path = await realpath(resolve(workspace, ref))
    const file = await stat(path)
    if (path === workspace || !isPathInside(workspace, path) || !file.isFile()) return outOfReach(name)
    // What the system keeps there about others isn't for a question either.
    if (opennessOf(relative(workspace, path).replaceAll(sep, '/')) === 'closed') return outOfReach(name)
    if (!READABLE.test(path) || file.size > MAX_FILE_BYTES || left <= 0) {
      return note(`${name}（${file.size} 字节；未读取正文）`)
    }
    const text = await readStart(path)
    if (text.includes('\0')) return note(`${name}（非文本，未读取正文）`)
    const kept = firstCharacters(text, left)
    return { text: `文件 ${name}（引用资料）\n${kept}`, chars: kept.length }
  } catch {
    return outOfReach(name)
  }
}

const note = (text: string): Part => ({ text, chars: 0 })

const outOfReach = (name: string) => note(`${name}（不可读取或路径超出场所）`)

/** The file may have grown since its size was asked for. */
async function readStart(path: string): Promise<string> {
  const file = await open(path, 'r')
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_FILE_BYTES))
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
