import type { Attention, ItemKind } from '../../../../contracts/body/item.ts'
import { createComplaints } from '../../../base/complaints.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { OwnersBody } from '../bodies/kinds.ts'
import { rowToFact } from '../items/itemFact.ts'
import { project } from '../now/project.ts'
import type { Promises } from '../now/promises.ts'
import type { VoiceLines } from '../now/voiceLines.ts'
import type { CompanionStore, DeliveryRow } from '../store/index.ts'
import type { Channels, NoticeProjection, NoticeResult } from './channel.ts'
import { addDelivery, createMoveDelivery, IN_FLIGHT } from './deliveryStates.ts'
import { type KnownItem, readItem, selectItems, toNoticeItem } from './itemsToTell.ts'
import { isSeen, nextInChain, quietUntil, rankBodies } from './policy.ts'
import { GRACE_MS, type Presence } from './presence.ts'
import type { QuietHours } from './quietHours.ts'

export interface OutboxParts {
  store: CompanionStore
  presenceOf: Presence['presenceOf']
  bodiesOf(ownerUserId: string): OwnersBody[]
  channels: Channels
  quietHours: QuietHours
  readPromise: Promises['readPromise']
  lineFor: VoiceLines['lineFor']
  /** How many things need the owner. */
  badgeOf(ownerUserId: string): number
  /** A decision's time begins when its owner hears of it, and not at all when the notice fails. */
  beforeDeliver(item: KnownItem): Promise<{ decideBy: DecideBy | null; undo(): unknown } | null>
  now(): number
}

interface DecideBy {
  at: string
  ifNot: string
}

export const OUTBOX_TICK_MS = 5000
/** After the first, second and third failure; the fourth is the last. */
const RETRY_BACKOFF_MS = [30_000, 2 * 60_000, 10 * 60_000]
const MAX_ATTEMPTS = 4
/** Who hasn't looked for so long is told on the next device. */
const ESCALATE_MS = 15 * 60_000
const ESCALATE_WITHIN_MS = 24 * 3_600_000

/**
 * Sends what was decided, each notice at most once: what is in flight when the server is killed counts as sent. One
 * notice too few, for which another device makes up, is better than a second disturbance.
 */
export interface Outbox {
  /** Settles when there is nothing more to do at this moment. Never fails. */
  tick(): Promise<void>
  /** For a start; answers how many the last process had in flight. */
  recover(): number
  /** Begins nothing more, and settles when what is in flight has been answered. */
  stop(): Promise<void>
}

export function createOutbox(log: Log, parts: OutboxParts): Outbox {
  const { store, now } = parts
  const { prepare } = store
  const moveDelivery = createMoveDelivery(store)
  /** What has left, and couldn't be written down yet. */
  const unrecorded = new Map<string, { delivery: DeliveryRow; ref: string }>()
  let running: Promise<void> | null = null
  let isAskedAgain = false
  let isStopped = false
  const complaints = createComplaints()

  const iso = (ms = now()) => new Date(ms).toISOString()

  /** Whether its owner still has something to hear by it. */
  function isNews({ purpose, revision }: DeliveryRow, item: KnownItem): boolean {
    if (purpose === 'late') return parts.readPromise(item)?.unseenLate === true
    if (revision < item.revision) return false
    // They have looked already, and want to be told again.
    return purpose === 'reminder' || !isSeen(toNoticeItem(store, item))
  }

  const isOwed = ({ owed_kind, owed_settled }: KnownItem) => owed_kind !== null && owed_settled === null

  /** The end of the quiet hours, where they hold it up. When they are to be reminded, its owner has said. */
  function sleepsUntil({ purpose }: DeliveryRow, item: KnownItem): string | null {
    if (purpose === 'reminder') return null
    return quietUntil(toNoticeItem(store, item), parts.quietHours.quietWindow(now()))
  }

  function releaseDue(): void {
    const due = prepare<DeliveryRow>(
      `SELECT * FROM tp_deliveries WHERE sent_at IS NULL AND status = 'held' AND not_before <= ?
       ORDER BY created_at`,
    ).all(iso())
    for (const delivery of due) {
      const item = readItem(store, delivery.item_id)
      if (item) release(delivery, item)
    }
  }

  function release(delivery: DeliveryRow, item: KnownItem): void {
    const { delivery_id, purpose, postponed } = delivery
    if (!isNews(delivery, item)) return void moveDelivery(delivery_id, 'outdate')
    const isPresent = parts.presenceOf(item.owner_user_id).state === 'present'
    const isOwedPrimary = purpose === 'primary' && isOwed(item)
    // Who has sat there for a whole grace without looking is busy elsewhere, and waits for this one.
    if (isPresent && !(isOwedPrimary && postponed > 0)) {
      const changes = {
        not_before: iso(now() + GRACE_MS),
        ...(isOwedPrimary && { postponed: postponed + 1 }),
      }
      return void moveDelivery(delivery_id, 'hold', changes)
    }
    const until = sleepsUntil(delivery, item)
    if (until) moveDelivery(delivery_id, 'hold', { not_before: until })
    else moveDelivery(delivery_id, 'release')
  }

  /** First notices that nobody has looked at, or that never arrived: the next device has its turn, once. */
  function escalate(): void {
    const unheard = prepare<DeliveryRow>(
      `SELECT d.* FROM tp_deliveries d
       JOIN tp_items i ON i.item_id = d.item_id
       JOIN tp_attention a ON a.item_id = d.item_id AND a.revision = d.revision
       WHERE d.purpose = 'primary' AND d.created_at >= @since
         AND (a.seen_revision IS NULL OR a.seen_revision < a.revision)
         AND (i.attention = 'needed' AND d.status = 'sent' AND d.sent_at <= @unseenSince
           OR d.status = 'expired'
             AND (i.attention = 'needed' OR a.owed_kind IS NOT NULL AND a.owed_settled IS NULL))
         AND NOT EXISTS (
           SELECT 1 FROM tp_deliveries e
           WHERE e.item_id = d.item_id AND e.revision = d.revision AND e.purpose = 'escalation'
         )`,
    ).all({ since: iso(now() - ESCALATE_WITHIN_MS), unseenSince: iso(now() - ESCALATE_MS) })
    for (const { item_id, revision } of unheard) {
      const item = readItem(store, item_id)
      if (!item) continue
      const tried = prepare<{ body_id: string | null }>(
        'SELECT body_id FROM tp_deliveries WHERE item_id = ? AND revision = ?',
      ).all(item_id, revision)
      const triedIds = new Set(tried.map(({ body_id }) => body_id))
      const next = nextInChain(parts.bodiesOf(item.owner_user_id), triedIds)
      addDelivery(store, now(), {
        item_id,
        revision,
        purpose: 'escalation',
        ...(next
          ? { body_id: next.bodyId, channel: next.channelId ?? '' }
          : { status: 'expired', last_error: 'no_next_body' }),
      })
    }
  }

  /** Owners who wanted to hear of something later. As long as nobody can be reached, it stays due. */
  function remind(): void {
    const due = prepare<KnownItem>(selectItems('a.remind_at <= ?')).all(iso())
    for (const item of due) {
      const isOver = item.phase === 'closed'
      const isPointless =
        isOver && (item.kind === 'decision' || ['cancelled', 'expired'].includes(item.outcome!))
      const [body] = isPointless ? [] : rankBodies(parts.bodiesOf(item.owner_user_id))
      if (!body && !isPointless) continue
      store.inTransaction(() => {
        if (body) {
          addDelivery(store, now(), {
            item_id: item.item_id,
            revision: item.revision,
            purpose: 'reminder',
            discriminator: item.remind_at!,
            body_id: body.bodyId,
            channel: body.channelId ?? '',
          })
        }
        prepare('UPDATE tp_attention SET remind_at = NULL, seq = ? WHERE item_id = ?').run(
          store.nextSeq(),
          item.item_id,
        )
      })
    }
  }

  async function sendDue(): Promise<void> {
    const due = prepare<DeliveryRow>(
      `SELECT * FROM tp_deliveries
       WHERE sent_at IS NULL AND status IN ('queued', 'failed') AND channel_ref IS NOT '${IN_FLIGHT}'
         AND (status = 'queued' OR next_attempt_at <= ?)
       ORDER BY created_at, delivery_id`,
    ).all(iso())
    for (const { delivery_id } of due) {
      const item = isStopped ? null : readyOne(delivery_id)?.item
      if (!item) continue
      // A model may take its time to find the words, and its owner may look meanwhile.
      const line = await parts.lineFor(item)
      const ready = isStopped ? null : readyOne(delivery_id)
      if (ready) await send(ready.delivery, ready.item, line)
    }
  }

  /** The notice as it stands now; null for one that is no news any more, or has to wait for the morning. */
  function readyOne(deliveryId: string): { delivery: DeliveryRow; item: KnownItem } | null {
    const select = prepare<DeliveryRow>('SELECT * FROM tp_deliveries WHERE delivery_id = ?')
    const delivery = select.get(deliveryId)
    const item = delivery && readItem(store, delivery.item_id)
    if (!item) return null
    const until = sleepsUntil(delivery, item)
    if (!isNews(delivery, item)) moveDelivery(deliveryId, 'outdate')
    else if (until) moveDelivery(deliveryId, 'hold', { not_before: until })
    else return { delivery, item }
    return null
  }

  async function send(delivery: DeliveryRow, item: KnownItem, ozaLine: string): Promise<void> {
    const { delivery_id } = delivery
    const attempts = delivery.attempts + 1
    const bodies = parts.bodiesOf(item.owner_user_id)
    // A device that was removed meanwhile leaves its notices to the next.
    const body = bodies.find(({ bodyId }) => bodyId === delivery.body_id) ?? rankBodies(bodies)[0]
    const place = body && { body_id: body.bodyId, channel: body.channelId ?? '' }
    if (!moveDelivery(delivery_id, 'begin', { attempts, ...place })) return

    const clock = await parts.beforeDeliver(item).catch(() => null)
    const result = body
      ? await hand(delivery, item, body, { ozaLine, ...clock }).catch((error): NoticeResult => {
          log.warn('[Touchpoints] delivery failed:', delivery_id, messageOf(error))
          return { ok: false, retryable: true, reason: 'channel_failed' }
        })
      : ({ ok: false, retryable: true, reason: 'no_body' } as const)
    if (result.ok) {
      unrecorded.set(delivery_id, { delivery, ref: result.ref })
      return recordSent()
    }
    await Promise.try(() => clock?.undo()).catch(() => {})
    const pause = result.retryable && attempts < MAX_ATTEMPTS ? RETRY_BACKOFF_MS[attempts - 1] : undefined
    const last_error = result.reason
    if (pause === undefined) moveDelivery(delivery_id, 'giveUp', { last_error })
    else moveDelivery(delivery_id, 'retry', { last_error, next_attempt_at: iso(now() + pause) })
  }

  async function hand(
    { delivery_id, purpose }: DeliveryRow,
    item: KnownItem,
    body: OwnersBody,
    { ozaLine, decideBy = null }: { ozaLine: string; decideBy?: DecideBy | null },
  ): Promise<NoticeResult> {
    const channel = parts.channels.channelFor(body)
    if (!channel) return { ok: false, retryable: false, reason: 'no_channel' }
    const envelope = {
      deliveryId: delivery_id,
      bodyId: body.bodyId,
      itemId: item.item_id,
      revision: item.revision,
      attention: (purpose === 'late' ? 'needed' : item.attention) as Attention,
      badge: parts.badgeOf(item.owner_user_id),
      collapseKey: item.item_id,
    }
    const fact = rowToFact(item)
    const told = {
      ...fact,
      itemId: item.item_id,
      kind: item.kind as ItemKind,
      revision: item.revision,
      seq: item.seq,
      decideBy: decideBy ?? fact.decideBy,
    }
    const attention = {
      seenRevision: item.seen_revision,
      seenAt: item.seen_at,
      seenOn: item.seen_on,
      ozaLine,
    }
    const projection: NoticeProjection = project(told, attention, parts.readPromise(item), body.effective)
    const hasOwnMail = fact.sourceRef.hasOwnMail === true
    return channel.deliver({ purpose, body, seq: item.seq, hasOwnMail, projection, envelope })
  }

  /** What can't be written now is at the next pass; until then it counts as in flight, and isn't sent again. */
  function recordSent(): void {
    for (const [deliveryId, { delivery, ref }] of unrecorded) {
      store.inTransaction(() => {
        moveDelivery(deliveryId, 'arrive', { sent_at: iso(), channel_ref: ref })
        settleOwed(delivery)
      })
      unrecorded.delete(deliveryId)
    }
  }

  function settleOwed({ item_id, revision, purpose }: DeliveryRow): void {
    if (purpose !== 'primary' && purpose !== 'escalation') return
    prepare(
      `UPDATE tp_attention SET owed_settled = 'sent'
       WHERE item_id = ? AND revision = ? AND owed_kind IS NOT NULL AND owed_settled IS NULL`,
    ).run(item_id, revision)
  }

  async function pass(): Promise<void> {
    try {
      recordSent()
      releaseDue()
      escalate()
      remind()
      await sendDue()
      complaints.settle('tick')
    } catch (error) {
      if (complaints.isNew('tick', error)) log.warn('[Touchpoints] outbox tick failed:', error)
    }
  }

  async function passes(): Promise<void> {
    do {
      isAskedAgain = false
      await pass()
    } while (isAskedAgain && !isStopped)
  }

  return {
    async tick() {
      if (isStopped) return
      isAskedAgain = running !== null
      running ??= passes().finally(() => {
        running = null
      })
      return running
    },

    recover() {
      const interrupted = prepare<DeliveryRow>(
        `SELECT * FROM tp_deliveries WHERE channel_ref = '${IN_FLIGHT}'`,
      ).all()
      store.inTransaction(() => {
        for (const delivery of interrupted) {
          const changes = { sent_at: iso(), last_error: 'interrupted_unknown' }
          moveDelivery(delivery.delivery_id, 'arrive', changes)
          settleOwed(delivery)
        }
      })
      return interrupted.length
    },

    async stop() {
      isStopped = true
      await running
    },
  }
}
