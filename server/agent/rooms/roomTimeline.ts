import { roomAnswerText } from '../../../contracts/conversation/roomAnswerText.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { WorkNotice } from '../../../contracts/work/workNotice.ts'
import type { Log } from '../../base/log.ts'
import { sortByTime } from '../../base/transcript/sortByTime.ts'
import type { HandoffDraft, RoomsNeeds } from './needs.ts'
import type { RoomMessageRow } from './store/messageRows.ts'
import type { SessionRoomStore } from './store/sessionRoomStore.ts'
import type { RoomTakeover } from './store/takeoverView.ts'
import { readList, readRecord } from './storedJson.ts'
import { displayAuthorName, type RoomScope } from './vocabulary.ts'

const NOT_SAVED = '这条回答没有保存，请重新提问。'

interface MapOptions {
  /** The takeover whose receipt the message is. */
  takeover?: RoomTakeover | null | undefined
  /** How a hand-off stands whose confirmation is shown; without it the card is shown as it was written. */
  handoffDraftOf?: ((draftId: string) => HandoffDraft | null) | undefined
}

/** An entry of a conversation as pages show it; its `timestamp` places it. */
type TimelineEntry = Record<string, unknown>

export interface RoomTimeline {
  mapRoomMessage(row: RoomMessageRow, options?: MapOptions): RoomTimelineMessage
  /** The transcript, the room and the summaries of a conversation as one list, by time. */
  mergeRoomTimeline(
    messages: readonly TimelineEntry[],
    summaries: readonly TimelineEntry[],
    scope: RoomScope,
    options?: Pick<MapOptions, 'handoffDraftOf'>,
  ): TimelineEntry[]
}

type RoomTimelineMessage = ReturnType<typeof mapChat> | ReturnType<typeof mapCard>

export function createRoomTimeline(
  needs: RoomsNeeds,
  store: SessionRoomStore,
  readHostCard: ReadHostCard,
): RoomTimeline {
  /** Null when there is none, or when it can't be read. */
  function readHandoffDraft(draftId: string | null | undefined): HandoffDraft | null {
    if (!draftId) return null
    try {
      return needs.work.continuousWorkStore.getHandoffDraftForHost(draftId)
    } catch {
      return null
    }
  }

  function mapRoomMessage(row: RoomMessageRow, options: MapOptions = {}): RoomTimelineMessage {
    const project = (notice: WorkNotice) => {
      if (notice.type !== 'handoff_confirm' || !notice.draftId || !options.handoffDraftOf) return notice
      return needs.work.projectHandoffConfirmNotice(notice, options.handoffDraftOf(notice.draftId))
    }
    const card = readHostCard(row, { project })
    if (card) return mapCard(row, { [card.field]: card.card }, card.text)
    return mapChat(row, options.takeover ? needs.work.takeoverClientView(options.takeover) : null)
  }

  function listRoomMessages(scope: RoomScope, options: MapOptions): RoomTimelineMessage[] {
    const listed = store.listMessages({ scope })
    if (!listed.ok) return []
    const found = store.listTakeoversByReceipt({ scope })
    const takeovers = new Map(found.ok ? found.takeovers.map((each) => [each.receiptMessageId, each]) : [])
    return listed.messages
      .filter((row) => row.mirror_of === null)
      .map((row) =>
        mapRoomMessage(showUnsaved(row, scope), { ...options, takeover: takeovers.get(row.message_id) }),
      )
  }

  /** An answer whose end could not be saved would otherwise seem to be written for ever. */
  function showUnsaved(row: RoomMessageRow, scope: RoomScope): RoomMessageRow {
    if (row.status !== 'streaming') return row
    const state = store.canStreamMessage({ scope, messageId: row.message_id })
    if ('canStream' in state && state.canStream) return row
    return { ...row, status: 'degraded', content: NOT_SAVED }
  }

  return {
    mapRoomMessage,
    mergeRoomTimeline(messages, summaries, scope, { handoffDraftOf = readHandoffDraft } = {}) {
      // What was said at the same time stands in this order.
      return sortByTime([...messages, ...listRoomMessages(scope, { handoffDraftOf }), ...summaries])
    },
  }
}

const authorOf = ({ author_kind: kind, author_id: id, author_name: name }: RoomMessageRow) => ({
  kind,
  id,
  name: displayAuthorName({ kind, name }, '') || null,
})

function mapChat(row: RoomMessageRow, takeover: object | null) {
  const usage = readRecord(row.usage_json)
  const retrieved = typeof usage.retrieved === 'boolean' ? usage.retrieved : null
  return {
    type: row.author_kind === 'user' ? ('user' as const) : ('assistant' as const),
    roomMessageId: row.message_id,
    seq: row.seq,
    author: authorOf(row),
    to: row.to_kind && { kind: row.to_kind, id: row.to_id },
    content: roomAnswerText(row.content, retrieved),
    retrieved,
    orgFacts: usage.org_facts === true,
    sources: readList(row.sources_json).filter(isRecord),
    retrievedAt: row.retrieved_at,
    status: row.status,
    reasoningContent: row.reasoning_content,
    reason: typeof usage.degraded_reason === 'string' ? usage.degraded_reason : null,
    timestamp: row.created_at,
    replyTo: row.reply_to_message_id,
    persisted: true as const,
    ...(takeover ? { takeover } : {}),
  }
}

function mapCard(row: RoomMessageRow, card: Record<string, object | null>, content: string) {
  return {
    type: 'assistant' as const,
    messageKind: row.message_kind,
    roomMessageId: row.message_id,
    seq: row.seq,
    author: authorOf(row),
    to: null,
    content,
    ...card,
    status: row.status,
    timestamp: row.created_at,
    replyTo: null,
    persisted: true as const,
  }
}

/** A card as data under the name by which pages know it, and as text. */
interface ReadCard {
  field: 'workResult' | 'workBlocker' | 'workNotice'
  card: object | null
  text: string
}

interface ReadOptions {
  maxChars?: number
  /** Notices are shown as things stand now, not as they were written. */
  project?: (notice: WorkNotice) => WorkNotice
}

type ReadHostCard = (row: RoomMessageRow, options?: ReadOptions) => ReadCard | null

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
