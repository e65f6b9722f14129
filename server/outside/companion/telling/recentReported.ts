/*
 * Merges sent deliveries and looks at items into one list for an owner, with one entry for each
 * item at its latest moment.
 */
import type { CompanionStore } from '../store/index.ts'

interface Reported {
  itemId: string
  title: string
  at: string
  /** Whether they have seen it as it is now. */
  seen: boolean
}

const DAY_MS = 24 * 3_600_000
const RECENT_REPORTED_DAYS = 7
const RECENT_REPORTED_LIMIT = 8
const MOST = 50

/** What an owner was told or has looked at in the last days, the oldest first. */
export function readRecentReported(
  { prepare }: Pick<CompanionStore, 'prepare'>,
  ownerUserId: string,
  {
    nowMs,
    days = RECENT_REPORTED_DAYS,
    limit = RECENT_REPORTED_LIMIT,
  }: { nowMs: number; days?: number; limit?: number },
): Reported[] {
  // Zero or negative days still look back one day.
  const since = new Date(nowMs - Math.max(1, days) * DAY_MS).toISOString()
  // Newest first, so that the limit drops the oldest; only then is the list turned round. An item
  // never seen has a null seen_revision, which coalesce makes 0, so seen is false.
  return prepare<{ itemId: string; title: string | null; at: string; seen: 0 | 1 }>(
    `WITH reported AS (
       SELECT item_id, sent_at AS at FROM tp_deliveries WHERE status = 'sent' AND sent_at >= @since
       UNION ALL SELECT item_id, seen_at FROM tp_attention WHERE seen_at >= @since
     )
     SELECT i.item_id AS itemId, i.title, coalesce(a.seen_revision >= a.revision, 0) AS seen, MAX(r.at) AS at
     FROM reported r JOIN tp_items i ON i.item_id = r.item_id JOIN tp_attention a ON a.item_id = r.item_id
     WHERE i.owner_user_id = @ownerUserId
     GROUP BY i.item_id ORDER BY MAX(r.at) DESC, i.item_id DESC LIMIT @most`,
  )
    .all({ since, ownerUserId, most: Math.min(Math.max(1, limit), MOST) })
    .map(({ seen, title, ...item }) => ({ ...item, title: title ?? '', seen: seen === 1 }))
    .reverse()
}
