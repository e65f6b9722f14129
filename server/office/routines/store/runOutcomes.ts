/*
 * Keeps the current outcome of each routine run in one row and the history of its changes in an
 * event log. The end of a run creates the row, later reports on delivery or correctness update it,
 * and every recorded change appends to the log, so a replaced value can still be found there. For
 * an executed run the terminal record also opens the entry from which the experience archive
 * works. Reports for a run without an outcome row change nothing.
 */
import { parseJson } from '../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { RunRow, StoreParts } from './runRows.ts'

/**
 * The type below and the check in `storedDelivery` both derive from this list, so a status added
 * here is known to both.
 */
export const RUN_DELIVERY_OUTCOMES = Object.freeze([
  ...(['delivered', 'held', 'blocked', 'failed', 'none'] as const),
])
export type DeliveryStatus = (typeof RUN_DELIVERY_OUTCOMES)[number]

export const RUN_BUSINESS_OUTCOMES = Object.freeze([
  ...(['correct', 'incorrect', 'partial', 'not_performed', 'unknown'] as const),
])
export type BusinessOutcome = (typeof RUN_BUSINESS_OUTCOMES)[number]

/** Who may say whether the work was right: a model never may. */
export const RUN_BUSINESS_SOURCES = Object.freeze([
  ...(['employee', 'record_correction', 'skill_fact', 'external_system'] as const),
])
export type BusinessSource = (typeof RUN_BUSINESS_SOURCES)[number]

type Execution = 'success' | 'failed' | 'timeout' | 'canceled'

/** Whether a result has reached anybody: counts and reasons, never the result itself. */
export interface RunDelivery {
  status: DeliveryStatus
  detail?: object | null
}

export interface RunOutcome {
  runId: string
  execution: Execution
  delivery: DeliveryStatus
  deliveryDetail: unknown
  business: BusinessOutcome
  businessSource: BusinessSource | null
  businessEvidence: string | null
  businessUpdatedAt: string | null
  createdAt: string
  /**
   * In the order they were written. A value that was replaced in the outcome itself still appears
   * here.
   */
  events: {
    layer: 'execution' | 'delivery' | 'business'
    value: string
    source: string
    evidence: string | null
    actor: string | null
    createdAt: string
  }[]
}

/** How a routine's run went in three respects: whether it ran, whom its result reached, and whether it was right. */
export interface RunOutcomes {
  /** Within the transaction that ends the run. */
  recordTerminalOutcome(
    run: RunRow,
    execution: Execution,
    more: { delivery?: RunDelivery | null; executed: boolean; at: string },
  ): void
  /** For a run that was stopped after its result had gone out. */
  recordDelivery(runId: string, delivery: RunDelivery): boolean
  /** Null for a run that never came to an end of its own, so that there is nothing to judge. */
  recordBusinessVerdict(
    runId: string,
    verdict: { value: string; source: string; evidence?: string | null; actor?: string | number | null },
  ): RunOutcome | null
  getRunOutcome(runId: string): RunOutcome | null
  listRunOutcomes(
    runIds: readonly (string | null | undefined)[],
  ): Pick<RunOutcome, 'runId' | 'execution' | 'delivery' | 'business'>[]
}

interface OutcomeRow {
  run_id: string
  execution: Execution
  delivery: DeliveryStatus
  delivery_detail: string | null
  business: BusinessOutcome
  business_source: BusinessSource | null
  business_evidence: string | null
  business_updated_at: string | null
  created_at: string
}

const EVIDENCE_LENGTH = 500
/**
 * Each id takes a bound parameter of its own, and SQLite limits how many one statement may have.
 */
const IDS_AT_ONCE = 500

/** What a delegated work has achieved stands with the work, not here. */
const isRoutineRun = ({ task_id: taskId, trigger_type: trigger }: RunRow) =>
  Boolean(taskId) && trigger !== 'delegated'

export function createRunOutcomes(
  { prepare, now, nudge }: StoreParts,
  inTransaction: <T>(work: () => T) => T,
): RunOutcomes {
  const rowOf = (runId: string) =>
    prepare<OutcomeRow>('SELECT * FROM run_outcomes WHERE run_id = ?').get(runId)

  // Opens no transaction itself; callers run it inside the one that changes the outcome, so that
  // row and log agree. Without a source the event counts as coming from the host.
  function appendEvent(
    runId: string,
    layer: RunOutcome['events'][number]['layer'],
    value: string,
    at: string,
    { source = 'host', evidence = null, actor = null }: Record<string, string | null> = {},
  ): void {
    prepare(`
      INSERT INTO run_outcome_events (run_id, layer, value, source, evidence, actor, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?)
    `).run(...[runId, layer, value, source, evidence, actor, at])
  }

  function getRunOutcome(runId: string): RunOutcome | null {
    const row = rowOf(runId)
    if (!row) return null
    const events = prepare<RunOutcome['events'][number]>(`
      SELECT layer, value, source, evidence, actor, created_at AS createdAt
      FROM run_outcome_events WHERE run_id = ? ORDER BY id
    `).all(runId)
    return {
      runId: row.run_id,
      execution: row.execution,
      delivery: row.delivery,
      deliveryDetail: parseJson(row.delivery_detail ?? '') ?? null,
      business: row.business,
      businessSource: row.business_source,
      businessEvidence: row.business_evidence,
      businessUpdatedAt: row.business_updated_at,
      createdAt: row.created_at,
      events,
    }
  }

  return {
    getRunOutcome,

    recordTerminalOutcome(run, execution, { delivery: given = null, executed, at }) {
      // Runs without a routine and delegated ones leave no outcome, no events and no archive
      // entry.
      if (!isRoutineRun(run)) return
      nudge(run)
      const { delivery, detail } = storedDelivery(given)
      const { changes } = prepare(`
        INSERT OR IGNORE INTO run_outcomes (run_id, execution, delivery, delivery_detail, created_at)
        VALUES (?, ?, ?, ?, ?)
      `).run(...[run.id, execution, delivery, detail, at])
      // The run already has an outcome. Stopping here keeps the first one and spares the log a
      // second pair of events.
      if (changes === 0) return
      appendEvent(run.id, 'execution', execution, at)
      appendEvent(run.id, 'delivery', delivery, at)
      // Without execution there is no experience to take in, so the outcome stands without an
      // archive entry.
      if (!executed) return
      // Written with the outcome, so an executed run can't end without its archive entry. An entry
      // that exists already is kept with its progress.
      prepare('INSERT OR IGNORE INTO experience_archive_outbox (run_id, created_at) VALUES (?, ?)').run(
        run.id,
        at,
      )
    },

    recordDelivery: (runId, given) =>
      inTransaction(() => {
        const { delivery, detail } = storedDelivery(given)
        const row = rowOf(runId)
        // Repeating the same status without a detail is no news and gets no event. 'delivered'
        // after 'delivered' answers false, but with a detail it is written and logged again.
        if (!row || (row.delivery === delivery && detail === null)) return false
        // The detail is replaced along with the status, so a new status without one clears the old
        // detail.
        prepare('UPDATE run_outcomes SET delivery = ?, delivery_detail = ? WHERE run_id = ?').run(
          ...[delivery, detail, runId],
        )
        appendEvent(runId, 'delivery', delivery, now())
        return true
      }),

    recordBusinessVerdict(runId, { value, source, evidence = null, actor = null }) {
      // Value and source arrive as plain strings, so both are checked here, before anything is
      // written. An unknown one throws.
      if (!RUN_BUSINESS_OUTCOMES.some((known) => known === value)) {
        throw new Error(`Unknown business outcome: ${value}`)
      }
      if (!RUN_BUSINESS_SOURCES.some((known) => known === source)) {
        throw new Error(`Unknown business outcome source: ${source}`)
      }
      // Clipped once, so the outcome and its event hold the same text.
      const kept = evidence === null ? null : firstCharacters(evidence, EVIDENCE_LENGTH)
      return inTransaction(() => {
        const at = now()
        // A later verdict replaces an earlier one, whatever its source; the log keeps both.
        const { changes } = prepare(`
          UPDATE run_outcomes
          SET business = ?, business_source = ?, business_evidence = ?, business_updated_at = ?
          WHERE run_id = ?
        `).run(...[value, source, kept, at, runId])
        if (changes === 0) return null
        // The log holds actors as text, so a numeric 7 is stored as '7'.
        const by = actor === null ? null : String(actor)
        appendEvent(runId, 'business', value, at, { source, evidence: kept, actor: by })
        // Read within the transaction, so the answer already includes the event just appended.
        return getRunOutcome(runId)
      })
    },

    listRunOutcomes(runIds) {
      // Drops missing and blank ids and asks for a repeated one only once. An empty list therefore
      // runs no query at all.
      const ids = [...new Set(runIds.filter(Boolean).map(String))]
      const found: ReturnType<RunOutcomes['listRunOutcomes']> = []
      // 1,100 different ids make three queries, for 500, 500 and 100.
      for (let start = 0; start < ids.length; start += IDS_AT_ONCE) {
        const part = ids.slice(start, start + IDS_AT_ONCE)
        // Only question marks enter the SQL text; the ids themselves are bound. A part is never
        // empty, so the list in the brackets has at least one entry.
        const anyOf = part.map(() => '?').join(', ')
        const sql = `SELECT run_id AS runId, execution, delivery, business FROM run_outcomes WHERE run_id IN (${anyOf})`
        found.push(...prepare<(typeof found)[number]>(sql).all(...part))
      }
      // Runs without an outcome are simply absent, and the order needn't be that of `runIds`.
      // Callers have to match by `runId` and not by position.
      return found
    },
  }
}

/**
 * A missing delivery or an unknown status is stored as 'none'. So a run that ends without a word
 * on delivery, as failed and canceled ones do, still gets a definite value.
 */
function storedDelivery(given: RunDelivery | null): { delivery: DeliveryStatus; detail: string | null } {
  return {
    delivery: RUN_DELIVERY_OUTCOMES.find((known) => known === given?.status) ?? 'none',
    detail: given?.detail ? JSON.stringify(given.detail) : null,
  }
}
