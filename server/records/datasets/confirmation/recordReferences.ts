/*
 * Resolves the record citations found in texts. One method turns addresses into summaries and
 * lists those that gave none; the other turns record keys into the ids of the active facts behind
 * them. Both look the records up in one batch, and both answer without reading when records are
 * switched off. Summaries are limited to datasets that the asking organisation may access.
 */
import { requireActorNameResolver } from '../../ledger/actorNames.ts'
import { parseRecordCite } from '../../ledger/cites.ts'
import type { NameOf } from '../../ledger/index.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import type { DatasetRecord, RecordKey } from '../writes/record.ts'
import type { RecordState } from './confirmationLinks.ts'
import type { DatasetAccess } from './datasetAccess.ts'
import type { DescribeRecordFully, RecordResponsibility } from './description.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standings } from './standing.ts'

/** As much of a record as its reference in a text shows. */
export interface RecordRefSummary {
  datasetId: string
  businessKey: string
  label: string
  datasetLabel: string
  state: RecordState
  responsible: RecordResponsibility
  revision: number
  confirmedRevision: number | null
  fingerprint: string | null
  matchesCurrent: boolean | null
  coversCurrent: boolean | null | undefined
}

export interface RecordReferences {
  /**
   * Looks up what texts cite, by the addresses as they are given. A record of another organisation is missing
   * like one that doesn't exist, so that no answer tells of it.
   */
  resolveRecordRefSummaries(request: { hrefs: readonly string[]; orgId: string | null; nameOf: NameOf }): {
    /**
     * Keyed by the address exactly as it was passed in, so callers can look up their own strings.
     */
    summaries: Record<string, RecordRefSummary>
    missing: string[]
  }
  /** The facts in force that stand for cited records. A record that nobody has confirmed stands for itself only. */
  resolveRecordCitationFactIds(refs: readonly RecordKey[]): string[]
}

export function createRecordReferences(
  { records, getDataset, listRecordsForDisplay, quietly }: RecordsLayer,
  { checkDatasetAccess, resolveFactChainHead }: DatasetAccess & Standings,
  describeRecordFully: DescribeRecordFully,
): RecordReferences {
  function summarise(record: DatasetRecord, dataset: Dataset, nameOf: NameOf): RecordRefSummary {
    const { datasetId, businessKey, revision, confirmedRevision, fingerprint } = record
    const { state, responsible, signature, coversCurrent } = describeRecordFully(record, dataset, nameOf)
    return {
      datasetId,
      businessKey,
      label: businessKey,
      datasetLabel: dataset.label,
      state,
      responsible,
      revision,
      confirmedRevision,
      fingerprint,
      matchesCurrent: signature.matchesCurrent,
      coversCurrent,
    }
  }

  return {
    resolveRecordRefSummaries({ hrefs, orgId, nameOf }) {
      requireActorNameResolver(nameOf, 'resolveRecordRefSummaries')
      if (!records.isOn()) return { summaries: {}, missing: [...hrefs] }
      // Repeated addresses collapse into one entry here. An address that can't be parsed stays in
      // with a null target, so that it ends up among the missing.
      const targets = new Map(hrefs.map((href) => [href, parseRecordCite(href)]))
      const cited = [...targets.values()].filter((target) => target !== null)
      // If the batch read fails, nothing is found and every address is reported as missing.
      const found = quietly(() => listRecordsForDisplay(cited), new Map<string, DatasetRecord>())
      const datasets = new Map<string, Dataset | null>()
      const readableDataset = (id: string) => {
        // Tests has() because a refused or unknown dataset is stored as null, and that answer
        // should be reused too. Ten citations of one table then need one access check.
        if (!datasets.has(id)) {
          const dataset = getDataset(id)
          datasets.set(id, dataset && checkDatasetAccess({ dataset, orgId }).ok ? dataset : null)
        }
        // The result can still be null at run time despite the assertion, so callers must test it.
        return datasets.get(id)!
      }

      const summaries = new Map<string, RecordRefSummary>()
      for (const [href, target] of targets) {
        const record = target && found.get(`${target.datasetId}/${target.businessKey}`)
        // Each record is described in its own quiet read, so one that fails goes missing without
        // taking the others along.
        const summary =
          record &&
          quietly(() => {
            const dataset = readableDataset(record.datasetId)
            return dataset && summarise(record, dataset, nameOf)
          }, null)
        if (summary) summaries.set(href, summary)
      }
      return {
        summaries: Object.fromEntries(summaries),
        missing: [...targets.keys()].filter((href) => !summaries.has(href)),
      }
    },

    resolveRecordCitationFactIds(refs) {
      if (!records.isOn()) return []
      const cited = quietly(() => [...listRecordsForDisplay(refs).values()], [])
      // Only saved records count, so candidates and deleted ones contribute no fact. This step
      // runs outside quietly, so an error while resolving a chain reaches the caller.
      const heads = cited
        .filter(({ status }) => status === 'saved')
        .map(({ factId }) => resolveFactChainHead(factId))
      // Heads that aren't active are dropped and the rest made unique: two records leading to
      // active fact F and one leading to a voided fact give just F.
      return [...new Set(heads.flatMap((head) => (head?.status === 'active' ? [head.id] : [])))]
    },
  }
}
