/*
 * Finds the bounds of a local calendar week and turns one owner's rows from such a span into
 * counts and rates. weekOf gives the bounds; computeWeek makes one list of SQL parameters from
 * them and shares it with its counting helpers and owedWeek. owedWeek reads the owed notices row
 * by row and judges their timing in code, while plain counts are left to the database. Nothing is
 * written.
 */
import { localTime } from '../localTime.ts'
import type { AttentionRow, CompanionStore } from '../store/index.ts'

const OWED_KEPT_WITHIN_MS = 10 * 60_000
const OWED_EXTRA_WITHIN_MS = 5 * 60_000

interface Week {
  startMs: number
  endMs: number
  /** Its Monday. */
  weekStart: string
}

/** The week of a moment where people live, which lasts an hour more or less when their clocks change. */
export function weekOf(ms: number, timeZone?: string): Week {
  const start = localTime(ms, timeZone).startOf('week')
  // A calendar week is added, not 168 hours: Berlin's week from 2026-03-23 ends at the next local
  // Monday midnight, 167 hours later.
  const endMs = start.plus({ weeks: 1 }).toMillis()
  return { startMs: start.toMillis(), endMs, weekStart: start.toFormat('yyyy-MM-dd') }
}

interface Window {
  ownerUserId: string
  fromMs: number
  toMs: number
}

/** Counts and times of one owner's week, and nothing of what it was about. */
export function computeWeek({ prepare }: Pick<CompanionStore, 'prepare'>, window: Window) {
  const { ownerUserId } = window
  // The order is that of the question marks in the queries. The first moment belongs to the week
  // and the last one doesn't, so a row on the border counts once.
  const bounds = [ownerUserId, new Date(window.fromMs).toISOString(), new Date(window.toMs).toISOString()]
  const count = (sql: string, ...values: unknown[]) =>
    prepare<{ count: number }>(`SELECT count(*) AS count FROM ${sql}`).get(...values)!.count

  const said = prepare<{ route: string; count: number }>(
    `SELECT coalesce(route, 'open') AS route, count(*) AS count FROM tp_inbound
     WHERE owner_user_id = ? AND received_at >= ? AND received_at < ? GROUP BY 1`,
  ).all(...bounds)
  // The mark becomes part of the SQL text and not a bound value, so it has to be a name written in
  // the code. A result without it yields NULL and isn't counted.
  const saidWith = (mark: string) =>
    count(
      `tp_inbound WHERE owner_user_id = ? AND received_at >= ? AND received_at < ? AND result ->> '$.${mark}'`,
      ...bounds,
    )

  // inFlight takes no bounds: it is what is open when this runs, even if the window is last
  // week's. A route without rows is absent from said, not zero.
  return {
    owed: owedWeek(prepare, bounds),
    followUp: {
      inFlight: count(`tp_items WHERE owner_user_id = ? AND phase <> 'closed'`, ownerUserId),
      asked: saidWith('asksProgress'),
    },
    /** What has ended without a notice on any device, and waited for its owner at the workbench. */
    brief: count(
      `tp_items WHERE owner_user_id = ? AND closed_at >= ? AND closed_at < ? AND NOT EXISTS (
         SELECT 1 FROM tp_deliveries AS told WHERE told.item_id = tp_items.item_id AND purpose = 'primary')`,
      ...bounds,
    ),
    said: {
      ...Object.fromEntries(said.map(({ route, count }) => [route, count])),
      failedTasks: saidWith('attempted'),
    },
    /** Phones that the cloud could not reach any more. */
    addressesGone: count(
      `tp_deliveries JOIN tp_items USING (item_id)
       WHERE owner_user_id = ? AND created_at >= ? AND created_at < ? AND last_error = 'address_invalid'`,
      ...bounds,
    ),
  }
}

interface OwedNotice extends Pick<AttentionRow, 'owed_kind' | 'owed_settled' | 'seen_at'> {
  closed_at: string
  sent_at: string | null
  seen_on_workbench: 0 | 1
}

function owedWeek(prepare: CompanionStore['prepare'], bounds: string[]) {
  const notices = prepare<OwedNotice>(`
    SELECT owed_kind, owed_settled, seen_at, closed_at,
      seen_on IS NOT NULL AND seen_on NOT IN (SELECT body_id FROM tp_bodies) AS seen_on_workbench,
      (SELECT min(sent_at) FROM tp_deliveries AS sent
       WHERE sent.item_id = told.item_id AND sent.revision = told.revision AND sent.status = 'sent') AS sent_at
    FROM tp_attention AS told JOIN tp_items USING (item_id)
    WHERE owed_kind IS NOT NULL AND owner_user_id = ? AND closed_at >= ? AND closed_at < ?
  `).all(...bounds)
  // These go by the creation of the delivery, the notices above by the closing of the item, so the
  // two needn't cover the same items.
  const { primary, superseded } = prepare<{ primary: number; superseded: number }>(`
    SELECT count(*) AS "primary", count(*) FILTER (WHERE status = 'superseded') AS superseded
    FROM tp_deliveries JOIN tp_items USING (item_id) JOIN tp_attention USING (item_id)
    WHERE purpose = 'primary' AND owed_kind IS NOT NULL AND owner_user_id = ? AND created_at >= ? AND created_at < ?
  `).get(...bounds)!

  const owed = notices.filter(({ owed_settled: settled }) => settled !== 'released')
  const sent = owed.filter(({ owed_settled: settled }) => settled === 'sent')
  // What was seen counts by seen_at, what was sent by the first sent delivery of that revision.
  // Closed at 10:00 and sent at 10:08, a notice is kept; sent at 10:12, or not settled, it still
  // counts as owed and lowers keepRate.
  const keptInTime = owed.filter((notice) => {
    const settledAt = notice.owed_settled === 'seen' ? notice.seen_at : notice.owed_settled && notice.sent_at
    return isWithin(notice.closed_at, settledAt, OWED_KEPT_WITHIN_MS)
  }).length
  // Sent at 10:00 and seen at the workbench at 10:03, a notice was extra. Seen there at 9:58, the
  // difference is negative and it wasn't.
  const extraNotices = sent.filter(
    ({ seen_on_workbench: isThere, sent_at, seen_at }) =>
      isThere && isWithin(sent_at, seen_at, OWED_EXTRA_WITHIN_MS),
  ).length
  const promised = notices.filter(({ owed_kind: kind }) => kind === 'promised').length
  return {
    owed: owed.length,
    keptInTime,
    keepRate: rate(keptInTime, owed.length),
    released: notices.length - owed.length,
    sent: sent.length,
    extraNotices,
    extraRate: rate(extraNotices, sent.length),
    primary,
    primarySuperseded: superseded,
    heldOffRate: rate(superseded, primary),
    promised: { count: promised, byReach: null },
  }
}

function isWithin(from: string | null, until: string | null, limitMs: number): boolean {
  // A missing time becomes NaN, for which both comparisons are false.
  const passed = Date.parse(until ?? '') - Date.parse(from ?? '')
  return passed >= 0 && passed <= limitMs
}

/** Null where there was nothing to count. */
const rate = (part: number, whole: number): number | null => (whole > 0 ? part / whole : null)
