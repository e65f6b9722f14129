import type { Database } from '../../../base/databases.ts'
import { type Fact, type FactRow, toFact } from '../facts/fact.ts'
import { normalizeFactType, toIsoTime } from '../facts/normalise.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'

/** From the one moment up to but without the other; everything until now when they are left out. */
export interface Period {
  from?: string | number | Date | null | undefined
  to?: string | number | Date | null | undefined
}

const MOST_LATEST = 50

export type PeriodCounts = ReturnType<typeof createPeriodCounts>

/**
 * Counts for the overview of what the organisation has confirmed. They never create the file, and answer from an
 * older one as it is. A file that can't be read is an error, not a zero. The host's own facts don't count.
 */
export function createPeriodCounts({ isLedgerEnabled, withReadonlyLedgerDb }: LedgerDatabase) {
  function readTable<T>(table: string, empty: T, read: (database: Database) => T): T {
    if (!isLedgerEnabled()) return empty
    return withReadonlyLedgerDb(
      (database) => (columnsOf(database, table).length > 0 ? read(database) : empty),
      empty,
    )
  }

  return {
    /** Lines of the audit by what was done. */
    countLedgerAuditByAction: (period: Period = {}): Record<string, number> =>
      readTable('ledger_audit', {}, (database) => {
        const userFacts = columnsOf(database, 'ledger_audit').includes('fact_type')
          ? "(fact_type IS NULL OR fact_type NOT GLOB 'ledger.*')"
          : 'TRUE'
        const rows = database
          .prepare(
            `SELECT action, COUNT(*) FROM ledger_audit
             WHERE created_at >= @from AND created_at < @to AND ${userFacts} GROUP BY action`,
          )
          .raw()
          .all(boundsOf(period))
        return Object.fromEntries(rows as [string, number][])
      }),

    /** A correction isn't another confirmation. */
    countConfirmedFacts: (period: Period = {}): { totalConfirmed: number; confirmedInPeriod: number } =>
      readTable(
        'facts',
        { totalConfirmed: 0, confirmedInPeriod: 0 },
        (database) =>
          database
            .prepare<object, { totalConfirmed: number; confirmedInPeriod: number }>(
              `SELECT
               (SELECT COUNT(*) FROM facts
                WHERE status = 'active' AND fact_type NOT GLOB 'ledger.*') AS totalConfirmed,
               (SELECT COUNT(*) FROM facts
                WHERE supersedes_id IS NULL AND fact_type NOT GLOB 'ledger.*'
                  AND confirmed_at >= @from AND confirmed_at < @to) AS confirmedInPeriod`,
            )
            .get(boundsOf(period))!,
      ),

    /** The active facts of one type, with the latest of them when asked for. */
    summarizeFactTypeInPeriod: ({
      factType,
      latestLimit = 0,
      ...period
    }: Period & { factType: string; latestLimit?: number }): { inPeriod: number; latest: Fact[] } =>
      readTable('facts', { inPeriod: 0, latest: [] as Fact[] }, (database) => {
        const within = `FROM facts WHERE fact_type = @type AND status = 'active'
          AND confirmed_at >= @from AND confirmed_at < @to`
        const values = { type: normalizeFactType(factType), ...boundsOf(period) }
        const limit = Math.min(Math.max(Math.trunc(latestLimit) || 0, 0), MOST_LATEST)
        return {
          inPeriod: database.prepare(`SELECT COUNT(*) ${within}`).pluck().get(values) as number,
          latest: database
            .prepare<object, FactRow>(
              `SELECT * ${within} ORDER BY confirmed_at DESC, rowid DESC LIMIT @limit`,
            )
            .all({ ...values, limit })
            .map(toFact),
        }
      }),
  }
}

function columnsOf(database: Database, table: string): unknown[] {
  return database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)
}

const boundsOf = ({ from, to }: Period) => ({
  from: toIsoTime(from) ?? new Date(0).toISOString(),
  to: toIsoTime(to) ?? new Date().toISOString(),
})
