import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { AttentionRow, CompanionStore, ItemRow } from '../store/index.ts'
import type { NoticeItem } from './policy.ts'

/** An item with what is known of its owner's attention. */
export type KnownItem = Omit<ItemRow, 'seq'> & AttentionRow

/** Both have a number; a device asks by the higher one. */
const COLUMNS = 'i.*, a.*, MAX(i.seq, a.seq) AS seq'

/** Registered items, by a condition on the item `i` and its attention `a`. */
export const selectItems = (condition: string) =>
  `SELECT ${COLUMNS} FROM tp_items i JOIN tp_attention a ON a.item_id = i.item_id WHERE ${condition}`

export const readItem = ({ prepare }: Pick<CompanionStore, 'prepare'>, itemId: string): KnownItem | null =>
  prepare<KnownItem>(selectItems('i.item_id = ?')).get(itemId) ?? null

/** The item as the question goes whether its owner is to be told. */
export function toNoticeItem({ prepare }: Pick<CompanionStore, 'prepare'>, item: KnownItem): NoticeItem {
  const decideBy = recordOf(parseJson(item.decide_by ?? ''))
  return {
    revision: item.revision,
    seenRevision: item.seen_revision,
    attention: item.attention,
    must: item.must === 1,
    decideBy: stringOf(decideBy.at) ? { at: stringOf(decideBy.at) } : null,
    phase: item.phase,
    outcome: item.outcome,
    owed: item.owed_kind && {
      originBodyId: readOrigin(),
      isSettled: item.owed_settled !== null,
    },
  }

  /** The device on which they have asked. */
  function readOrigin(): string | null {
    const { type, inboundId } = recordOf(parseJson(item.owed_target ?? ''))
    if (type !== 'origin') return null
    const said = prepare<{ body_id: string }>(
      'SELECT body_id FROM tp_inbound WHERE inbound_id = ? AND owner_user_id = ?',
    ).get(stringOf(inboundId), item.owner_user_id)
    return said?.body_id ?? null
  }
}
