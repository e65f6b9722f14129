import { createComplaints } from '../../../base/complaints.ts'
import { parseJson } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import type { OwnersBody } from '../bodies/kinds.ts'
import type { LateSaying } from '../now/promises.ts'
import type { CompanionStore } from '../store/index.ts'
import { addDelivery, createMoveDelivery } from './deliveryStates.ts'
import { type KnownItem, readItem, selectItems, toNoticeItem } from './itemsToTell.ts'
import { type Decision, decide, isSeen, type NoticeItem } from './policy.ts'
import { GRACE_MS, type Presence } from './presence.ts'
import type { QuietHours } from './quietHours.ts'

/** How long something stays news. */
const NEWS_MS = 24 * 3_600_000

export interface OwnerNotifyParts {
  store: CompanionStore
  presenceOf: Presence['presenceOf']
  bodiesOf(ownerUserId: string): OwnersBody[]
  quietHours: QuietHours
  /** The outbox has something to do. */
  wake(): void
  /** While its owner is away, a decision doesn't run out of time. */
  decisionClock: { hold(sourceRef: unknown): unknown }
  now(): number
}

/**
 * Decides once for each revision of an item whether its owner is to be told, where, and from when. The notice in the
 * outbox is the only record of that, so a kill before it was written costs nothing: the sweep decides again.
 */
export interface OwnerNotify {
  /** Never fails, as everything here: whoever has changed an item doesn't depend on who hears of it. */
  consider(itemId: string): Decision | null
  considerLate(saying: LateSaying): void
  /** Decides what was missed, and what nobody could be told until now. */
  sweep(): number
  /** Remembers when the owner has left what is still going on. */
  markAway(ownerUserId: string, awayAt: string): number
  holdOpenDecisions(ownerUserId: string): void
}

export function createOwnerNotify(log: Log, parts: OwnerNotifyParts): OwnerNotify {
  const { store, now } = parts
  const { prepare } = store
  const complaints = createComplaints()
  const moveDelivery = createMoveDelivery(store)

  const settingOf = (ownerUserId: string) => ({
    presence: parts.presenceOf(ownerUserId).state,
    bodies: parts.bodiesOf(ownerUserId),
    quiet: parts.quietHours.quietWindow(now()),
    nowMs: now(),
    graceMs: GRACE_MS,
  })

  /** A workspace that comes back from elsewhere brings along what was over long ago. */
  const isNews = ({ closed_at }: KnownItem) => closed_at === null || now() - Date.parse(closed_at) < NEWS_MS

  const isDecided = ({ item_id, revision }: KnownItem) =>
    prepare(`SELECT 1 FROM tp_deliveries WHERE item_id = ? AND revision = ? AND purpose = 'primary'`).get(
      item_id,
      revision,
    ) !== undefined

  /** What was to be told of the item before it changed. Sayings about its promise stand for themselves. */
  const findEarlier = ({ item_id, revision }: KnownItem) =>
    prepare<{ delivery_id: string }>(
      `SELECT delivery_id FROM tp_deliveries
       WHERE item_id = ? AND revision < ? AND purpose <> 'late' AND status IN ('held', 'queued', 'failed')`,
    ).all(item_id, revision)

  function enact({ item_id, revision }: KnownItem, { deliver, owed }: Decision): boolean {
    if (owed) {
      prepare(
        `UPDATE tp_attention SET owed_settled = ?
         WHERE item_id = ? AND revision = ? AND owed_kind IS NOT NULL AND owed_settled IS NULL`,
      ).run(owed, item_id, revision)
    }
    if (!deliver) return false
    const { body, notBefore } = deliver
    return addDelivery(store, now(), {
      item_id,
      revision,
      purpose: 'primary',
      body_id: body.bodyId,
      channel: body.channelId ?? '',
      not_before: notBefore,
    })
  }

  function considerItem(item: KnownItem): Decision {
    const notice = toNoticeItem(store, item)
    const isAway = () => parts.presenceOf(item.owner_user_id).state !== 'present'
    if (isOpenDecision(item, notice) && isAway()) holdClock(item)
    const decision: Decision = isDecided(item)
      ? { reason: 'already_handled' }
      : isNews(item)
        ? decide(notice, () => settingOf(item.owner_user_id))
        : { reason: 'no_news' }
    const earlier = findEarlier(item)
    // Most changes are nobody's news, and there may be thousands at once.
    if (earlier.length === 0 && !decision.deliver && !decision.owed) return decision
    const isAdded = store.inTransaction(() => {
      for (const { delivery_id } of earlier) moveDelivery(delivery_id, 'outdate')
      return enact(item, decision)
    })
    if (isAdded) parts.wake()
    return decision
  }

  const holdClock = ({ source_ref }: KnownItem) => void parts.decisionClock.hold(parseJson(source_ref))

  function guarded<Answer>(words: string, neutral: Answer, work: () => Answer): Answer {
    try {
      const answer = work()
      complaints.settle(words)
      return answer
    } catch (error) {
      if (complaints.isNew(words, error)) log.warn(`[Touchpoints] ${words}:`, error)
      return neutral
    }
  }

  return {
    consider: (itemId) =>
      guarded('owner notify failed', null, () => {
        const item = readItem(store, itemId)
        return item && considerItem(item)
      }),

    considerLate: ({ itemId, promiseId, kind }) =>
      guarded('late notify failed', undefined, () => {
        const item = readItem(store, itemId)
        if (!item) return
        // They have to hear it, whatever they have seen of the item itself.
        const unseen = { seenRevision: null, attention: 'needed', must: true, decideBy: null, owed: null }
        const notice = { ...toNoticeItem(store, item), ...unseen }
        const { deliver, reason } = decide(notice, () => settingOf(item.owner_user_id))
        if (!deliver) return log.info('[Touchpoints] late not delivered:', itemId, reason)
        const isAdded = addDelivery(store, now(), {
          item_id: itemId,
          revision: item.revision,
          purpose: 'late',
          discriminator: `${promiseId}:${kind}`,
          body_id: deliver.body.bodyId,
          channel: deliver.body.channelId ?? '',
          not_before: deliver.notBefore,
        })
        if (isAdded) parts.wake()
      }),

    sweep: () =>
      guarded('owner notify sweep failed', 0, () => {
        const since = new Date(now() - NEWS_MS).toISOString()
        const missed = prepare<KnownItem>(
          selectItems(
            `(i.opened_at >= @since OR i.closed_at >= @since)
             AND (a.seen_revision IS NULL OR a.seen_revision < a.revision)
             AND (i.attention = 'needed' OR (a.owed_kind IS NOT NULL AND a.owed_settled IS NULL))
             AND NOT EXISTS (
               SELECT 1 FROM tp_deliveries d
               WHERE d.item_id = i.item_id AND d.revision = a.revision AND d.purpose = 'primary'
             )`,
          ),
        ).all({ since })
        for (const item of missed) guarded('owner notify failed', null, () => considerItem(item))
        return missed.length
      }),

    markAway: (ownerUserId, awayAt) =>
      guarded(
        'owner not marked away',
        0,
        () =>
          prepare(
            `UPDATE tp_attention SET away_at = @awayAt
             WHERE away_at IS NULL AND owed_kind IS NOT NULL AND item_id IN (
               SELECT item_id FROM tp_items WHERE owner_user_id = @ownerUserId AND phase <> 'closed'
             )`,
          ).run({ awayAt, ownerUserId }).changes,
      ),

    holdOpenDecisions: (ownerUserId) =>
      guarded('open decisions not held', undefined, () => {
        const waiting = prepare<KnownItem>(
          selectItems(`i.owner_user_id = ? AND i.kind = 'decision' AND i.phase = 'waiting'`),
        ).all(ownerUserId)
        for (const item of waiting) if (isOpenDecision(item, toNoticeItem(store, item))) holdClock(item)
      }),
  }
}

const isOpenDecision = ({ kind, phase }: KnownItem, notice: NoticeItem) =>
  kind === 'decision' && phase === 'waiting' && !isSeen(notice)
