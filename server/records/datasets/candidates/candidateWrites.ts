/*
 * Takes a candidate from proposal to its end: proposeRecord stores it, adoptRecord turns it into a
 * record, discardRecord drops it. Each runs its work inside writeInto, which supplies the dataset,
 * and reaches the rows through the shared table. Adopting and discarding find their row through
 * findCandidate and stop before any write on a dry run. Adoption alone advances the dataset's
 * revision and announces it. The answers to expected problems are refusals, not exceptions.
 */
import { firstCharacters } from '../../../base/text/clipText.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { valueTextOrNull } from '../valueText.ts'
import { readBatch, withoutPause } from '../writes/checkRows.ts'
import { type DatasetRecord, normalizeBusinessKey, readPayload, toDatasetRecord } from '../writes/record.ts'
import type { Change, RecordTable } from '../writes/recordTable.ts'
import type { InvalidRows, WriteRequest } from '../writes/recordWrites.ts'
import type { WriteCounts } from '../writes/stagedBatches.ts'
import type { NotWritable, RevisionListeners, WritableDataset, WriteGate } from '../writes/writeGate.ts'

const MAX_REASON_LENGTH = 500

interface CandidateAnswer {
  ok: true
  datasetId: string
  businessKey: string
  /** Of the dataset. */
  revision: number
}

/**
 * `executed` tells a preview from a finished write; a dry run has no `changed`.
 */
type Decision = CandidateAnswer & ({ executed: false } | { executed: true; changed: true })
type NoCandidate = NotWritable | Refusal<'business_key_required' | 'candidate_not_found'>

/**
 * Records that an employee knows only in part, or isn't sure of. They are no data until a person takes them
 * over: the dataset's revision, its history and the usual reads don't know them.
 */
export interface CandidateWrites {
  /** Needs no confirmation. A key that has a candidate already keeps the first one. */
  proposeRecord(
    request: Omit<WriteRequest, 'dryRun'> & {
      payload: unknown
      reason?: string | null | undefined
      conversationId?: string | null
    },
  ):
    | (CandidateAnswer & { duplicate: boolean; droppedFields?: string[]; record: DatasetRecord })
    | NotWritable
    | InvalidRows
    | (Refusal<'business_key_taken'> & { record: DatasetRecord })
  /** Makes the candidate a record, with the given payload in place of its own if there is one. */
  adoptRecord(
    request: WriteRequest & { businessKey: unknown; payload?: unknown },
  ):
    | (Decision & { counts: WriteCounts & { adopt: number }; droppedFields: string[] })
    | NoCandidate
    | InvalidRows
    | Refusal<'business_key_mismatch'>
  /** The reason is handed back, not kept. */
  discardRecord(
    request: WriteRequest & { businessKey: unknown; reason?: string | null | undefined },
  ): (Decision & { counts: WriteCounts; discardReason?: string | null }) | NoCandidate
}

export function createCandidateWrites(
  table: RecordTable,
  { writeInto }: WriteGate,
  { announce }: Pick<RevisionListeners, 'announce'>,
): CandidateWrites {
  // An adopted record under the same key is live too, so the status is checked: such a key answers
  // `candidate_not_found`, as an unknown one does.
  function findCandidate(dataset: WritableDataset, key: unknown) {
    const businessKey = normalizeBusinessKey(key)
    if (!businessKey) return refuse('business_key_required')
    const row = table.findLive(dataset.id, businessKey)
    return row?.status === 'candidate' ? { ok: true as const, row } : refuse('candidate_not_found')
  }

  return {
    proposeRecord({ datasetId, payload, actor, ...request }) {
      // The fixed `false` stands where the other two methods pass `dryRun`: a proposal has no
      // preview.
      return writeInto(datasetId, false, (dataset) => {
        // What is missing is for a person to fill in.
        const read = readBatch(dataset, [payload], { enforceRequired: false })
        const { rows, errors, droppedFields } = withoutPause(read)
        const [content] = rows
        // One payload went in, so no row means that this payload failed, and `errors` says why.
        if (!content) return { ...refuse('validation_failed'), errors, droppedFields }

        const { businessKey } = content
        const answer = { ok: true as const, datasetId: dataset.id, businessKey, revision: dataset.revision }
        const live = table.findLive(dataset.id, businessKey)
        // Asked before the refusal below, because a candidate is a live row too. The new payload
        // and reason are dropped, and the answer carries the stored candidate.
        if (live?.status === 'candidate') {
          return { ...answer, duplicate: true, record: toDatasetRecord(live) }
        }
        if (live) return { ...refuse('business_key_taken'), record: toDatasetRecord(live) }

        const { originInstanceId = null, conversationId = null } = request
        // Carries the present revision, not the next one, since a proposal doesn't advance the
        // dataset.
        const change: Change = {
          actor,
          sourceKind: 'tool',
          originInstanceId,
          datasetRevision: dataset.revision,
        }
        const reason = readReason(request.reason)
        // An empty conversation id is stored as null, so it doesn't pass for a conversation.
        const row = table.propose(change, content, { conversationId: conversationId || null, reason })
        return { ...answer, duplicate: false, droppedFields, record: toDatasetRecord(row) }
      })
    },

    adoptRecord({ datasetId, payload = null, actor, originInstanceId = null, dryRun, ...request }) {
      const answer = writeInto(datasetId, dryRun, (dataset) => {
        const found = findCandidate(dataset, request.businessKey)
        if (!found.ok) return found
        const { row } = found
        // Null and a left-out payload both mean the stored one. It is read again under the dataset
        // as it is now, and without the leniency of a proposal: a candidate that was accepted with
        // a required field missing can fail here until a person supplies it.
        const read = readBatch(dataset, [payload ?? readPayload(row.payload_json)])
        const { rows, errors, droppedFields } = withoutPause(read)
        const [content] = rows
        if (!content) return { ...refuse('validation_failed'), errors, droppedFields }
        // Another key is another record, which needs its own proposal.
        if (content.businessKey !== row.business_key) return refuse('business_key_mismatch')

        // Shared by the dry run and the real one, so both report the same counts. Adoption counts
        // under `adopt`, not as an insert.
        const preview = {
          ok: true as const,
          datasetId: dataset.id,
          businessKey: row.business_key,
          revision: dataset.revision,
          counts: { insert: 0, update: 0, unchanged: 0, delete: 0, adopt: 1 },
          droppedFields,
        }
        if (dryRun) return { ...preview, executed: false as const }
        // At revision 7 the change and the dataset both get 8. The two have to agree, and the
        // `revision` placed after the spread replaces the preview's 7 in the answer.
        const revision = dataset.revision + 1
        const change: Change = { actor, sourceKind: 'tool', originInstanceId, datasetRevision: revision }
        table.adopt(change, row, content)
        table.advanceDataset(dataset.id, revision)
        return { ...preview, executed: true as const, changed: true as const, revision }
      })
      // Waits until writeInto has returned, so listeners hear of finished adoptions and not of
      // previews or refusals.
      if (answer.ok && answer.executed) announce(answer.datasetId)
      return answer
    },

    discardRecord({ datasetId, actor, originInstanceId = null, dryRun, ...request }) {
      return writeInto(datasetId, dryRun, (dataset) => {
        const found = findCandidate(dataset, request.businessKey)
        if (!found.ok) return found
        const { row } = found
        const preview = {
          ok: true as const,
          datasetId: dataset.id,
          businessKey: row.business_key,
          revision: dataset.revision,
          counts: { insert: 0, update: 0, unchanged: 0, delete: 1 },
        }
        if (dryRun) return { ...preview, executed: false as const }
        // The dataset stays as it was when the candidate was proposed.
        const datasetRevision = row.dataset_revision
        // A candidate proposed at revision 5 is discarded under 5 even if the dataset is at 9 by
        // now; the answer still reports 9. As the revision doesn't move, nothing is announced.
        const change: Change = { actor, sourceKind: 'tool', originInstanceId, datasetRevision }
        table.discard(change, row)
        const discardReason = readReason(request.reason)
        return { ...preview, executed: true as const, changed: true as const, discardReason }
      })
    },
  }
}

/**
 * Cuts the text to 500 characters and gives null for an empty one, so callers meet a single form
 * of no reason.
 */
function readReason(reason: string | null | undefined): string | null {
  return firstCharacters(valueTextOrNull(reason) ?? '', MAX_REASON_LENGTH) || null
}
