import { isRecord } from '../../../../contracts/isRecord.ts'
import type { CurrentFact } from '../../../../contracts/records/responsibility.ts'
import { type NameOf, signerNameOf, writerNameOf } from '../../ledger/actorNames.ts'
import { buildFactCite } from '../../ledger/cites/factCites.ts'
import type { AuditEntry } from '../../ledger/facts/audit.ts'
import type { Fact } from '../../ledger/facts/fact.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordSource } from './recordSource.ts'
import type { Standing } from './standing.ts'

type Kind = 'human' | 'rule' | 'none'

/** Who answers for a record as it stands. Names are those that people are shown. */
export interface RecordResponsibility {
  kind: Kind
  role: 'proposed' | 'recorded' | 'confirmed' | 'corrected' | 'voided' | 'deleted'
  name: string | null
  at: string | null
  /** Why it was proposed or voided. */
  reason?: string | null
  /** After a correction: the fact in force. */
  current?: CurrentFact
  /** After a correction: who confirmed the record first, which the corrector never did. */
  original?: { kind: Kind; name: string | null; at: string | null; revision: number | null }
  /** The release of the package that brought the record, empty when it has no name; null for any other record. */
  importedFrom?: string | null
}

export function describeResponsibility(
  record: DatasetRecord,
  source: RecordSource,
  { state, originalFact, headFact }: Standing,
  voiding: AuditEntry | null,
  nameOf: NameOf,
): RecordResponsibility {
  const actor = writerNameOf(record, nameOf)
  const signer = (fact: Fact | null) => ({
    kind: fact?.actorKind ?? ('human' as const),
    name: fact && signerNameOf(fact, nameOf),
    at: fact?.confirmedAt ?? record.confirmedAt,
  })

  switch (state) {
    case 'candidate':
      return {
        kind: 'none',
        role: 'proposed',
        name: actor,
        at: record.createdAt,
        reason: record.proposedReason,
      }
    case 'confirmed':
    case 'confirmed_drifted':
      return { ...signer(headFact), role: 'confirmed' }
    case 'corrected':
      return {
        ...signer(headFact),
        role: 'corrected',
        current: currentFact(headFact!),
        original: {
          ...signer(originalFact),
          revision: firstConfirmedRevision(record, originalFact, headFact),
        },
      }
    case 'voided':
      return {
        kind: 'human',
        role: 'voided',
        name: nameOf(voiding?.actor),
        at: voiding?.createdAt ?? null,
        reason: reasonOf(voiding),
      }
    case 'deleted':
      return { kind: 'none', role: 'deleted', name: actor, at: record.updatedAt }
    default: {
      const isPackage = source.kind === 'package'
      return {
        kind: 'none',
        role: 'recorded',
        name: isPackage ? null : actor,
        at: record.updatedAt,
        importedFrom: isPackage ? (source.importedFrom ?? '') : null,
      }
    }
  }
}

function reasonOf(voiding: AuditEntry | null): string | null {
  const reason = isRecord(voiding?.detail) ? voiding.detail.reason : null
  return typeof reason === 'string' ? reason : null
}

function currentFact(fact: Fact): CurrentFact {
  return { factId: fact.id, label: fact.subjectKey, ...buildFactCite(fact) }
}

/**
 * The record keeps only the revision that was confirmed last. It isn't what the first confirmer saw once
 * somebody else has confirmed a newer one.
 */
function firstConfirmedRevision(
  record: DatasetRecord,
  original: Fact | null,
  head: Fact | null,
): number | null {
  const isRenewed = original?.boundRecordHash !== head?.boundRecordHash
  return isRenewed ? null : record.confirmedRevision
}
