import type { Fact } from '../../ledger/facts/fact.ts'
import type { FactChains } from '../../ledger/reads/factChains.ts'
import type { FactQueries } from '../../ledger/reads/factQueries.ts'
import { deriveRecordState, isDrawerConfirmationRef, type RecordState } from '../links/recordState.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import { coverageOf, type Signature, signatureOf } from './signature.ts'

export interface StandingNeeds {
  ledger: Pick<FactQueries, 'getFact'> & Pick<FactChains, 'getFactChainHead'>
}

/** Where a record stands, with the facts that say so. Facts that can't be read are null. */
export interface Standing {
  state: RecordState
  /** The fact that confirmed the record first. */
  originalFact: Fact | null
  /** The fact that stands in its place today. */
  headFact: Fact | null
  /** Whose signature counts: the head when somebody confirmed the record anew, but not when somebody corrected it. */
  signingFact: Fact | null
  signature: Signature
  coversCurrent: boolean | null | undefined
}

export interface Standings {
  /** The fact at the end of a chain of corrections; null when there is none or it can't be read. */
  resolveFactChainHead(factId: string | null | undefined): Fact | null
  readStanding(record: DatasetRecord): Standing
}

export function createStandings(needs: StandingNeeds, { quietly }: RecordsLayer): Standings {
  const resolveFactChainHead: Standings['resolveFactChainHead'] = (factId) =>
    factId ? quietly(() => needs.ledger.getFactChainHead(factId), null) : null

  return {
    resolveFactChainHead,

    readStanding(record) {
      const headFact = resolveFactChainHead(record.factId)
      const originalFact =
        headFact?.id === record.factId ? headFact : quietly(() => needs.ledger.getFact(record.factId), null)
      const state = deriveRecordState({ record, factChainHead: headFact })!
      const signingFact = isDrawerConfirmationRef(headFact?.confirmationRef) ? headFact : originalFact
      const signature = signatureOf(signingFact, record)
      const coversCurrent = coverageOf(state, record, signature, headFact)
      return { state, originalFact, headFact, signingFact, signature, coversCurrent }
    },
  }
}
