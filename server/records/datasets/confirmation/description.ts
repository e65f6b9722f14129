import type { NameOf } from '../../ledger/actorNames.ts'
import type { LedgerAudit } from '../../ledger/facts/audit.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import type { DatasetRecord } from '../writes/record.ts'
import { describeRecordSource, type RecordSource } from './recordSource.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import { describeResponsibility, type RecordResponsibility } from './responsibility.ts'
import type { Standing, Standings } from './standing.ts'

export interface DescriptionNeeds {
  ledger: Pick<LedgerAudit, 'listLedgerAudit'>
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
