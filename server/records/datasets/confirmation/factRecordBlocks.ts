/*
 * Builds the blocks that show, beside a fact, which record it confirms and whether that
 * confirmation still holds. Both lookups end in the same describe step, which joins the stored
 * record with its standing and its citation. They differ in reach: the one for a single fact
 * searches its whole chain, the one for several takes only records bound directly to the given
 * ids. Failed reads are logged and answered with null or an empty map.
 */
import { buildRecordCite } from '../../ledger/cites/recordCites.ts'
import type { RecordState } from '../links/recordState.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { FactRecords } from './factRecords.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standings } from './standing.ts'

/** The record that a fact confirms, as it is shown beside the fact. */
export interface FactRecordBlock {
  datasetId: string
  datasetLabel: string
  businessKey: string
  confirmedRevision: number | null
  currentRevision: number
  state: RecordState
  drifted: boolean
  cite: string | null
  citeHref: string | null
  signedFingerprint: string | null
  currentFingerprint: string | null
  matchesCurrent: boolean | null
  coversCurrent: boolean | null | undefined
}

export interface FactRecordBlocks {
  /** Also finds the record of a fact that was corrected, or that corrects another. */
  buildFactRecordBlock(factId: string | null | undefined): FactRecordBlock | null
  /** Only the records that are bound to these very facts. */
  buildFactRecordBlocks(factIds: readonly string[]): Map<string, FactRecordBlock>
}

export function createFactRecordBlocks(
  { getDataset, listRecordsByFactIds, quietly }: RecordsLayer,
  { findRecordOfFact }: FactRecords,
  { readStanding }: Standings,
): FactRecordBlocks {
  // The standing is worked out anew for each block, so state and fingerprints reflect the moment
  // of the call.
  function describe(record: DatasetRecord): FactRecordBlock {
    const { datasetId, businessKey, confirmedRevision, revision } = record
    const { state, signature, coversCurrent } = readStanding(record)
    const { signedFingerprint, currentFingerprint, matchesCurrent } = signature
    return {
      datasetId,
      datasetLabel: getDataset(datasetId)?.label ?? datasetId,
      businessKey,
      confirmedRevision,
      currentRevision: revision,
      state,
      drifted: state === 'confirmed_drifted',
      ...buildRecordCite(record),
      signedFingerprint,
      currentFingerprint,
      matchesCurrent,
      coversCurrent,
    }
  }

  return {
    buildFactRecordBlock: (factId) =>
      quietly(() => {
        // A missing id gives null without touching the ledger.
        const record = factId ? findRecordOfFact(factId) : null
        return record && describe(record)
      }, null),

    buildFactRecordBlocks: (factIds) =>
      quietly(() => {
        // The map is local to this read: if one record fails to be described, the caller gets the
        // empty fallback, not the blocks built so far.
        const blocks = new Map<string, FactRecordBlock>()
        for (const record of listRecordsByFactIds(factIds)) {
          // A live record comes before a deleted one.
          if (!blocks.has(record.factId!)) blocks.set(record.factId!, describe(record))
        }
        return blocks
      }, new Map()),
  }
}
