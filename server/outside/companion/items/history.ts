import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { CompanionStore } from '../store/index.ts'
import { FORGOTTEN } from './forgetting.ts'
import type { ItemFact } from './itemFact.ts'

/** Devices list nothing that has ended more than 30 days ago. */
const RETENTION_MS = 90 * 24 * 60 * 60_000
/**
 * A routine brings one each minute. What was given away, or asked on a device, stays: later promises go by the one, and
 * later questions refer to the other.
 */
const CLEARED_KINDS: readonly ItemKind[] = ['routine', 'turn', 'decision']
const CLEARED_AT_ONCE = 100

const limitAt = (nowMs: number) => new Date(nowMs - RETENTION_MS).toISOString()

/** It would only be cleared again. */
export const isHistory = (kind: ItemKind, { closedAt }: Pick<ItemFact, 'closedAt'>, nowMs: number): boolean =>
  CLEARED_KINDS.includes(kind) && closedAt !== null && closedAt < limitAt(nowMs)

interface Parts {
  store: CompanionStore
  now(): number
  inBreak<T>(work: () => Promise<T>): Promise<T>
  isStopped(): boolean
}

/** Removes items that ended long ago, a few at a time, and answers how many. */
export function createClearHistory({ store, now, inBreak, isStopped }: Parts): () => Promise<number> {
  const { prepare } = store

  /** Not as long as somebody is still to hear of it, or has looked at it lately. */
  const listSome = (before: string) =>
    prepare(`
      SELECT item_id FROM tp_items JOIN tp_attention USING (item_id)
      WHERE kind IN (SELECT value FROM json_each(@kinds)) AND closed_at < @before
        AND remind_at IS NULL AND coalesce(seen_at, '') < @before
        AND NOT EXISTS (
          SELECT 1 FROM tp_deliveries AS delivery WHERE delivery.item_id = tp_items.item_id
            AND sent_at IS NULL AND status IN ('held', 'queued', 'failed'))
      LIMIT ${CLEARED_AT_ONCE}
    `)
      .pluck()
      .all({ before, kinds: JSON.stringify(CLEARED_KINDS) }) as string[]

  function clearSome(): number {
    if (isStopped()) return 0
    return store.inTransaction(() => {
      const ids = listSome(limitAt(now()))
      const these = 'item_id IN (SELECT value FROM json_each(?))'
      const list = JSON.stringify(ids)
      prepare(`DELETE FROM tp_items WHERE ${these}`).run(list)
      prepare(`DELETE FROM tp_deliveries WHERE ${these}`).run(list)
      // Of what was deleted the mark stays, or its source could bring it back.
      prepare(`DELETE FROM tp_attention WHERE ${these} AND meaning_fp <> '${FORGOTTEN}'`).run(list)
      return ids.length
    })
  }

  return async () => {
    let count = 0
    for (let cleared = CLEARED_AT_ONCE; cleared === CLEARED_AT_ONCE; count += cleared) {
      cleared = await inBreak(async () => clearSome())
      await nextTurn()
    }
    return count
  }
}
