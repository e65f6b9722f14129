/*
 * Counts audit lines and facts within a span of time, through a read-only connection, and
 * separately builds a summary of the whole ledger. The three period counts share one path: a guard
 * deals with a ledger that is off or a table that isn't there, then the query runs with bounds
 * that are filled in when left out. The summary takes no period and goes through the ledger's own
 * prepared statements instead.
 */
import type { Database } from '../../../base/data/databases.ts'
import { type Fact, type FactRow, toFact } from '../facts/fact.ts'
import { normalizeFactType, toIsoTime } from '../facts/normalise.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { LEDGER_DISABLED } from '../vocabulary.ts'

/** From the one moment up to but without the other; everything until now when they are left out. */
interface Period {
  from?: string | number | Date | null | undefined
  to?: string | number | Date | null | undefined
}

/**
 * The ceiling for the list of latest facts, whatever the caller asks for.
 */
const MOST_LATEST = 50

export type PeriodCounts = ReturnType<typeof createPeriodCounts>

/**
 * Counts for the overview of what the organisation has confirmed. They never create the file, and answer from an
 * older one as it is. A file that can't be read is an error, not a zero. The host's own facts don't count.
 */
export function createPeriodCounts({ isLedgerEnabled, withReadonlyLedgerDb }: LedgerDatabase) {
  // The empty answer stands for a ledger that is off, a file that doesn't exist or a table that is
  // absent. Once the table is there, whatever the query throws goes on to the caller, so a missing
  // column isn't mistaken for a count of nothing.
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
        // An older audit table may lack this column, and naming it would make the statement fail;
        // then every line counts. Where it exists, NULL needs its own test, because NOT GLOB on
        // NULL gives NULL and would drop lines that concern no type.
        const userFacts = columnsOf(database, 'ledger_audit').includes('fact_type')
          ? "(fact_type IS NULL OR fact_type NOT GLOB 'ledger.*')"
          : 'TRUE'
        // Raw rows come as arrays of action and count, the very pairs that Object.fromEntries
        // takes.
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
        // Shared by the count and the list, so that both speak of the same facts.
        const within = `FROM facts WHERE fact_type = @type AND status = 'active'
          AND confirmed_at >= @from AND confirmed_at < @to`
        const values = { type: normalizeFactType(factType), ...boundsOf(period) }
        // Something that isn't a number becomes 0, 2.7 becomes 2, -3 becomes 0 and 80 becomes 50.
        // The lower bound matters because SQLite takes a negative LIMIT as no limit at all.
        const limit = Math.min(Math.max(Math.trunc(latestLimit) || 0, 0), MOST_LATEST)
        // The count covers the whole period, however few facts the limit lets into the list. With
        // the default limit of 0 the list is empty.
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

/**
 * Without a start the period begins at the Unix epoch, and without an end it stops at the present
 * moment. Both are ISO texts in UTC, whose alphabetical order is their order in time, so SQL can
 * compare them as text.
 */
const boundsOf = ({ from, to }: Period) => ({
  from: toIsoTime(from) ?? new Date(0).toISOString(),
  to: toIsoTime(to) ?? new Date().toISOString(),
})

/** How full the ledger is. */
interface LedgerSummary {
  enabled: boolean
  /** Why it is off. */
  reason?: string
  dbPath: string
  facts: { total: number; active: number; superseded: number; voided: number }
  factTypes: { total: number; active: number; deprecated: number }
  /** Those with the most facts first. */
  byFactType: { factType: string; total: number; active: number; lastConfirmedAt: string }[]
  auditCount: number
  lastConfirmedAt: string | null
}

const EMPTY = {
  facts: { total: 0, active: 0, superseded: 0, voided: 0 },
  factTypes: { total: 0, active: 0, deprecated: 0 },
  byFactType: [],
  auditCount: 0,
  lastConfirmedAt: null,
}

export type GetLedgerSummary = () => LedgerSummary

export function createLedgerSummary({
  isLedgerEnabled,
  getLedgerDbPath,
  prepare,
}: LedgerDatabase): GetLedgerSummary {
  return () => {
    const dbPath = getLedgerDbPath()
    if (!isLedgerEnabled()) return { enabled: false, reason: LEDGER_DISABLED.reason, dbPath, ...EMPTY }
    // These figures take in the types beginning with "ledger." too, which the period counts leave
    // out.
    return {
      enabled: true,
      dbPath,
      facts: prepare<LedgerSummary['facts']>(
        `SELECT COUNT(*) AS total, COUNT(*) FILTER (WHERE status = 'active') AS active,
           COUNT(*) FILTER (WHERE status = 'superseded') AS superseded,
           COUNT(*) FILTER (WHERE status = 'voided') AS voided
         FROM facts`,
      ).get()!,
      factTypes: prepare<LedgerSummary['factTypes']>(
        `SELECT COUNT(*) AS total, COUNT(*) FILTER (WHERE status = 'active') AS active,
           COUNT(*) FILTER (WHERE status = 'deprecated') AS deprecated
         FROM fact_types`,
      ).get()!,
      byFactType: prepare<LedgerSummary['byFactType'][number]>(
        `SELECT fact_type AS factType, SUM(number) AS total,
           COALESCE(SUM(number) FILTER (WHERE status = 'active'), 0) AS active, MAX(latest) AS lastConfirmedAt
         FROM (
           SELECT status, fact_type, COUNT(*) AS number, MAX(confirmed_at) AS latest
           FROM facts GROUP BY status, fact_type
         )
         GROUP BY fact_type ORDER BY total DESC, fact_type`,
      ).all(),
      auditCount: prepare<number>('SELECT COUNT(*) FROM ledger_audit').pluck().get()!,
      lastConfirmedAt: prepare<string | null>('SELECT MAX(confirmed_at) FROM facts').pluck().get()!,
    }
  }
}
