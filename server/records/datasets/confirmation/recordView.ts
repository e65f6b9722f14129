/*
 * Builds the whole page view of one record in a single synchronous call. Each check that fails
 * ends it with a refusal that carries its reason, so the later steps can rely on a dataset and a
 * record being there. The description worked out once from record and dataset then feeds the
 * state, the responsible person, the source, the confirmation block and the offer to confirm,
 * which therefore can't contradict each other. The history is read separately, and the answer
 * survives without it.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { textOf } from '../../../base/data/jsonValues.ts'
import { requireActorNameResolver, signerNameOf, writerNameOf } from '../../ledger/actorNames.ts'
import { buildFactCite, normalizeDatasetId } from '../../ledger/cites.ts'
import type { NameOf } from '../../ledger/index.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import { refuse } from '../refusal.ts'
import { valueTextOrNull } from '../valueText.ts'
import { type DatasetRecord, normalizeBusinessKey, type RecordKey } from '../writes/record.ts'
import type { DatasetAccess } from './datasetAccess.ts'
import type { DescribeRecordFully, RecordDescription } from './description.ts'
import { describeConfirmOffer } from './drawerConfirmation.ts'
import type { RecordsLayer } from './recordsLayer.ts'

export type RecordView = ReturnType<typeof createRecordView>

export function createRecordView(
  { records, getDataset, getRecordForDisplay, listRecordRevisions, quietly }: RecordsLayer,
  { checkDatasetAccess }: DatasetAccess,
  describeRecordFully: DescribeRecordFully,
) {
  // A history that can't be read becomes an empty list and a warning in the log, and the rest of
  // the page still appears. Only the read is covered: the mapping runs outside quietly, so an
  // error while naming a writer would still reach the caller.
  const describeHistory = ({ id }: DatasetRecord, nameOf: NameOf) =>
    quietly(() => listRecordRevisions(id), []).map((version) => {
      const { revision, changeKind, createdAt, fingerprint } = version
      return { revision, changeKind, actor: writerNameOf(version, nameOf), createdAt, fingerprint }
    })

  return {
    /** Everything that the page shows of one record: its content, who answers for it, and what can be done. */
    buildRecordView({
      datasetId,
      businessKey,
      orgId,
      nameOf,
    }: RecordKey & { orgId: string | null; nameOf: NameOf }) {
      requireActorNameResolver(nameOf, 'buildRecordView')
      if (!records.isOn()) return refuse('ledger_disabled')
      // Both parts are tested in their normalized form, where empty text means invalid. That
      // separates a malformed reference from a well-formed one that finds nothing.
      if (!normalizeDatasetId(datasetId) || !normalizeBusinessKey(businessKey)) return refuse('invalid_ref')
      const dataset = getDataset(datasetId)
      if (!dataset) return refuse('dataset_not_found')
      // Access is settled before the record is looked up, so an organization without access gets
      // the same refusal whether or not the key exists.
      const access = checkDatasetAccess({ dataset, orgId })
      // The spread has to come first: the code and message of the access check then replace
      // whatever the general refusal holds under those names.
      if (!access.ok) return { ...refuse('forbidden'), code: access.code, message: access.message }
      const record = getRecordForDisplay({ datasetId, businessKey })
      if (!record) return refuse('record_not_found')

      const description = describeRecordFully(record, dataset, nameOf)
      return {
        ok: true as const,
        dataset: {
          id: dataset.id,
          label: dataset.label,
          businessKeyField: dataset.businessKey,
          fieldLabels: fieldLabelsOf(dataset),
        },
        record: {
          id: record.id,
          businessKey: record.businessKey,
          payload: record.payload,
          revision: record.revision,
          state: description.state,
          fingerprint: record.fingerprint,
          contentHash: record.contentHash,
          responsible: description.responsible,
          source: { ...description.source, actorName: nameOf(description.source.actorId) },
          createdAt: record.createdAt,
          updatedAt: record.updatedAt,
          proposedReason: record.proposedReason,
        },
        confirmation: describeConfirmation(record, description, nameOf),
        confirmOffer: describeConfirmOffer(record, description),
        history: describeHistory(record, nameOf),
      }
    },
  }
}

function describeConfirmation(
  { factId, businessKey, confirmedAt, confirmedRevision }: DatasetRecord,
  { originalFact, headFact, signingFact, signature }: RecordDescription,
  nameOf: NameOf,
) {
  // A record that no fact confirms has no confirmation block at all, rather than one full of
  // nulls.
  if (!factId) return null
  // Two facts may speak here. The head is the one cited, with the record's own factId in its place
  // when the head can't be read; the signing fact says who confirmed and when, with the record's
  // own confirmedAt as the fallback for the time.
  return {
    factId,
    headFactId: headFact?.id ?? null,
    ...buildFactCite(headFact?.id ?? factId, originalFact?.subjectKey ?? businessKey),
    confirmedBy: signingFact && signerNameOf(signingFact, nameOf),
    actorKind: signingFact?.actorKind ?? null,
    confirmedAt: signingFact?.confirmedAt ?? confirmedAt,
    confirmationRef: signingFact?.confirmationRef ?? null,
    confirmedRevision,
    signedFingerprint: signature.signedFingerprint,
    signedContentHash: signature.signedHash,
    matchesCurrent: signature.matchesCurrent,
  }
}

/** What the fields are called. For one that isn't there the page shows its name. */
function fieldLabelsOf({ schema }: Dataset): Record<string, string> {
  const fields = isRecord(schema) && Array.isArray(schema.fields) ? schema.fields.filter(isRecord) : []
  return Object.fromEntries(
    fields.flatMap(({ name, label, title }) => {
      // A label wins over a title, and a field without a usable name or without either text is
      // dropped. So { name: 'dept', title: 'Department' } yields dept: 'Department', while { name:
      // 'dept' } yields nothing.
      const field = valueTextOrNull(name)
      const text = textOf(label) || textOf(title)
      return field && text ? [[field, text]] : []
    }),
  )
}
