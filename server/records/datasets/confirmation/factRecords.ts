import { buildRecordCite } from '../../ledger/cites.ts'
import type { Ledger } from '../../ledger/index.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordState } from './confirmationLinks.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standings } from './standing.ts'

export interface FactRecordsNeeds {
  ledger: Pick<Ledger, 'getFactChain'>
}

export interface FactRecords {
  /** The record that a fact confirms, itself or through another fact of its chain. */
  findRecordOfFact(factId: string): DatasetRecord | null
  /** Whether a fact, or one that it took the place of, confirms a record that isn't deleted. */
  confirmsLiveRecord(factId: string): boolean
}

export function createFactRecords(
  needs: FactRecordsNeeds,
  { getRecordByFactId, listRecordsByFactIds }: RecordsLayer,
): FactRecords {
  /** The facts on one side of a fact, the nearest first, to the end: the ledger lists ten at a time. */
  function* listChain(factId: string, side: 'supersedes' | 'supersededBy'): Generator<string> {
    const seen = new Set([factId])
    for (let last = factId, isOpen = true; isOpen; ) {
      const chain = needs.ledger.getFactChain(last)
      for (const { id } of chain[side]) {
        // A damaged chain may lead back into itself.
        if (seen.has(id)) return
        seen.add(id)
        last = id
        yield id
      }
      isOpen = chain.truncated[side]
    }
  }

  function* listKin(factId: string): Generator<string> {
    yield factId
    yield* listChain(factId, 'supersedes')
    yield* listChain(factId, 'supersededBy')
  }

  return {
    findRecordOfFact(factId) {
      for (const id of listKin(factId)) {
        const record = getRecordByFactId(id)
        if (record) return record
      }
      return null
    },

    confirmsLiveRecord: (factId) =>
      listRecordsByFactIds([factId, ...listChain(factId, 'supersedes')]).some(
        ({ status }) => status !== 'deleted',
      ),
  }
}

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
        const record = factId ? findRecordOfFact(factId) : null
        return record && describe(record)
      }, null),

    buildFactRecordBlocks: (factIds) =>
      quietly(() => {
        const blocks = new Map<string, FactRecordBlock>()
        for (const record of listRecordsByFactIds(factIds)) {
          // A live record comes before a deleted one.
          if (!blocks.has(record.factId!)) blocks.set(record.factId!, describe(record))
        }
        return blocks
      }, new Map()),
  }
}
