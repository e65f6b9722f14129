/*
 * Stores how an owner's companion devices fare in SQLite and sums it up for a span of time or week
 * by week. Each write goes through one helper, which turns a failure or a switched-off measurement
 * into false, so callers need no error handling of their own. Events land as single rows with a
 * time; the statistics read them back for a window and work out counts and percentiles. Weekly
 * results are kept apart as JSON, one row for an owner and week, and are not derived from the
 * events here.
 */
import { parseJson, type RunDatabase, toLimit, toNumber, toText } from './runDatabase.ts'

/**
 * An id may arrive as a number or as text. toText brings both to text before a query, so 7 and "7"
 * find the same rows.
 */
type Owner = string | number | null | undefined

interface OzaEventStats {
  sayAccepts: number
  sayAcceptP50Ms: number | null
  sayAcceptP95Ms: number | null
  /** Counted in the week in which the promise was due. */
  lapses: number
  workbenchReturns: number
  workbenchReturnHits: number
}

/**
 * The neutral answer when statistics can't be read. It is handed out as a copy, so that a caller
 * who changes the result leaves this one as it is.
 */
const NO_EVENTS: OzaEventStats = {
  sayAccepts: 0,
  sayAcceptP50Ms: null,
  sayAcceptP95Ms: null,
  lapses: 0,
  workbenchReturns: 0,
  workbenchReturnHits: 0,
}

/** Whether the assistant keeps its word on the owner's companion devices: counts and durations only. */
export function createCompanionMetrics({ prepare, attempt }: RunDatabase) {
  // True only when a row was changed. An insert that was ignored as a duplicate gives false, just
  // like a failure.
  const write = (what: string, sql: string, ...values: unknown[]) =>
    attempt(what, false, () => prepare(sql).run(...values).changes > 0)

  return {
    /** How long it took until something said was accepted. */
    recordOzaSayAccept(accept: { ownerUserId: Owner; ms: number; at?: number | undefined }): boolean {
      const owner = toText(accept.ownerUserId)
      const ms = toNumber(accept.ms)
      // Zero milliseconds is a valid duration; a negative or unreadable one is refused before it
      // can distort the percentiles.
      if (!owner || ms === null || ms < 0) return false
      const sql = 'INSERT INTO oza_say_accepts (at, owner_user_id, ms) VALUES (?, ?, ?)'
      return write('say acceptance', sql, accept.at ?? Date.now(), owner, ms)
    },

    /** True the first time that a promise is found broken. */
    recordOzaPromiseLapse(lapse: {
      promiseId: string | null | undefined
      ownerUserId: Owner
      itemId?: string | null | undefined
      dueAt?: string | null | undefined
      at?: number | undefined
    }): boolean {
      const { promiseId, itemId, dueAt, at = Date.now() } = lapse
      const owner = toText(lapse.ownerUserId)
      if (!promiseId || !owner) return false
      // The unique promise_id makes a second report of the same promise change nothing, so the
      // answer is false and the first detected_at stays. OR IGNORE also skips a row with a null in
      // a NOT NULL column without an error, which is why itemId and dueAt are given a text below.
      const sql = `INSERT OR IGNORE INTO oza_promise_lapses
        (promise_id, owner_user_id, item_id, due_at, detected_at) VALUES (?, ?, ?, ?, ?)`
      return write('promise lapse', sql, promiseId, owner, itemId ?? '', dueAt ?? '', at)
    },

    /** Whether the owner, back at the workbench, went straight to what a device had told them. */
    recordOzaWorkbenchReturn(back: { ownerUserId: Owner; hit: boolean; at?: number | undefined }): boolean {
      const owner = toText(back.ownerUserId)
      if (!owner) return false
      const sql = 'INSERT INTO oza_workbench_returns (at, owner_user_id, hit) VALUES (?, ?, ?)'
      // Stored as 1 or 0, so that SUM(hit) counts the hits.
      return write('workbench return', sql, back.at ?? Date.now(), owner, back.hit ? 1 : 0)
    },

    /** From the first instant up to the second, which belongs to the next window. */
    getOzaEventStats(window: { ownerUserId: Owner; fromMs: number; toMs: number }): OzaEventStats {
      // One attempt spans all three queries: if any of them fails, the whole answer is neutral
      // instead of half filled.
      return attempt('companion statistics', { ...NO_EVENTS }, () => {
        const owner = toText(window.ownerUserId)
        const bounds = [window.fromMs, window.toMs]
        // The order by ms matters, since the percentiles below pick by position.
        const accepts = prepare<{ ms: number }>(
          'SELECT ms FROM oza_say_accepts WHERE owner_user_id = ? AND at >= ? AND at < ? ORDER BY ms',
        ).all(owner, ...bounds)
        // due_at is text, so the bounds become ISO strings in UTC and are compared as text. That
        // follows time only when dueAt was recorded in the same form.
        const lapses = prepare<{ lapses: number }>(
          `SELECT COUNT(*) AS lapses FROM oza_promise_lapses
           WHERE owner_user_id = ? AND due_at >= ? AND due_at < ?`,
        ).get(owner, ...bounds.map((at) => new Date(at).toISOString()))!
        const returns = prepare<{ workbenchReturns: number; workbenchReturnHits: number }>(
          `SELECT COUNT(*) AS workbenchReturns, COALESCE(SUM(hit), 0) AS workbenchReturnHits
           FROM oza_workbench_returns WHERE owner_user_id = ? AND at >= ? AND at < ?`,
        ).get(owner, ...bounds)!
        // Nearest rank, without interpolation. With 10 accepts the median is at ceil(5) - 1 = 4,
        // the fifth smallest, and P95 at ceil(9.5) - 1 = 9, the largest. With none the index is
        // held at 0, finds nothing and gives null.
        const percentile = (share: number) =>
          accepts[Math.max(0, Math.ceil(accepts.length * share) - 1)]?.ms ?? null
        return {
          sayAccepts: accepts.length,
          sayAcceptP50Ms: percentile(0.5),
          sayAcceptP95Ms: percentile(0.95),
          ...lapses,
          ...returns,
        }
      })
    },

    /** A week that is saved again is replaced. */
    saveOzaWeeklyMetrics(week: {
      ownerUserId: Owner
      /** The Monday, as "2026-11-09". */
      weekStart: string | null | undefined
      metrics: object | null | undefined
      at?: number | undefined
    }): boolean {
      const owner = toText(week.ownerUserId)
      if (!owner || !week.weekStart || !week.metrics) return false
      // The conflict clause needs the unique pair of owner_user_id and week_start in the schema;
      // without it SQLite rejects the statement.
      const sql = `INSERT INTO oza_touchpoint_weekly (owner_user_id, week_start, metrics_json, updated_at)
        VALUES (?, ?, ?, ?)
        ON CONFLICT (owner_user_id, week_start) DO UPDATE SET metrics_json = excluded.metrics_json,
          updated_at = excluded.updated_at`
      const metrics = JSON.stringify(week.metrics)
      return write('weekly metrics', sql, owner, week.weekStart, metrics, week.at ?? Date.now())
    },

    /** The newest week first. */
    listOzaWeeklyMetrics({ ownerUserId, weeks }: { ownerUserId: Owner; weeks?: number | null | undefined }) {
      // A week whose JSON is damaged is still listed: parseJson gives null, which spreads to
      // nothing, and the two dates remain. Without a number of weeks 8 are read, and never more
      // than 52.
      return attempt<{ weekStart: string; updatedAt: string; [metric: string]: unknown }[]>(
        'list of weekly metrics',
        [],
        () =>
          prepare<{ week_start: string; metrics_json: string; updated_at: number }>(
            `SELECT week_start, metrics_json, updated_at FROM oza_touchpoint_weekly
             WHERE owner_user_id = ? ORDER BY week_start DESC LIMIT ?`,
          )
            .all(toText(ownerUserId), toLimit(weeks, { fallback: 8, most: 52 }))
            .map((week) => ({
              weekStart: week.week_start,
              updatedAt: new Date(week.updated_at).toISOString(),
              ...(parseJson(week.metrics_json) as object | null),
            })),
      )
    },
  }
}
