import type { AuditContext } from './audit.ts'
import type { Provenance } from './fact.ts'
import type { StampedInput, StampInput } from './stamp.ts'

export interface WriteInput extends Partial<{ [Member in keyof Provenance]: string | null | undefined }> {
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

export interface CorrectFactInput extends WriteInput, StampInput {
  factId: string | null | undefined
  reason?: string | null | undefined
  /** "resign" when the same record is confirmed again in a newer version, which is no correction. */
  auditAction?: 'correct' | 'resign' | undefined
}

export interface VoidFactInput {
  factId: string | null | undefined
  voidedBy: string | null | undefined
  reason?: string | null | undefined
  confirmationRef?: string | null | undefined
  auditContext?: AuditContext | null | undefined
}
