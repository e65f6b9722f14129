/*
 * Carries out what a paired body or the workbench asks for beyond reading. Every action first
 * passes the gate with the body's effective declaration, and those on an item then look it up
 * under the body's owner. What concerns attention is written to `tp_attention` in a transaction,
 * under a new `seq`; the rest goes to the functions in `Parts`. `scheduleNow` and the decision
 * clock follow after the transaction, so they find its result committed.
 */
import type {
  ACK_REPLIES,
  BodyAction,
  Brake,
  PRESENCE_STATES,
} from '../../../../contracts/body/bodyProtocol.ts'
import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { Log } from '../../../base/log.ts'
import { type ItemFact, rowToFact } from '../items/itemFact.ts'
import { refusal } from '../refusal.ts'
import type { UploadedFile, Uploads } from '../say/uploads.ts'
import type { CompanionStore } from '../store/index.ts'
import { allow } from './gate.ts'
import type { OwnersBody } from './kinds.ts'
import type { ItemForBodies, ItemsForBodies } from './views/itemsForBodies.ts'

/** How far ahead a reminder may lie. */
const LATER_MAX_MS = 7 * 24 * 3_600_000

/** Whoever acts: a paired body, or the workbench. */
export type ActingBody = Pick<OwnersBody, 'bodyId' | 'ownerUserId' | 'effective'>

interface Parts {
  store: CompanionStore
  items: ItemsForBodies
  /** Marks what was said of a late promise as seen; how many were new. */
  markLateSeen(itemId: string, at: string): number
  /**
   * Gets only an action that the item itself lists; `brake` refuses others before.
   */
  applyBrake(brake: {
    item: ItemFact & { kind: ItemKind }
    action: Brake
    ownerUserId: string
  }): Promise<{ ok: boolean; line: string }>
  /** A decision waits from the moment at which its owner has seen it. */
  startDecisionClock(sourceRef: ItemFact['sourceRef']): unknown
  /**
   * Has to deal with its own failures: `brake` neither waits for it nor catches anything from it.
   */
  reconcileOne(kind: ItemKind, key: string): Promise<unknown>
  reportPresence(
    ownerUserId: string,
    bodyId: string,
    report: { state: (typeof PRESENCE_STATES)[number]; identity: OwnersBody['effective']['identity'] },
  ): void
  /** Takes in what was said, and answers before anything is done about it. */
  acceptSay(body: ActingBody, request: unknown): { requestId: string; received: true; at: string }
  saveUpload: Uploads['save']
  /** How long taking it in has lasted. */
  sayAccepted(ownerUserId: string, ms: number): void
  /** The owner's "now" may have changed. */
  scheduleNow(ownerUserId: string): void
  log: Log
  /**
   * In milliseconds since the epoch, as `ack` compares it with the result of `Date.parse`.
   */
  now(): number
}

export type BodyActions = ReturnType<typeof createBodyActions>

/** What a body may do besides reading and fetching files. */
export function createBodyActions({ store, items, log, now, scheduleNow, ...parts }: Parts) {
  const { prepare } = store
  const iso = () => new Date(now()).toISOString()

  // Comes before any lookup, so a body without the permission doesn't learn whether an item
  // exists.
  function permit(action: BodyAction, { effective }: ActingBody): void {
    const permission = allow(action, effective)
    if (!permission.ok) throw refusal(permission.code)
  }

  // An item of another owner gets the same answer as one that doesn't exist.
  function requireItem({ ownerUserId }: ActingBody, itemId: string): ItemForBodies {
    const row = items.find(ownerUserId, itemId)
    if (!row) throw refusal('not_found')
    return row
  }

  /** In a transaction. The answer is whether anything changed. */
  function markSeen(body: ActingBody, row: ItemForBodies, shown: number): boolean {
    const { item_id: itemId, revision, phase, seen_revision: seen } = row
    const at = iso()
    const isPresent = shown === revision
    const lateLines = isPresent ? parts.markLateSeen(itemId, at) : 0
    // What is owed on a closed item counts as settled once its present revision was seen. A
    // settlement that is already there stays.
    if (isPresent && phase === 'closed') {
      prepare(
        `UPDATE tp_attention SET owed_settled = 'seen'
         WHERE item_id = ? AND owed_kind IS NOT NULL AND owed_settled IS NULL`,
      ).run(itemId)
    }
    // Never goes back: with revision 2 seen, a late report of revision 1 changes nothing. If only
    // late lines were new, `seq` alone moves on, and `seen_at` and `seen_on` keep the first
    // sighting.
    if ((seen ?? 0) >= shown) {
      if (lateLines === 0) return false
      prepare('UPDATE tp_attention SET seq = ? WHERE item_id = ?').run(store.nextSeq(), itemId)
      return true
    }
    prepare(
      'UPDATE tp_attention SET seen_at = ?, seen_on = ?, seen_revision = ?, seq = ? WHERE item_id = ?',
    ).run(at, body.bodyId, shown, store.nextSeq(), itemId)
    return true
  }

  return {
    /** Of an older revision only that one counts as seen: what came after it is still news. */
    seen(body: ActingBody, itemId: string, given: number | null): boolean {
      permit('seen', body)
      const { row, isPresent, isChanged } = store.inTransaction(() => {
        const row = requireItem(body, itemId)
        // Null means the present revision, and a number beyond it is cut down. At revision 2, null
        // and 9 both give 2, while 1 stays 1.
        const shown = Math.min(given ?? row.revision, row.revision)
        return { row, isPresent: shown === row.revision, isChanged: markSeen(body, row, shown) }
      })
      if (isChanged) scheduleNow(body.ownerUserId)
      // Depends on `isPresent` and not on `isChanged`, so a repeated sighting asks again, and
      // `startDecisionClock` has to bear that.
      if (isPresent && row.kind === 'decision' && row.phase === 'waiting') {
        parts.startDecisionClock(rowToFact(row).sourceRef)
      }
      return isChanged
    },

    ack(body: ActingBody, itemId: string, reply: (typeof ACK_REPLIES)[number], until: string | null): void {
      permit('ack', body)
      // A missing or unreadable time becomes NaN, for which both comparisons below are false, so
      // it is refused like a time in the past. Exactly seven days ahead is still accepted. With
      // other replies `until` is ignored.
      const remindAt = reply === 'later' ? Date.parse(until ?? '') : null
      const isAhead = remindAt === null || (remindAt > now() && remindAt <= now() + LATER_MAX_MS)
      if (!isAhead) throw refusal('invalid_request')
      store.inTransaction(() => {
        requireItem(body, itemId)
        // Any reply but "later" writes null to `remind_at`, which takes an earlier reminder back.
        // A time given with an offset is stored in UTC.
        prepare('UPDATE tp_attention SET acked = ?, remind_at = ?, seq = ? WHERE item_id = ?').run(
          ...[reply, remindAt && new Date(remindAt).toISOString(), store.nextSeq(), itemId],
        )
      })
      scheduleNow(body.ownerUserId)
    },

    // Being async, it reports its refusals as a rejected promise, where `seen` and `ack` throw at
    // once.
    async brake(body: ActingBody, itemId: string, action: Brake): Promise<{ ok: boolean; line: string }> {
      permit('brake', body)
      const row = requireItem(body, itemId)
      const fact = rowToFact(row)
      const kind = row.kind as ItemKind
      if (!fact.brakes.includes(action)) throw refusal('capability_denied')
      const result = await parts.applyBrake({
        item: { ...fact, kind },
        action,
        ownerUserId: body.ownerUserId,
      })
      void parts.reconcileOne(kind, fact.key)
      return result
    },

    say(body: ActingBody, request: unknown) {
      // A monotonic clock, unlike `now()`, so a change of the system's time can't distort the
      // duration. A refused request isn't measured.
      const startedAt = performance.now()
      permit('say', body)
      const accepted = parts.acceptSay(body, request)
      parts.sayAccepted(body.ownerUserId, performance.now() - startedAt)
      return accepted
    },

    /** Something that will be said has a file with it. */
    async upload(body: ActingBody, file: Pick<UploadedFile, 'name' | 'mime' | 'content'>) {
      permit('say', body)
      // Body and owner come after the spread, so nothing in `file` can put another owner in their
      // place.
      return parts.saveUpload({ ...file, bodyId: body.bodyId, ownerUserId: body.ownerUserId })
    },

    presence(body: ActingBody, state: (typeof PRESENCE_STATES)[number]): void {
      permit('presence', body)
      // Identity is taken from the effective declaration, not from what the request says.
      parts.reportPresence(body.ownerUserId, body.bodyId, { state, identity: body.effective.identity })
    },
  }
}
