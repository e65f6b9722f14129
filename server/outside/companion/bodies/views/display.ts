import { ASSISTANT_NAME } from '../../../../../contracts/assistantName.ts'
import type { BodyItem } from '../../../../../contracts/body/item.ts'
import type { NoticeDisplay } from '../../../../../contracts/body/notification.ts'
import { clipLetters } from '../../../../base/text/clipText.ts'
import type { DeliveryRow } from '../../store/index.ts'
import type { ItemForBodies } from './itemsForBodies.ts'
import { speakerLine } from './speakerLine.ts'

const BODY_CHARS = 200
const SUBTITLE_CHARS = 80

interface Told {
  /** For what its owner was told of the item last, as it is now; null while they weren't. */
  purpose: DeliveryRow['purpose'] | null
  /** They haven't seen yet that it takes longer. */
  unseenLate: boolean
}

/** The words of a notice, for the phone that has been woken. It may come when the matter is settled. */
export function displayOf(
  row: ItemForBodies,
  card: BodyItem,
  requested: number | null,
  told: Told,
): NoticeDisplay {
  const { itemId } = card
  const revision = requested ?? row.revision
  const title = ASSISTANT_NAME
  if (revision !== row.revision || !isNews(row, card, told)) {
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
    body: clipLetters((card.ozaLine || '有一件事找你。').trim(), BODY_CHARS),
    subtitle: clipLetters(speakerLine(card.speaker).trim(), SUBTITLE_CHARS) || null,
    category: categoryOf(card),
    threadId: itemId,
  }
}

function isNews(row: ItemForBodies, { phase, attention }: BodyItem, { purpose, unseenLate }: Told): boolean {
  // They have looked already, and want to be told again.
  if (purpose === 'reminder' || unseenLate) return true
  if ((row.seen_revision ?? 0) >= row.revision) return false
  // That something was done well is news only to whoever waits for it.
  return purpose !== null || phase !== 'closed' || attention === 'needed'
}

function categoryOf({ phase, attention }: BodyItem): NoticeDisplay['category'] {
  if (phase === 'waiting') return 'needs_you'
  if (attention !== 'needed') return 'info'
  return phase === 'closed' ? 'handed_back' : 'needs_you'
}
