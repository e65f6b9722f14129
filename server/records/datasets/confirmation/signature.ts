import { toFingerprint } from '../../../base/canonicalJson.ts'
import type { Fact } from '../../ledger/facts/fact.ts'
import type { RecordState } from '../links/recordState.ts'
import type { DatasetRecord } from '../writes/record.ts'

/** Which version of a record a fact signed, beside the one that stands now. */
export interface Signature {
  signedHash: string | null
  signedFingerprint: string | null
  currentFingerprint: string | null
  /** Null while either hash is missing: rows of an earlier release must not look changed. */
  matchesCurrent: boolean | null
}

type Signed = Pick<Fact, 'boundRecordHash'> | null

export function signatureOf(fact: Signed, { contentHash, fingerprint }: DatasetRecord): Signature {
  const signedHash = fact?.boundRecordHash ?? null
  return {
    signedHash,
    signedFingerprint: toFingerprint(signedHash),
    currentFingerprint: fingerprint,
    matchesCurrent: signedHash && contentHash ? signedHash === contentHash : null,
  }
}

/** Whether the fact in force covers the record's current content; undefined when nothing confirms the record. */
export function coverageOf(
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
