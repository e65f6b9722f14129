/*
 * Writes and reads the rows of an agreement's versions and pins the inputs they name. It opens no
 * transaction of its own, so a caller that numbers, inserts and activates a revision has to wrap
 * these steps in one. Activation changes the revision rows itself but merely returns the columns
 * for the work row, which the caller must write.
 */
import { insertRow } from '../../../base/data/preparedStatements.ts'
import { firstLetters } from '../clip.ts'
import type { StoreParts } from './changes.ts'
import type { NewWorkInput } from './records.ts'
import type { InputRow, RevisionRow, WorkRow } from './rows.ts'

/** Of the words with which a user asked for a revision. */
const QUOTE_CHARS = 300

export type NewRevisionRow = Pick<
  RevisionRow,
  'work_id' | 'revision' | 'kind' | 'source' | 'contract_json' | 'contract_hash'
> &
  Partial<Pick<RevisionRow, 'base_revision' | 'user_quote' | 'quote_message_ref' | 'diff_json' | 'state'>>

/** The versions of an agreement, and the materials that they name. */
export interface RevisionRows {
  insertRevision(revision: NewRevisionRow): RevisionRow
  findRevision(workId: string, revision: number): RevisionRow | undefined
  nextRevision(workId: string): number
  /** No other one holds any more; what the work row has to say of it comes back. */
  activate(revision: RevisionRow): Partial<WorkRow>
  /** One that is named again is pinned again. */
  pinInputs(workId: string, inputs: readonly NewWorkInput[]): void
}

export function createRevisionRows({ prepare, now }: Pick<StoreParts, 'prepare' | 'now'>): RevisionRows {
  const findRevision: RevisionRows['findRevision'] = (workId, revision) =>
    prepare<RevisionRow>('SELECT * FROM cw_revisions WHERE work_id = ? AND revision = ?').get(
      workId,
      revision,
    )

  return {
    findRevision,

    insertRevision(revision) {
      // An empty quote is stored as null, the same as a missing one.
      const quote = firstLetters(revision.user_quote ?? '', QUOTE_CHARS) || null
      insertRow<RevisionRow>(prepare, 'cw_revisions', { ...revision, user_quote: quote, created_at: now() })
      // Read back so that the caller gets the row as stored, with the columns that the insert left
      // to the table.
      return findRevision(revision.work_id, revision.revision)!
    },

    // Without any revision max gives null, and null + 1 is 1, so numbering starts at 1. After 1
    // and 2 comes 3.
    nextRevision: (workId) =>
      (prepare('SELECT max(revision) FROM cw_revisions WHERE work_id = ?').pluck().get(workId) as number) + 1,

    activate({ work_id: workId, revision, contract_json, contract_hash }) {
      // One statement settles all rows. With 1 superseded, 2 active and 3 pending, activating 3
      // supersedes 2, makes 3 active and leaves 1 untouched. The last condition lets in the chosen
      // revision even if it was superseded.
      prepare(`
        UPDATE cw_revisions SET state = iif(revision = ?, 'active', 'superseded')
        WHERE work_id = ? AND (state <> 'superseded' OR revision = ?)
      `).run(revision, workId, revision)
      return { contract_revision: revision, contract_json, contract_hash, pending_revision: null }
    },

    pinInputs(workId, inputs) {
      for (const input of inputs) {
        const row = {
          work_id: workId,
          input_key: input.inputKey,
          kind: input.kind,
          dataset_id: input.datasetId ?? null,
          dataset_revision: input.datasetRevision ?? null,
          record_id: input.recordId ?? null,
          record_revision: input.recordRevision ?? null,
          path: input.path ?? null,
          accepted_fingerprint: input.acceptedFingerprint ?? null,
        }
        // Replacing swaps the whole row, so a field that is left out this time becomes null
        // instead of keeping its old value. Inputs that aren't named stay pinned.
        insertRow<InputRow>(prepare, 'cw_inputs', row, 'INSERT OR REPLACE')
      }
    },
  }
}
