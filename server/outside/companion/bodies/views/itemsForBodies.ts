import type { CompanionStore, DeliveryRow } from '../../store/index.ts'
import { IN_FLIGHT } from '../../telling/deliveryStates.ts'
import { type KnownItem, selectItems } from '../../telling/itemsToTell.ts'

/** An item as its owner's bodies get it. Its number grows with every change that they should fetch. */
export type ItemForBodies = KnownItem

export type ItemsForBodies = ReturnType<typeof createItemsForBodies>

export function createItemsForBodies({ prepare }: Pick<CompanionStore, 'prepare'>) {
  return {
    find: (ownerUserId: string, itemId: string): ItemForBodies | null =>
      prepare<ItemForBodies>(selectItems('i.owner_user_id = ? AND i.item_id = ?')).get(ownerUserId, itemId) ??
      null,

    /** For what an owner was last told of an item as it is now; what is on its way to them counts. */
    lastPurpose: ({ item_id: itemId, revision }: ItemForBodies): DeliveryRow['purpose'] | null =>
      prepare<Pick<DeliveryRow, 'purpose'>>(
        `SELECT purpose FROM tp_deliveries
         WHERE item_id = ? AND revision = ? AND (status = 'sent' OR channel_ref = '${IN_FLIGHT}')
         ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      ).get(itemId, revision)?.purpose ?? null,

    /** What has changed after that number, in the order of the changes; what closed before `closedSince` is history. */
    listAfter: (ownerUserId: string, seq: number, closedSince: string, limit: number): ItemForBodies[] =>
      prepare<ItemForBodies>(
        `${selectItems(`${IN_ORDER} AND a.seq > ? AND (i.phase <> 'closed' OR i.closed_at >= ?)`)}
         ORDER BY a.seq LIMIT ?`,
      ).all(ownerUserId, seq, closedSince, limit),

    /** 0 for an owner without any item. */
    maxSeqOf: (ownerUserId: string): number =>
      prepare<ItemForBodies>(`${selectItems(IN_ORDER)} ORDER BY a.seq DESC LIMIT 1`).get(ownerUserId)?.seq ??
      0,
  }
}

/**
 * Whoever writes an item gives its attention the same number, so that the index of those has all changes in their order.
 * Without the sign SQLite would take the one of owners, and sort all that they ever had.
 */
const IN_ORDER = '+i.owner_user_id = ?'
