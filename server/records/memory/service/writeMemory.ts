import type { SessionMessage } from './openVikingClient.ts'

/** Something that is to be remembered as it stands. */
export interface MemoryText {
  title?: string
  summary?: string
  content?: string
  memoryType?: string
  tags?: readonly string[]
  confidence?: number
}

/** The service reads nothing but the words of a message, so that what kind of memory it is stands there, too. */
export function memoryMessage(memory: MemoryText): SessionMessage {
  const { title, summary, content, memoryType = 'memory', tags = [], confidence } = memory
  const body = [title, summary, content].filter((text) => text?.trim()).join('\n') || 'memory write'
  const ownTags = [...new Set(tags.filter(Boolean))]
  const marks = [
    memoryType && `[记忆类型: ${memoryType}]`,
    ownTags.length > 0 && `[标签: ${ownTags.join(', ')}]`,
    confidence !== undefined && Number.isFinite(confidence) && `[置信度: ${confidence.toFixed(2)}]`,
  ].filter(Boolean)
  return userSays([...marks, body.trim()].join(' '))
}

export const userSays = (text: string): SessionMessage => ({ role: 'user', parts: [{ type: 'text', text }] })
