import type { Dataset } from '../../../../../records/datasets/catalogue/dataset.ts'
import type { SnapshotRecord } from '../../../../../records/datasets/reads/queryRecords.ts'
import type { DatasetRecord, Payload } from '../../../../../records/datasets/writes/record.ts'
import type { NameOf } from '../../../../../records/ledger/actorNames.ts'
import { buildRecordCite } from '../../../../../records/ledger/cites/recordCites.ts'
import type { RecordsServerNeeds } from '../recordsSession.ts'

export type FoundRecord = DatasetRecord | SnapshotRecord

/** A record as the model gets it: its content, how to cite it, and whether it counts. */
export interface RecordView {
  businessKey: string
  payload: Payload
  revision: number
  updatedAt: string
  cite?: string | null
  citeHref?: string | null
  [standing: string]: unknown
}

/** How the records of a query are shown. Only `fields` of their payloads, when it is given. */
export function createShowRecord(
  { datasets }: Pick<RecordsServerNeeds, 'datasets'>,
  dataset: Dataset,
  nameOf: NameOf,
  fields: readonly string[] | undefined,
): (record: FoundRecord) => RecordView {
  const wanted = fields && new Set(fields)
  return (record) => {
    const { businessKey, payload, revision, updatedAt } = record
    const entries = Object.entries(payload)
    const view = {
      businessKey,
      payload: wanted ? Object.fromEntries(entries.filter(([field]) => wanted.has(field))) : payload,
      revision,
      updatedAt,
    }
    // Who answers for a record, and whether it is confirmed, is known of its present version only.
    if (!('fingerprint' in record)) return { ...view, ...buildRecordCite(record) }
    const { cite, citeHref, state, responsible, inUserWords, confirmation } =
      datasets.describeRecordForReceipt(record, dataset, { nameOf })
    return {
      ...view,
      ...(cite && { cite, citeHref }),
      fingerprint: record.fingerprint,
      ...(state && { state, responsible, inUserWords }),
      ...(confirmation && { confirmation }),
    }
  }
}
