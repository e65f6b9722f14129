import { buildInjectedPromptSuffix } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { ClientFile } from '../store/files.ts'

export interface ChatMessage {
  role: string
  content?: unknown
}

const INSTRUCTION_ROLES = ['system', 'developer']
const SPEAKERS: Record<string, string> = { user: '用户', assistant: '助手', tool: '工具' }

/** The text of a message, which may come in parts; pictures and sounds have none. */
export function normalizeMessageContent(content: unknown): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map((part) => stringOf(recordOf(part).text)).join('')
  return stringOf(recordOf(content).text)
}

/**
 * What the agent is told. The whole history comes with every call: an agent that remembers the conversation only gets
 * what follows its last answer, any other one all of it.
 */
export function composePrompt(given: readonly ChatMessage[], isContinued: boolean): string {
  const messages = given
    .map(({ role, content }) => ({ role, text: normalizeMessageContent(content).trim() }))
    .filter(({ text }) => text !== '')
  const answeredAt = messages.findLastIndex(({ role }) => role === 'assistant')
  const relevant = isContinued ? messages.slice(answeredAt + 1) : messages
  const instructions = relevant.filter(({ role }) => INSTRUCTION_ROLES.includes(role))
  const spoken = relevant.filter(({ role }) => !INSTRUCTION_ROLES.includes(role))
  const askedAt = spoken.findLastIndex(({ role }) => role !== 'assistant')
  const present = spoken[askedAt]
  if (!present) return ''
  const earlier = spoken.toSpliced(askedAt, 1)
  if (instructions.length === 0 && earlier.length === 0) return present.text
  return [
    ...section(
      '【调用方的要求】',
      instructions.map(({ text }) => text),
    ),
    ...section(
      '【此前的对话】',
      earlier.map(({ role, text }) => `${SPEAKERS[role] ?? role}：${text}`),
    ),
    ...section('【现在要回答的话】', [present.text]),
  ].join('\n\n')
}

const section = (title: string, texts: string[]) => (texts.length > 0 ? [[title, ...texts].join('\n')] : [])

export function withFiles(prompt: string, files: readonly ClientFile[]): string {
  if (files.length === 0) return prompt
  const lines = files.map(({ filename, storagePath }) => `- ${filename}：${storagePath}`)
  return `${prompt}\n\n【随附的文件】\n${lines.join('\n')}`
}

/** The files that a request names by their ids. */
export function extractFileIdsFromRequest(body: { file_ids?: unknown; attachments?: unknown }): string[] {
  if (Array.isArray(body.file_ids)) return body.file_ids.map(stringOf).filter(Boolean)
  const attached = listOf(body.attachments).map(recordOf)
  return attached.map((entry) => stringOf(entry.file_id) || stringOf(entry.fileId)).filter(Boolean)
}

/** Marked, or people would read it as words of the program, in titles for instance. */
const HINT = buildInjectedPromptSuffix('（没有人在场回答问题：遇到不确定之处，请自行作出合理假设并继续。）')

/** For tasks. A repeated one carries it already. */
export function applyNonInteractiveHint(prompt: string): string {
  const text = prompt.trim()
  return text === '' || text.endsWith(HINT) ? text : text + HINT
}
