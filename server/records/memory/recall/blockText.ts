/*
 * Writes context items as a bulleted prompt text under one header, in the order given, until the
 * character budget is used up.
 */
import { clipText } from '../../../base/text/clipText.ts'
import type { ContextItem } from '../service/contextItem.ts'

export const HEADER = '## 与当前工作相关的历史记忆\n\n'
const LABELS: Readonly<Record<string, string>> = { memory: '历史记忆', resource: '知识库', skill: '技能' }
const MOST_CHARS_OF_ITEM = 180

export interface BlockText {
  text: string
  includedCount: number
  truncated: boolean
}

/** As many as there is room for, and the first in any case. */
export function buildTextWithinBudget(items: readonly ContextItem[], maxChars: number): BlockText {
  const bullets: string[] = []
  let length = HEADER.length
  for (const { contextType, abstract, overview } of items) {
    const bullet = `- ${LABELS[contextType] ?? LABELS.memory}：${clipText((abstract || overview).trim(), MOST_CHARS_OF_ITEM)}`
    // Stops at the first bullet that does not fit, even if a shorter one follows. The 1 is the
    // line break: the header takes 17, so with maxChars 30 one bullet of 8 makes 26 and a second
    // would make 35.
    if (bullets.length > 0 && length + bullet.length + 1 > maxChars) break
    bullets.push(bullet)
    length += bullet.length + 1
  }
  const truncated = bullets.length < items.length
  return {
    text: bullets.length > 0 ? HEADER + bullets.join('\n') : '',
    includedCount: bullets.length,
    truncated,
  }
}
