import type { WorkNotice } from '../../../contracts/work/workNotice.ts'
import type { Log } from '../../base/log.ts'
import type { RoomsNeeds } from './index.ts'
import type { RoomMessageRow } from './store/messageRows.ts'

/** A card as data under the name by which pages know it, and as text. */
export interface ReadCard {
  field: 'workResult' | 'workBlocker' | 'workNotice'
  card: object | null
  text: string
}

interface ReadOptions {
  maxChars?: number
  /** Notices are shown as things stand now, not as they were written. */
  project?: (notice: WorkNotice) => WorkNotice
}

export type ReadHostCard = (row: RoomMessageRow, options?: ReadOptions) => ReadCard | null

/** Reads what the host wrote into a room; a card that can't be read has no text and no data. */
export function createReadHostCard(needs: RoomsNeeds, log: Log): ReadHostCard {
  return (row, { maxChars, project = (notice: WorkNotice) => notice } = {}) => {
    const limit = maxChars === undefined ? undefined : { maxChars }
    const { work } = needs
    switch (row.message_kind) {
      case 'chat':
        return null
      case 'work_result':
        return read('workResult', row, work.parseWorkResultCard, (card) =>
          work.renderWorkResultText(card, limit),
        )
      case 'work_blocker':
        return read('workBlocker', row, work.parseWorkBlockerCard, (card) =>
          work.renderWorkBlockerText(card, limit),
        )
      case 'work_notice': {
        const parse = (content: string) => {
          const notice = work.parseWorkNotice(content)
          return notice && project(notice)
        }
        return read('workNotice', row, parse, work.renderWorkNoticeText)
      }
    }
  }

  function read<Card extends object>(
    field: ReadCard['field'],
    row: RoomMessageRow,
    parse: (content: string) => Card | null,
    render: (card: Card) => string,
  ): ReadCard {
    try {
      const card = parse(row.content)
      return { field, card, text: card ? render(card) : '' }
    } catch {
      // One damaged card must hide neither the conversation nor the other cards.
      log.warn('[SessionRoom] card not readable', { messageId: row.message_id, kind: row.message_kind })
      return { field, card: null, text: '' }
    }
  }
}
