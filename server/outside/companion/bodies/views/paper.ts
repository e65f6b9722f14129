import { ASSISTANT_NAME } from '../../../../../contracts/assistantName.ts'
import type { BodyItem } from '../../../../../contracts/body/item.ts'
import type { Paper, PaperBlock } from '../../../../../contracts/body/paper.ts'
import type { PaperText } from '../../items/itemSource.ts'
import { speakerLine } from './speakerLine.ts'

const BLOCKS_MAX = 200

/** The page of an item: what its row says, and the whole text where its source has one. */
export function paperOf(card: BodyItem, text: PaperText | null, files: PaperBlock[]): Paper {
  const { kind, title, gist, brief } = card
  const speaker = kind === 'answer' ? '' : speakerLine(card.speaker)
  const points = brief.filter(Boolean)
  const paper: Paper = {
    byline: speaker || `${ASSISTANT_NAME} 写给你的`,
    title,
    gist: gist || null,
    blocks: points.length > 0 ? [{ type: 'bullets', items: points }] : [],
    source: null,
    followUps: [],
    canAskMore: false,
  }
  const whole = text ? { ...paper, ...textFor(kind, text) } : paper
  // A long text loses its end, and never a file.
  return { ...whole, blocks: [...whole.blocks.slice(0, BLOCKS_MAX - files.length), ...files] }
}

function textFor(
  kind: BodyItem['kind'],
  { blocks, title, gist = null, followUps = [] }: PaperText,
): Partial<Paper> {
  if (kind === 'answer') return { blocks, followUps, canAskMore: true }
  if (kind === 'work') return { blocks, gist, ...(title && { title }) }
  return blocks.length > 0 ? { blocks } : {}
}
