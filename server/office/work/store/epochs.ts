import type { StoreParts } from './changes.ts'
import type { Work } from './records.ts'
import { toWork, type WorkRow } from './rows.ts'

/** Works belong to the epoch in which they were accepted, and their member may be back in a later one. */
export interface Epochs {
  /** Of these epochs, those that may go over into the present one; a few at a time, the newest first. */
  listWorksLeftInEpochsForHost(epochs: readonly string[], localEpoch: string): Work[]
  /** With `tellAnew`, what could not be told in its conversation is tried once more. */
  moveToEpoch(localEpoch: string, works: readonly { workId: string; tellAnew: boolean }[]): void
}

const AT_ONCE = 100

/** Whatever was ordered in an earlier epoch and hasn't begun is refused there, and told as ended like any other. */
const NOT_BEGUN = `'queued', 'resume_queued', 'handover_pending'`

export function createEpochs({ prepare, nudge, inTransaction }: StoreParts): Epochs {
  function releaseHeld(workId: string): void {
    for (const table of ['cw_works', 'cw_revisions']) {
      prepare(
        `UPDATE ${table} SET report_state = 'pending'
         WHERE work_id = ? AND report_state = 'held_origin_unavailable'`,
      ).run(workId)
    }
    prepare(
      `UPDATE cw_blockers SET card_state = 'pending'
       WHERE work_id = ? AND state = 'open' AND card_state = 'held'`,
    ).run(workId)
  }

  return {
    listWorksLeftInEpochsForHost: (epochs, localEpoch) =>
      prepare<WorkRow>(`
        SELECT * FROM cw_works AS work
        WHERE local_epoch IN (SELECT value FROM json_each(@epochs)) AND phase NOT IN (${NOT_BEGUN})
          AND NOT EXISTS (
            SELECT 1 FROM cw_works AS known
            WHERE known.local_epoch = @localEpoch AND known.owner_user_id = work.owner_user_id
              AND known.origin_request_ref = work.origin_request_ref
          )
        ORDER BY created_at DESC LIMIT ${AT_ONCE}
      `)
        .all({ epochs: JSON.stringify(epochs), localEpoch })
        .map(toWork),

    moveToEpoch: (localEpoch, works) =>
      inTransaction(() => {
        for (const { workId, tellAnew } of works) {
          // Whoever takes in its result at this moment must not find the work changed, so its number stays. Of two that
          // came of the same request in two epochs, one goes over.
          const { changes } = prepare('UPDATE OR IGNORE cw_works SET local_epoch = ? WHERE work_id = ?').run(
            localEpoch,
            workId,
          )
          if (changes === 0) continue
          if (tellAnew) releaseHeld(workId)
          nudge(workId)
        }
      }),
  }
}
