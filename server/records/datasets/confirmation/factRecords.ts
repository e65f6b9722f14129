import type { FactChains } from '../../ledger/reads/factChains.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordsLayer } from './recordsLayer.ts'

export interface FactRecordsNeeds {
  ledger: Pick<FactChains, 'getFactChain'>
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
