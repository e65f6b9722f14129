import type { PaperBlock } from '../../../../contracts/body/paper.ts'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { clipText, firstCharacters } from '../../../base/text/clipText.ts'

/** An answer as devices show it: a sentence that says it all, and blocks of plain text. */

const TITLE_MAX = 60
const GIST_MAX = 40
const BLOCKS_MAX = 200
const PARAGRAPH_MAX = 20_000
const BULLET_MAX = 4000
const BULLETS_MAX = 100

const LIST_MARK = /^\s*(?:[-•*·]|\d{1,3}[.、)）])\s+/

/** The first sentence of a reply, when it is short enough to stand for all of it. Nobody ever writes another one. */
export function gistOf(text: string, limit = GIST_MAX): string | null {
  const sentence = /^[^\r\n。！？!?]*[。！？!?]?/.exec(text.trimStart())![0].trim()
  const isConclusion = sentence !== '' && [...sentence].length <= limit && !LIST_MARK.test(sentence)
  return isConclusion ? sentence : null
}

/** The text in paragraphs and lists; what stands above it already isn't said twice. */
export function splitBlocks(text: string, { gist = null }: { gist?: string | null } = {}): PaperBlock[] {
  const whole = text.replace(/\r\n?/g, '\n')
  const begun = whole.trimStart()
  const rest = gist && begun.startsWith(gist) ? begun.slice(gist.length) : ''
  const blocks: PaperBlock[] = []
  let lines: string[] = []
  let items: string[] = []

  const endParagraph = () => {
    const paragraph = firstCharacters(lines.join('\n').trim(), PARAGRAPH_MAX)
    if (paragraph) blocks.push({ type: 'paragraph', text: paragraph })
    lines = []
  }
  const endList = () => {
    if (items.length > 0) blocks.push({ type: 'bullets', items: items.slice(0, BULLETS_MAX) })
    items = []
  }

  for (const line of (rest.trim() ? rest : whole).split('\n')) {
    const mark = LIST_MARK.exec(line)
    if (mark || !line.trim()) endParagraph()
    if (!mark) endList()
    if (mark) items.push(...[firstCharacters(line.slice(mark[0].length).trim(), BULLET_MAX)].filter(Boolean))
    else if (line.trim()) lines.push(line.trimEnd().replace(/^\s*#{1,6}\s+/, ''))
  }
  endParagraph()
  endList()
  return blocks.slice(0, BLOCKS_MAX)
}

export function answerTitle(question: string, fallback = '你问的一件事'): string {
  return clipText(question.replace(/\s+/g, ' ').trim(), TITLE_MAX) || fallback
}

/** What a turn has said after its last tool call; null when that is nothing. */
export function finalReplyText(
  entries: readonly { uuid?: unknown; message?: unknown }[],
  uuids: ReadonlySet<string>,
): string | null {
  let texts: string[] = []
  for (const { uuid, message } of entries) {
    if (!uuids.has(stringOf(uuid))) continue
    const { content } = recordOf(message)
    const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : listOf(content)
    for (const { type, text } of blocks.map(recordOf)) {
      if (type === 'tool_use') texts = []
      if (type === 'text' && stringOf(text).trim()) texts.push(stringOf(text).trim())
    }
  }
  return texts.join('\n\n') || null
}
