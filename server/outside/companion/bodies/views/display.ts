import { ASSISTANT_NAME } from '../../../../../contracts/assistantName.ts'
import type { BodyItem } from '../../../../../contracts/body/item.ts'
import type { NoticeDisplay } from '../../../../../contracts/body/notification.ts'
import type { ItemForBodies } from './itemsForBodies.ts'
import { clip, speakerLine } from './texts.ts'

const BODY_CHARS = 200
const SUBTITLE_CHARS = 80

/** The words of a notice, for the phone that has been woken. It may come when the matter is settled. */
export function displayOf(row: ItemForBodies, card: BodyItem, requested: number | null): NoticeDisplay {
  const { itemId, phase, attention } = card
  const revision = requested ?? row.revision
  const isSeen = (row.seen_revision ?? 0) >= row.revision
  const isOver = phase === 'closed' && attention !== 'needed'
  const title = ASSISTANT_NAME
  if (revision !== row.revision || isSeen || isOver) {
    const body = '这件事已经处理了。'
    return {
      itemId,
      revision,
      current: false,
      title,
      body,
      subtitle: null,
      category: 'info',
      threadId: itemId,
    }
  }
  return {
    itemId,
    revision,
    current: true,
    title,
    body: clip(card.ozaLine || '有一件事找你。', BODY_CHARS),
    subtitle: clip(speakerLine(card.speaker), SUBTITLE_CHARS) || null,
    category: categoryOf(card),
    threadId: itemId,
  }
}

function categoryOf({ phase, attention }: BodyItem): NoticeDisplay['category'] {
  if (phase === 'waiting') return 'needs_you'
  if (attention !== 'needed') return 'info'
  return phase === 'closed' ? 'handed_back' : 'needs_you'
}
