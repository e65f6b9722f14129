import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { AttentionRow, CompanionStore, ItemRow } from '../store/index.ts'
import type { ItemChange } from './itemProjector.ts'

/** Stands in the place of an item's meaning: nothing that is still found at its source brings its words back. */
export const FORGOTTEN = 'forgotten'

/**
 * Deletions reach the items, too. The rows stay, without a word of what they were about: devices that have them get
 * them once more like this.
 */
export interface Forgetting {
  forgetConversations(projectName: string, sessionIds: readonly string[]): Promise<void>
  forgetWorkspace(projectName: string): Promise<void>
}

interface Parts {
  store: CompanionStore
  now(): number
  inBreak<T>(work: () => Promise<T>): Promise<T>
  tell(change: ItemChange): void
}

type ForgottenItem = Pick<ItemRow, 'item_id' | 'kind' | 'owner_user_id'>

const TITLE = '已删除的事项'
/** A workspace may have had a duty each minute. */
const WRITTEN_AT_ONCE = 50

export function createForgetting({ store, now, inBreak, tell }: Parts): Forgetting {
  const { prepare } = store

  function forget({ item_id: itemId, kind, owner_user_id: ownerUserId }: ForgottenItem): ItemChange {
    const seq = store.nextSeq()
    const at = new Date(now()).toISOString()
    prepare(`
      UPDATE tp_items SET source_ref = '{}', source_version = '', title = ?, speaker = '{}', phase = 'closed',
        outcome = 'expired', waiting_for = NULL, attention = 'none', must = 0, gist = NULL, brief = '[]',
        decide_by = NULL, page = '{"mode":"none"}', brakes = '[]', closed_at = ?, seq = ?, updated_at = ?
      WHERE item_id = ?
    `).run(TITLE, at, seq, at, itemId)
    const { revision } = prepare<Pick<AttentionRow, 'revision'>>(`
      UPDATE tp_attention SET meaning_fp = '${FORGOTTEN}', revision = revision + 1, seen_revision = revision + 1,
        seq = ?, remind_at = NULL, voice_line = NULL, voice_revision = NULL, voice_source = NULL,
        owed_settled = iif(owed_kind IS NULL, NULL, 'released'), files = NULL, files_revision = revision + 1
      WHERE item_id = ? RETURNING revision
    `).get(seq, itemId)!
    const kindOf = kind as ItemKind
    return { itemId, kind: kindOf, ownerUserId, previousRevision: revision - 1, revision, registered: false }
  }

  /** When the projector has nothing in its hands that it would write afterwards. */
  const forgetAll = (where: string, ...values: unknown[]) =>
    inBreak(async () => {
      const sql = `SELECT item_id, kind, owner_user_id FROM tp_items WHERE source_version <> '' AND ${where}`
      const items = prepare<ForgottenItem>(sql).all(...values)
      for (let from = 0; from < items.length; from += WRITTEN_AT_ONCE) {
        if (from > 0) await nextTurn()
        const some = items.slice(from, from + WRITTEN_AT_ONCE)
        store.inTransaction(() => some.map(forget)).forEach(tell)
      }
    })

  return {
    // A work goes on without the conversation in which it was given away, and so does a routine.
    forgetConversations: (projectName, sessionIds) =>
      forgetAll(
        `kind IN ('turn', 'decision', 'answer') AND source_ref ->> '$.projectName' = ? AND EXISTS (
           SELECT 1 FROM json_each(source_ref, '$.conversationIds')
           WHERE value IN (SELECT value FROM json_each(?)))`,
        projectName,
        JSON.stringify(sessionIds),
      ),
    forgetWorkspace: (projectName) => forgetAll(`speaker ->> '$.workspaceId' = ?`, projectName),
  }
}
