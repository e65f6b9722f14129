import { isRecord } from '../../../../contracts/isRecord.ts'
import type { CurrentFact } from '../../../../contracts/records/responsibility.ts'
import { signerNameOf, writerNameOf } from '../../ledger/actorNames.ts'
import { buildFactCite } from '../../ledger/cites.ts'
import type { AuditEntry, Fact, Ledger, NameOf } from '../../ledger/index.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import { valueTextOrNull } from '../valueText.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standing, Standings } from './standing.ts'

export interface DescriptionNeeds {
  ledger: Pick<Ledger, 'listLedgerAudit'>
}

/** All there is to say of a record's standing; what receipts, references and the drawer show are parts of it. */
export interface RecordDescription extends Standing {
  responsible: RecordResponsibility
  source: RecordSource
}

export type DescribeRecordFully = (
  record: DatasetRecord,
  dataset: Dataset | null,
  nameOf: NameOf,
) => RecordDescription

export function createDescribeRecordFully(
  needs: DescriptionNeeds,
  { quietly }: RecordsLayer,
  { readStanding }: Standings,
): DescribeRecordFully {
  const findVoiding = (factId: string) =>
    quietly(() => needs.ledger.listLedgerAudit({ factId, action: 'void', limit: 1 })[0] ?? null, null)

  return (record, dataset, nameOf) => {
    const standing = readStanding(record)
    const source = describeRecordSource(record, dataset)
    const voiding = standing.state === 'voided' ? findVoiding(standing.headFact!.id) : null
    const responsible = describeResponsibility(record, source, standing, voiding, nameOf)
    return { ...standing, responsible, source }
  }
}

/** Where a record came from. */
interface RecordSource {
  kind: 'proposed' | 'package' | 'import' | 'tool'
  /** Null for a package, which the host itself imports. */
  actorId: string | null
  /** The release of the package. Nothing else of a package's source leaves the server: it names paths. */
  importedFrom: string | null
}

function describeRecordSource(record: DatasetRecord, dataset: Dataset | null): RecordSource {
  const { status, sourceKind, actorType, actorId } = record
  if (status === 'candidate') return { kind: 'proposed', actorId, importedFrom: null }
  if (sourceKind !== 'import') return { kind: 'tool', actorId, importedFrom: null }
  if (actorType !== 'platform') return { kind: 'import', actorId, importedFrom: null }
  return { kind: 'package', actorId: null, importedFrom: releaseOf(dataset) }
}

/** The release of a package from which the dataset was filled. */
export function releaseOf(dataset: Dataset | null): string | null {
  const release = dataset?.currentSourceRef?.releaseId
  return typeof release === 'string' ? valueTextOrNull(release) : null
}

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

function describeResponsibility(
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
