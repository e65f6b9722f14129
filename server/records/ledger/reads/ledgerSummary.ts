/*
 * Builds a function that reads the ledger's overall figures afresh on each call. It finds the path
 * and checks the switch first; a ledger that is off yields zeros with a reason, and one that is on
 * is counted by separate statements over facts, fact types and audit.
 */
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { LEDGER_DISABLED } from '../vocabulary.ts'

/** How full the ledger is. */
export interface LedgerSummary {
  enabled: boolean
  /** Why it is off. */
  reason?: string
  /**
   * Given even when the ledger is off.
   */
  dbPath: string
  facts: { total: number; active: number; superseded: number; voided: number }
  factTypes: { total: number; active: number; deprecated: number }
  /** Those with the most facts first. */
  byFactType: { factType: string; total: number; active: number; lastConfirmedAt: string }[]
  auditCount: number
  /**
   * Null as long as there are no facts.
   */
  lastConfirmedAt: string | null
}

/**
 * Spread into each answer of a ledger that is off. The copy is shallow, so those answers share
 * these nested objects and must not be changed.
 */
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
    // An aggregate without grouping gives one row even for an empty table, hence the assertions
    // after get. For the types, the inner query counts by status and type and the outer adds these
    // up: 2 active and 1 superseded become total 3, active 2. A type with no active facts would
    // sum to NULL without COALESCE.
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
