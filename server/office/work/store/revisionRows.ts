import { firstLetters } from '../clip.ts'
import type { StoreParts } from './changes.ts'
import type { NewWorkInput } from './records.ts'
import type { RevisionRow, WorkRow } from './rows.ts'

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
      const { work_id: workId, revision: number, user_quote: quote } = revision
      prepare(`
        INSERT INTO cw_revisions (
          work_id, revision, base_revision, kind, source, contract_json, contract_hash, user_quote,
          quote_message_ref, diff_json, state, created_at
        ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      `).run(
        ...[workId, number, revision.base_revision ?? null, revision.kind, revision.source],
        ...[revision.contract_json, revision.contract_hash],
        (quote && firstLetters(quote, QUOTE_CHARS)) || null,
        ...[
          revision.quote_message_ref ?? null,
          revision.diff_json ?? '{}',
          revision.state ?? 'active',
          now(),
        ],
      )
      return findRevision(workId, number)!
    },

    nextRevision: (workId) =>
      (prepare('SELECT max(revision) FROM cw_revisions WHERE work_id = ?').pluck().get(workId) as number) + 1,

    activate({ work_id: workId, revision, contract_json, contract_hash }) {
      prepare(`
        UPDATE cw_revisions SET state = iif(revision = ?, 'active', 'superseded')
        WHERE work_id = ? AND (state <> 'superseded' OR revision = ?)
      `).run(revision, workId, revision)
      return { contract_revision: revision, contract_json, contract_hash, pending_revision: null }
    },

    pinInputs(workId, inputs) {
      for (const input of inputs) {
        prepare(`
          INSERT OR REPLACE INTO cw_inputs (
            work_id, input_key, kind, dataset_id, dataset_revision, record_id, record_revision, path,
            accepted_fingerprint
          ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
        `).run(
          ...[workId, input.inputKey, input.kind, input.datasetId ?? null, input.datasetRevision ?? null],
          ...[input.recordId ?? null, input.recordRevision ?? null, input.path ?? null],
          input.acceptedFingerprint ?? null,
        )
      }
    },
  }
}
