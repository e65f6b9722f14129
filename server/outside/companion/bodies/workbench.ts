/*
 * Treats the workbench page as one more body of its owner. What is looked at there is marked as
 * seen through the same actions that bodies use, except for items that appeared after the page was
 * last touched: those are deferred and stay unseen. Items are looked up together with the owner's
 * id, so that an id alone opens nothing. The remaining methods find the place of an item, list and
 * remove bodies, and hand over notes. Nothing is remembered here between calls; where the invite
 * was marked or notes were delivered, scheduleNow follows the change.
 */
import { listOf, stringOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { rowToFact } from '../items/itemFact.ts'
import type { CompanionMetrics } from '../metrics/index.ts'
import type { CompanionStore, ItemRow } from '../store/index.ts'
import type { ActingBody, BodyActions } from './actions.ts'
import type { createInvite } from './invite.ts'
import { UNREGISTERED_BODIES, WORKBENCH_BODY_ID } from './kinds.ts'
import type { Note, Notes } from './notes.ts'
import type { BodyRegistry } from './registry.ts'
import type { BodyTokens } from './tokens.ts'

interface Parts {
  store: CompanionStore
  registry: BodyRegistry
  tokens: Pick<BodyTokens, 'revoke'>
  actions: Pick<BodyActions, 'seen'>
  invite: ReturnType<typeof createInvite>
  notes: Notes
  metrics: CompanionMetrics
  isStreaming(bodyId: string): boolean
  nowOf(ownerUserId: string, options: { homeBase: boolean }): object
  scheduleNow(ownerUserId: string): void
  /** The conversation in which things said on devices are answered. */
  locateCompanion(ownerUserId: string): { projectName: string; sessionId: string } | null
  isDeleted(conversation: { workspaceId: string; conversationId: string; userId: string }): boolean
  now(): number
}

interface Seen {
  itemId: string
  conversationId: string
  /** When a key or the mouse was last touched, and what time it is, both by the page's clock. */
  activeAt: number | null
  clientNow: number | null
}

export type Workbench = ReturnType<typeof createWorkbench>

/** The workbench is a body, too: the one in front of which everything can be done. */
export function createWorkbench({ store, registry, now, scheduleNow, ...parts }: Parts) {
  const { prepare } = store
  // The list must have an entry for the workbench: without one this destructuring throws as soon
  // as the workbench is created.
  const { effective } = UNREGISTERED_BODIES.find(({ bodyId }) => bodyId === WORKBENCH_BODY_ID)!
  const bodyOf = (ownerUserId: string): ActingBody => ({ bodyId: WORKBENCH_BODY_ID, ownerUserId, effective })
  const find = (ownerUserId: string, itemId: string) =>
    prepare<ItemRow>('SELECT * FROM tp_items WHERE owner_user_id = ? AND item_id = ?').get(
      ownerUserId,
      itemId,
    )

  // An item belongs to a conversation when its source_ref names it among conversationIds. It
  // counts as unseen while the seen revision is lower than the current one, with null taken as 0:
  // seen 2 of revision 3 is returned, 3 of 3 is not. A promise whose delay was said but not yet
  // seen brings the item back even at 3 of 3.
  const unseenIn = (ownerUserId: string, conversationId: string): string[] =>
    prepare<{ itemId: string }>(`
      SELECT item_id AS itemId FROM tp_items JOIN tp_attention USING (item_id)
      WHERE owner_user_id = ?
        AND EXISTS (SELECT 1 FROM json_each(source_ref, '$.conversationIds') WHERE value = ?)
        AND (coalesce(seen_revision, 0) < revision OR EXISTS (
          SELECT 1 FROM tp_promises AS promise WHERE promise.item_id = tp_items.item_id
            AND late_said_at IS NOT NULL AND late_seen_at IS NULL))
    `)
      .all(ownerUserId, conversationId)
      .map(({ itemId }) => itemId)

  /** Somebody who has touched nothing since then may be away, with the page still open. */
  function isNewSince(row: ItemRow | undefined, touchedAt: number): boolean {
    const appearedAt = Date.parse((row?.phase === 'closed' ? row.closed_at : row?.updated_at) ?? '')
    // The negation is needed: a missing row or time parses to NaN, for which every comparison is
    // false. Such an item thus counts as new, where a plain > would let it be marked.
    return !(appearedAt <= touchedAt)
  }

  function isMarked(ownerUserId: string, itemId: string): boolean {
    try {
      return parts.actions.seen(bodyOf(ownerUserId), itemId, null)
    } catch (error) {
      // An item that is gone, or was never this owner's, just isn't counted; any other failure
      // reaches the caller.
      if (codeOf(error) === 'not_found') return false
      throw error
    }
  }

  return {
    seen(ownerUserId: string, { itemId, conversationId, activeAt, clientNow }: Seen) {
      // A set, since the opened item is often among the unseen ones of its conversation and must
      // be counted once.
      const itemIds = new Set(conversationId ? unseenIn(ownerUserId, conversationId) : [])
      if (itemId) itemIds.add(itemId)
      if (conversationId) parts.metrics.workbenchEntered(ownerUserId, conversationId)
      // Only the difference between the page's two times is used, so a page clock that is wrong
      // does no harm. With activeAt 70000 and clientNow 100000 the last touch was 30 seconds
      // before our now. A touch that seems to lie in the future counts as now. Without either time
      // nothing is deferred.
      const touchedAt =
        activeAt === null || clientNow === null ? null : now() - Math.max(0, clientNow - activeAt)
      const isDeferred = (itemId: string) =>
        touchedAt !== null && isNewSince(find(ownerUserId, itemId), touchedAt)
      const deferred = [...itemIds].filter(isDeferred)
      // This filter also does the marking, so it must not run for deferred items; those for which
      // the action answers false are left out of the count.
      const marked = [...itemIds].filter(
        (itemId) => !deferred.includes(itemId) && isMarked(ownerUserId, itemId),
      )
      return { ok: true, marked: marked.length, deferred: deferred.length }
    },

    now: (ownerUserId: string) => parts.nowOf(ownerUserId, { homeBase: true }),

    /** Where an item can be looked at; null when that isn't known or there any more, or the item isn't theirs. */
    locate(ownerUserId: string, itemId: string) {
      const row = find(ownerUserId, itemId)
      if (!row) return null
      const { sourceRef, speaker } = rowToFact(row)
      const conversationId =
        stringOf(sourceRef.conversationId) || stringOf(listOf(sourceRef.conversationIds)[0])
      // A work speaks for the workspace in which it is done, and its conversation lies where it was given away.
      const projectName =
        stringOf(sourceRef.projectName) ||
        stringOf(sourceRef.workspaceId) ||
        (sourceRef.workId ? '' : (speaker.workspaceId ?? ''))
      // Both halves are needed for a place. A work without projectName and workspaceId has '' here
      // and ends as null, rather than pointing to the workspace that it speaks for.
      if (!conversationId || !projectName) return null
      const conversation = { workspaceId: projectName, conversationId, userId: ownerUserId }
      return parts.isDeleted(conversation) ? null : { projectName, conversationId }
    },

    inviteShown(ownerUserId: string): number {
      // Where the invite isn't eligible, the count is answered as it stands, with nothing marked
      // or scheduled.
      if (!parts.invite.eligible(ownerUserId)) return parts.invite.shownOf(ownerUserId)
      const shown = parts.invite.markShown(ownerUserId)
      scheduleNow(ownerUserId)
      return shown
    },

    bodies: (ownerUserId: string) =>
      registry
        .listOf(ownerUserId)
        .filter(({ state }) => state === 'active')
        .map(({ bodyId, kind, label, createdAt, lastSeenAt }) => ({
          bodyId,
          kind,
          label,
          createdAt,
          lastSeenAt,
          online: parts.isStreaming(bodyId),
        })),

    /** False for a body that isn't theirs, or not there any more. */
    removeBody(ownerUserId: string, bodyId: string): boolean {
      const body = registry.get(bodyId)
      // The owner is compared first, so that revoke is never reached for an unknown body or
      // somebody else's.
      return body?.ownerUserId === ownerUserId && parts.tokens.revoke(bodyId)
    },

    notes: (ownerUserId: string) => ({
      notes: parts.notes.listPending(ownerUserId),
      companion: parts.locateCompanion(ownerUserId),
    }),

    // Fetching the notes marks nothing, so the caller has to report here what has arrived. All
    // notes of one call get the same time.
    notesDelivered(ownerUserId: string, notes: readonly Note[]): void {
      if (notes.length === 0) return
      parts.notes.markDelivered(notes, new Date(now()).toISOString())
      scheduleNow(ownerUserId)
    },

    metrics: (ownerUserId: string, weeks: number) => parts.metrics.report(ownerUserId, weeks),
  }
}
