/*
 * Turns rows of a room into short quotes for a reader who was away. Each row becomes a card quote,
 * a chat quote or nothing, and a question that was answered is told with its answer. Every quote
 * carries the rows it came from and whether text was lost, so that a caller can tell what was
 * covered. Card text, bodies and source lines pass through neutralizeMarkers before the final cut,
 * so the limit applies to what is really quoted.
 */
import { neutralizeMarkers } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { roomAnswerText } from '../../../../contracts/conversation/roomAnswerText.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { firstCharacters } from '../../../base/clipText.ts'
import { displayAuthorName } from '../authorNames.ts'
import type { RoomMessageRow } from '../store/messageRows.ts'
import { readList, readRecord } from '../storedJson.ts'

const UNIT_CHARS = 800
const QUESTION_CHARS = 250
const HOSTS_CHARS = 150
const TIME_CHARS = 30

/** One thing that happened in a room, as it is quoted to who was not there. */
export interface RoomUnit {
  text: string
  /** The rows that it tells of: a question goes with its answer. */
  rows: RoomMessageRow[]
  /**
   * Also true when only the quoted question was shortened, though the rest fits.
   */
  isCut: boolean
}

/** A card's text, or null when the card can't be read. */
export type RenderCard = (row: RoomMessageRow) => string | null

export function toRoomUnits(rows: readonly RoomMessageRow[], renderCard: RenderCard): RoomUnit[] {
  const byId = new Map(rows.map((row) => [row.message_id, row]))
  // Holds the reply ids of all given rows. An answer whose question isn't among the rows is quoted
  // alone.
  const answered = new Set(rows.map((row) => row.reply_to_message_id))
  return rows.flatMap((row) => {
    if (row.message_kind !== 'chat') return cardUnit(row, renderCard(row))
    // The answer's unit quotes this question, so a unit of its own would tell it twice.
    if (answered.has(row.message_id)) return []
    return [chatUnit(row, byId.get(row.reply_to_message_id ?? ''))]
  })
}

/**
 * A card that can't be read, or has no text, gives no unit rather than an empty quote.
 */
function cardUnit(row: RoomMessageRow, card: string | null): RoomUnit[] {
  if (!card) return []
  const text = `［系统卡片］${neutralizeMarkers(card)}`
  return [{ text: firstCharacters(text, UNIT_CHARS), rows: [row], isCut: text.length > UNIT_CHARS }]
}

function chatUnit(row: RoomMessageRow, question: RoomMessageRow | undefined): RoomUnit {
  const author = { kind: row.author_kind, name: row.author_name }
  const speaker = displayAuthorName(author, row.author_kind === 'user' ? '用户' : '员工')
  const asked = question ? `用户问 ${speaker}：${firstCharacters(question.content, QUESTION_CHARS)}\n` : ''
  const answer = roomAnswerText(row.content, readRecord(row.usage_json).retrieved as boolean | undefined)
  const body = neutralizeMarkers(`${asked}${speaker}：${answer}`)
  const sources = neutralizeMarkers(sourcesLine(row))
  // The source line is reserved first and survives the cut: with 100 characters of sources, the
  // body gets 700.
  const room = UNIT_CHARS - sources.length
  return {
    text: firstCharacters(body, room) + sources,
    rows: question ? [question, row] : [row],
    isCut: body.length > room || (question?.content.length ?? 0) > QUESTION_CHARS,
  }
}

function sourcesLine(row: RoomMessageRow): string {
  // URL.parse gives null for a malformed address instead of throwing, so one bad source is just
  // passed over.
  const hosts = readList(row.sources_json).flatMap((source) => {
    const url = isRecord(source) && typeof source.url === 'string' ? URL.parse(source.url) : null
    return url?.host ? [url.host] : []
  })
  if (hosts.length === 0) return ''
  // Three pages of one host name it once.
  const names = firstCharacters([...new Set(hosts)].join('、'), HOSTS_CHARS)
  return `\n（来源：${names}；检索于 ${firstCharacters(row.retrieved_at || '未知', TIME_CHARS)}）`
}
