/*
 * Tells what confirms a record, either as a short state with its confirmation or as a full receipt
 * with citation, fingerprint, responsible person and ready-made wording. The short form reads just
 * the standing, while the receipt asks describeRecordFully and needs a name resolver. Both build
 * their confirmation block with the same helper. The receipt falls back to an empty object when
 * its read fails; the short form lets the error through.
 */
import { describeRecordConclusion } from '../../../../contracts/records/recordConclusion.ts'
import { describeRecordInUserWords } from '../../../../contracts/records/recordWording.ts'
import { requireActorNameResolver } from '../../ledger/actorNames.ts'
import { buildFactCite, buildRecordCite } from '../../ledger/cites.ts'
import type { CiteLink, NameOf } from '../../ledger/index.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import type { DatasetRecord } from '../writes/record.ts'
import type { RecordState } from './confirmationLinks.ts'
import type { DescribeRecordFully, RecordResponsibility } from './description.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standing, Standings } from './standing.ts'

/** What confirms a record, and which of its versions. */
interface ConfirmationBlock {
  /** The fact that came first. The citation leads to the one in force. */
  factId: string
  cite: string | null
  confirmedRevision: number | null
  confirmedAt: string | null
  drifted: boolean
  signedFingerprint: string | null
  matchesCurrent: boolean | null
  coversCurrent: boolean | null | undefined
}

/** What a tool tells an employee of a record. The sentences are there to be repeated, not interpreted. */
interface RecordReceipt extends CiteLink {
  fingerprint: string | null
  state: RecordState
  responsible: Pick<RecordResponsibility, 'kind' | 'role' | 'name' | 'at' | 'original'>
  /**
   * Null is a third answer besides yes and no, so test it explicitly and don't treat it as false.
   */
  usableAsConclusion: boolean | null
  inUserWords: ReturnType<typeof describeRecordInUserWords>
  confirmation: ConfirmationBlock | null
}

export interface RecordReceipts {
  describeRecordConfirmation(record: DatasetRecord | null): {
    state: RecordState | null
    confirmation: ConfirmationBlock | null
  }
  /** Empty when there is nothing to tell, or it can't be read. */
  describeRecordForReceipt(
    record: DatasetRecord | null,
    dataset: Dataset | null,
    options: { nameOf: NameOf },
  ): Partial<RecordReceipt>
}

export function createRecordReceipts(
  { quietly }: RecordsLayer,
  { readStanding }: Standings,
  describeRecordFully: DescribeRecordFully,
): RecordReceipts {
  function buildReceipt(record: DatasetRecord, dataset: Dataset | null, nameOf: NameOf): RecordReceipt {
    const description = describeRecordFully(record, dataset, nameOf)
    // An undefined coversCurrent becomes null for the wording and the usability check. The
    // confirmation block gets the description itself and so keeps the undefined.
    const { state, responsible, coversCurrent = null } = description
    const { kind, role, name, at, original } = responsible
    const { revision, confirmedRevision } = record
    // Both the usability flag and the user wording are derived from this one object, so they can't
    // rest on different versions or states.
    const current = { state, coversCurrent, revision, confirmedRevision }
    return {
      ...buildRecordCite(record),
      fingerprint: record.fingerprint,
      state,
      responsible: { kind, role, name, at, ...(original && { original }) },
      usableAsConclusion: describeRecordConclusion(current).usable,
      inUserWords: describeRecordInUserWords({ ...current, responsible }),
      confirmation: confirmationOf(record, description),
    }
  }

  return {
    describeRecordConfirmation(record) {
      if (!record) return { state: null, confirmation: null }
      const standing = readStanding(record)
      return { state: standing.state, confirmation: confirmationOf(record, standing) }
    },

    describeRecordForReceipt(record, dataset, { nameOf }) {
      // Stands outside quietly, so an error from this check reaches the caller and isn't turned
      // into an empty receipt. It also runs when the record is null.
      requireActorNameResolver(nameOf, 'describeRecordForReceipt')
      return record ? quietly(() => buildReceipt(record, dataset, nameOf), {}) : {}
    },
  }
}

function confirmationOf(record: DatasetRecord, standing: Standing): ConfirmationBlock | null {
  const { factId, businessKey, confirmedRevision, confirmedAt } = record
  // A record without a fact has no confirmation block at all, whatever its state.
  if (!factId) return null
  // If the record is bound to fact A and the head of its chain is B, factId stays A while the
  // citation is built from B. Where no head could be found, the citation is built from A.
  const { state, headFact, signature, coversCurrent } = standing
  return {
    factId,
    cite: buildFactCite(headFact ?? factId, businessKey).cite,
    confirmedRevision,
    confirmedAt,
    drifted: state === 'confirmed_drifted',
    signedFingerprint: signature.signedFingerprint,
    matchesCurrent: signature.matchesCurrent,
    coversCurrent,
  }
}
