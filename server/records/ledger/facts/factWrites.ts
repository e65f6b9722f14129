import { randomUUID } from 'node:crypto'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import {
  correctionTargetInactive,
  correctionTargetNotFound,
  correctionTargetRequired,
  factTypeDeprecated,
  factTypeUndeclared,
  factTypeUnregistered,
  reservedTypeDeclared,
  reservedTypeWrite,
  voidedByRequired,
  voidTargetNotFound,
  voidTargetRequired,
} from '../errors.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { LEDGER_DISABLED, LEDGER_RESERVED_TYPE_PREFIX, type LedgerDisabled } from '../vocabulary.ts'
import { type AuditContext, type LedgerAudit, reduceAuditContext } from './audit.ts'
import { type Fact, type FactRow, factContentHash, type Provenance, toFact } from './fact.ts'
import { normalizeFactType, textOrNull } from './normalise.ts'
import {
  readConfirmedAt,
  type Stamp,
  type StampedInput,
  type StampInput,
  serialisePayload,
  validateStampedInput,
} from './stamp.ts'

export type FactWrites = ReturnType<typeof createFactWrites>

/**
 * The only ways into the ledger. Each write is one transaction: the fact, its line in the audit and whatever is
 * linked to it are there together or not at all. Every refusal is raised, and is on record.
 */
export function createFactWrites(database: LedgerDatabase, audit: LedgerAudit) {
  const { prepare, transaction } = database

  const findRow = (id: string) => prepare<FactRow>('SELECT * FROM facts WHERE id = ?').get(id)

  function insert(row: Omit<FactRow, 'id' | 'status' | 'created_at' | 'content_hash'>, now: string): Fact {
    const inserted: FactRow = {
      ...row,
      id: `fact_${randomUUID()}`,
      status: 'active',
      created_at: now,
      content_hash: factContentHash(row),
    }
    prepare(
      `INSERT INTO facts
         (id, fact_type, subject_key, payload, status, supersedes_id, workspace_id, employee_id, run_id,
          conversation_id, skill_ref, actor_kind, confirmed_by, confirmed_at, confirmation_ref, created_at,
          content_hash, bound_record_hash)
       VALUES
         (@id, @fact_type, @subject_key, @payload, @status, @supersedes_id, @workspace_id, @employee_id, @run_id,
          @conversation_id, @skill_ref, @actor_kind, @confirmed_by, @confirmed_at, @confirmation_ref, @created_at,
          @content_hash, @bound_record_hash)`,
    ).run(inserted)
    return toFact(inserted)
  }

  return {
    /**
     * Stamps a fact about a subject that has none of its type yet. Where one stands it is answered as it is,
     * as a duplicate, and what was to be written is dropped.
     */
    recordFact(
      input: RecordFactInput,
    ): LedgerDisabled | { ok: true; duplicate: boolean; id: string; fact: Fact } {
      if (!database.isLedgerEnabled()) return LEDGER_DISABLED
      const detail = reduceAuditContext(input.auditContext)
      const actor = textOrNull(input.confirmedBy)
      const attempt = { factType: normalizeFactType(input.factType) || null, actor, detail }
      return audit.recordingRefusals(attempt, () => {
        const now = new Date().toISOString()
        const stamp = validateStampedInput(input)
        const payload = serialisePayload(input.payload)
        const confirmedAt = readConfirmedAt(input.confirmedAt, now)
        refuseReservedType(stamp.factType, input.systemWrite)
        return transaction(() => {
          requireWritableType(prepare, stamp.factType, input.declaredFactTypes)
          const standing = prepare<FactRow>(
            "SELECT * FROM facts WHERE fact_type = ? AND subject_key = ? AND status = 'active'",
          ).get(stamp.factType, stamp.subjectKey)
          if (standing) {
            audit.append({ ...attempt, action: 'duplicate', factId: standing.id })
            return { ok: true as const, duplicate: true, id: standing.id, fact: toFact(standing) }
          }
          const fact = insert(
            {
              ...stampColumns(stamp),
              ...provenanceColumns(input),
              payload,
              confirmed_at: confirmedAt,
              supersedes_id: null,
              bound_record_hash: textOrNull(input.boundRecordHash),
            },
            now,
          )
          audit.append({ ...attempt, action: 'record', factId: fact.id })
          input.linkInTransaction?.({ factId: fact.id })
          return { ok: true as const, duplicate: false, id: fact.id, fact }
        })
      })
    },

    /**
     * Puts a new fact about the same subject in the place of the active one, which stays readable. Where a fact
     * comes from is kept when the correction doesn't say it.
     */
    correctFact(
      input: CorrectFactInput,
    ): LedgerDisabled | { ok: true; id: string; supersededId: string; fact: Fact } {
      if (!database.isLedgerEnabled()) return LEDGER_DISABLED
      const factId = textOrNull(input.factId)
      const action = input.auditAction ?? 'correct'
      const context = reduceAuditContext(input.auditContext)
      const actor = textOrNull(input.confirmedBy)
      const attempt = { factId, actor, detail: { operation: action, ...context } }
      return audit.recordingRefusals(attempt, () =>
        transaction(() => {
          if (!factId) throw correctionTargetRequired()
          const replaced = findRow(factId)
          if (!replaced) throw correctionTargetNotFound(factId)
          if (replaced.status !== 'active') throw correctionTargetInactive(factId, replaced.status)
          const { fact_type: factType, subject_key: subjectKey } = replaced
          refuseReservedType(factType, input.systemWrite)
          const stamp = validateStampedInput({ ...input, factType, subjectKey })
          const now = new Date().toISOString()
          const provenance = provenanceColumns(input)
          const signed = action === 'resign' ? textOrNull(input.boundRecordHash) : null
          const row = {
            ...replaced,
            ...(Object.values(provenance).some(Boolean) && provenance),
            ...stampColumns(stamp),
            payload: serialisePayload(input.payload),
            confirmed_at: readConfirmedAt(input.confirmedAt, now),
            supersedes_id: factId,
            bound_record_hash: signed ?? replaced.bound_record_hash,
          }
          // First, since a subject never has two active facts.
          prepare("UPDATE facts SET status = 'superseded' WHERE id = ?").run(factId)
          const fact = insert(row, now)
          const detail = { reason: textOrNull(input.reason), ...context }
          audit.append({ action, factId: fact.id, actor, detail })
          input.linkInTransaction?.({ factId: fact.id })
          return { ok: true as const, id: fact.id, supersededId: factId, fact }
        }),
      )
    },

    /** Withdraws a fact for good. Doing it again changes nothing and leaves no trace. */
    voidFact(
      input: VoidFactInput,
    ): LedgerDisabled | { ok: true; alreadyVoided: boolean; id: string; fact: Fact } {
      if (!database.isLedgerEnabled()) return LEDGER_DISABLED
      const id = textOrNull(input.factId)
      const actor = textOrNull(input.voidedBy)
      const context = reduceAuditContext(input.auditContext)
      const attempt = { factId: id, actor, detail: { operation: 'void', ...context } }
      return audit.recordingRefusals(attempt, () => {
        if (!id) throw voidTargetRequired()
        if (!actor) throw voidedByRequired()
        return transaction(() => {
          const row = findRow(id)
          if (!row) throw voidTargetNotFound(id)
          const { status: previousStatus } = row
          const alreadyVoided = previousStatus === 'voided'
          if (!alreadyVoided) {
            prepare("UPDATE facts SET status = 'voided' WHERE id = ?").run(id)
            const reason = textOrNull(input.reason)
            const confirmationRef = textOrNull(input.confirmationRef)
            const detail = { previousStatus, reason, confirmationRef, ...context }
            audit.append({ action: 'void', factId: id, actor, detail })
          }
          return { ok: true as const, alreadyVoided, id, fact: toFact({ ...row, status: 'voided' }) }
        })
      })
    },

    /** Notes which record version a fact signed, where it doesn't say so yet. */
    stampFactBoundRecordHash(input: { factId: string; boundRecordHash: string }): void {
      if (!database.isLedgerEnabled()) return
      prepare('UPDATE facts SET bound_record_hash = ? WHERE id = ? AND bound_record_hash IS NULL').run(
        textOrNull(input.boundRecordHash),
        textOrNull(input.factId),
      )
    },
  }
}

const stampColumns = (stamp: Stamp) => ({
  fact_type: stamp.factType,
  subject_key: stamp.subjectKey,
  actor_kind: stamp.actorKind,
  confirmed_by: stamp.confirmedBy,
  confirmation_ref: stamp.confirmationRef,
})

const provenanceColumns = (input: WriteInput) => ({
  workspace_id: textOrNull(input.workspaceId),
  employee_id: textOrNull(input.employeeId),
  run_id: textOrNull(input.runId),
  conversation_id: textOrNull(input.conversationId),
  skill_ref: textOrNull(input.skillRef),
})

const isReserved = (factType: string) => factType.startsWith(LEDGER_RESERVED_TYPE_PREFIX)

/** Only the host writes the reserved types, and says so with the boolean itself. */
function refuseReservedType(factType: string, systemWrite: boolean | undefined): void {
  if (isReserved(factType) && systemWrite !== true) throw reservedTypeWrite(factType)
}

/**
 * A new fact needs an open account. A skill needs to have declared it as well: that another skill opened it, or
 * that it can be read, gives no right to write.
 */
function requireWritableType(
  prepare: Prepare,
  factType: string,
  declaredFactTypes: readonly string[] | null | undefined,
): void {
  const account = prepare<{ status: string }>('SELECT status FROM fact_types WHERE type = ?').get(factType)
  if (!account) throw factTypeUnregistered(factType)
  if (account.status === 'deprecated') throw factTypeDeprecated(factType)
  if (!declaredFactTypes) return
  if (isReserved(factType)) throw reservedTypeDeclared(factType)
  if (!declaredFactTypes.some((declared) => normalizeFactType(declared) === factType)) {
    throw factTypeUndeclared(factType)
  }
}

interface WriteInput extends Partial<{ [Member in keyof Provenance]: string | null | undefined }> {
  /** Free fields: an object, or its JSON text. */
  payload?: unknown
  /** True from the host alone, which writes the reserved fact types. */
  systemWrite?: boolean | undefined
  /** Hash of the record version that this fact signs. */
  boundRecordHash?: string | null | undefined
  /** Writes what belongs to the fact in its transaction; when it throws, there is no fact either. */
  linkInTransaction?: ((link: { factId: string }) => void) | undefined
  auditContext?: AuditContext | null | undefined
}

export interface RecordFactInput extends WriteInput, StampedInput {
  /** What the calling skill may write. Null for writers that are their own authority. */
  declaredFactTypes?: readonly string[] | null | undefined
}

interface CorrectFactInput extends WriteInput, StampInput {
  factId: string | null | undefined
  reason?: string | null | undefined
  /** "resign" when the same record is confirmed again in a newer version, which is no correction. */
  auditAction?: 'correct' | 'resign' | undefined
}

interface VoidFactInput {
  factId: string | null | undefined
  voidedBy: string | null | undefined
  reason?: string | null | undefined
  confirmationRef?: string | null | undefined
  auditContext?: AuditContext | null | undefined
}
