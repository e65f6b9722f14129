import { toFingerprint } from '../../../base/data/canonicalJson.ts'
import type { Fact, Ledger } from '../../ledger/index.ts'
import type { DatasetRecord } from '../writes/record.ts'
import { deriveRecordState, isDrawerConfirmationRef, type RecordState } from './confirmationLinks.ts'
import type { RecordsLayer } from './recordsLayer.ts'

export interface StandingNeeds {
  ledger: Pick<Ledger, 'getFact' | 'getFactChainHead'>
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

/** Which version of a record a fact signed, beside the one that stands now. */
interface Signature {
  signedHash: string | null
  signedFingerprint: string | null
  currentFingerprint: string | null
  /** Null while either hash is missing: rows of an earlier release must not look changed. */
  matchesCurrent: boolean | null
}

type Signed = Pick<Fact, 'boundRecordHash'> | null

function signatureOf(fact: Signed, { contentHash, fingerprint }: DatasetRecord): Signature {
  const signedHash = fact?.boundRecordHash ?? null
  return {
    signedHash,
    signedFingerprint: toFingerprint(signedHash),
    currentFingerprint: fingerprint,
    matchesCurrent: signedHash && contentHash ? signedHash === contentHash : null,
  }
}

/** Whether the fact in force covers the record's current content; undefined when nothing confirms the record. */
function coverageOf(
  state: RecordState,
  { contentHash, revision, confirmedRevision }: DatasetRecord,
  { matchesCurrent }: Signature,
  head: Signed,
): boolean | null | undefined {
  switch (state) {
    case 'confirmed':
      return matchesCurrent !== false
    case 'confirmed_drifted':
      return false
    case 'corrected':
      // A correction takes over the signature of the fact that it replaces, and that one need not be the first.
      if (head?.boundRecordHash && contentHash) return head.boundRecordHash === contentHash
      return confirmedRevision === null ? null : revision <= confirmedRevision
    default:
      return undefined
  }
}
