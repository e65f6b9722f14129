/*
 * Records which sources cite which facts, and reads that trail back for one fact. Recording checks
 * the source first, then looks up the ids and inserts a row for each fact that exists, all within
 * one transaction. Fact, source kind and source reference together identify a row, so a repeated
 * call leaves the earlier rows as they are and merely counts them. Reading goes by fact id and
 * gives an empty list while the ledger is off.
 */
import { randomUUID } from 'node:crypto'
import type { UserId } from '../../../base/installation/userId.ts'
import { referenceSourceKindInvalid, referenceSourceRefRequired } from '../errors.ts'
import { distinct, readLimit, textOrNull, toIsoTime } from '../facts/normalise.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import {
  LEDGER_CONSTANTS,
  LEDGER_DISABLED,
  LEDGER_REFERENCE_SOURCE_KINDS,
  type LedgerDisabled,
  type ReferenceSourceKind,
} from '../vocabulary.ts'

/** Where a fact was cited. */
interface FactReference {
  id: string
  factId: string
  sourceKind: ReferenceSourceKind
  /** What cites it: a run, a review board or a record. */
  sourceRef: string
  runId: string | null
  conversationId: string | null
  workspaceId: string | null
  employeeId: string | null
  userId: string | null
  citedAt: string
}

interface FactReferencesInput {
  factIds: string | readonly string[]
  sourceKind: string
  sourceRef: string | null | undefined
  runId?: string | null | undefined
  conversationId?: string | null | undefined
  workspaceId?: string | null | undefined
  employeeId?: string | null | undefined
  userId?: UserId
  citedAt?: string | number | Date | null | undefined
}

interface RecordedReferences {
  ok: true
  recorded: number
  /** Noted before: the same source counts once. */
  duplicate: number
  /** Ids without a fact, which a model may have made up. */
  unresolved: number
  /** The ids that have one. */
  factIds: string[]
}

type NothingRecorded = LedgerDisabled & { recorded: 0; duplicate: 0; unresolved: 0 }

export type FactReferences = ReturnType<typeof createFactReferences>

/** The trail of what rests on which facts. */
export function createFactReferences({ isLedgerEnabled, prepare, transaction }: LedgerDatabase) {
  return {
    recordFactReferences(input: FactReferencesInput): RecordedReferences | NothingRecorded {
      // A ledger that is off answers before the input is checked, so a wrong kind or an empty
      // reference throws only while it is on.
      if (!isLedgerEnabled()) return { ...LEDGER_DISABLED, recorded: 0, duplicate: 0, unresolved: 0 }
      const kind = textOrNull(input.sourceKind)
      if (!LEDGER_REFERENCE_SOURCE_KINDS.some((known) => known === kind)) {
        throw referenceSourceKindInvalid(input.sourceKind)
      }
      const sourceRef = textOrNull(input.sourceRef)
      if (!sourceRef) throw referenceSourceRefRequired()
      // Repeats go before the cut, so they don't use up the allowance. Ids beyond it are neither
      // looked up nor counted in the result.
      const given = distinct(input.factIds, textOrNull).slice(0, LEDGER_CONSTANTS.MAX_REFERENCE_IDS)
      if (given.length === 0) return { ok: true, recorded: 0, duplicate: 0, unresolved: 0, factIds: [] }

      // One source serves all rows, so they share a single citation time. Its members carry the
      // names of the statement's parameters.
      const source = {
        kind,
        sourceRef,
        runId: textOrNull(input.runId),
        conversationId: textOrNull(input.conversationId),
        workspaceId: textOrNull(input.workspaceId),
        employeeId: textOrNull(input.employeeId),
        userId: textOrNull(input.userId),
        citedAt: toIsoTime(input.citedAt) ?? new Date().toISOString(),
      }
      return transaction(() => {
        const exists = prepare('SELECT 1 FROM facts WHERE id = ?')
        // Sorted out before inserting, because the result must tell ids without a fact from
        // citations noted before.
        const factIds = given.filter((id) => exists.get(id) !== undefined)
        const insert = prepare(
          `INSERT INTO fact_references
             (id, fact_id, source_kind, source_ref, run_id, conversation_id, workspace_id, employee_id, user_id,
              cited_at)
           VALUES (@id, @factId, @kind, @sourceRef, @runId, @conversationId, @workspaceId, @employeeId, @userId,
             @citedAt)
           ON CONFLICT (fact_id, source_kind, source_ref) DO NOTHING`,
        )
        // An insert changes one row, or none when the conflict clause skips it, so the sum counts
        // new rows only.
        const recorded = factIds.reduce(
          (sum, factId) => sum + insert.run({ ...source, factId, id: `ref_${randomUUID()}` }).changes,
          0,
        )
        // Three ids, of which two exist and one of those was cited before, give recorded 1,
        // duplicate 1 and unresolved 1.
        const duplicate = factIds.length - recorded
        return { ok: true as const, recorded, duplicate, unresolved: given.length - factIds.length, factIds }
      })
    },

    /** The newest first. */
    listFactReferences(
      factId: string | null | undefined,
      { limit }: { limit?: number } = {},
    ): FactReference[] {
      const id = textOrNull(factId)
      if (!isLedgerEnabled() || !id) return []
      // The aliases give the rows the member names of the result, as nothing maps them afterwards.
      // Rowid settles equal times.
      return prepare<FactReference>(
        `SELECT id, fact_id AS factId, source_kind AS sourceKind, source_ref AS sourceRef, run_id AS runId,
           conversation_id AS conversationId, workspace_id AS workspaceId, employee_id AS employeeId,
           user_id AS userId, cited_at AS citedAt
         FROM fact_references WHERE fact_id = ? ORDER BY cited_at DESC, rowid DESC LIMIT ?`,
      ).all(id, readLimit(limit, 50, 200))
    },
  }
}
