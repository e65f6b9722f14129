/*
 * Moves the report of a work's result from state to state, and records the conversation to which
 * that report goes. One pure step, advance, works out the new report columns, and setReportState
 * decides where they are written: to the revision row alone for an earlier revision, to both the
 * revision row and the work row for the present one. The two writes share a transaction, so the
 * copies agree. The lists read the same columns back, one from works, the other from revisions
 * that are not the present one.
 */
import { canTransitionReportState, type ReportState } from '../../../../contracts/work/reportStates.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { type Expected, required, type StoreParts, stateConflict, type WorkChanges } from './changes.ts'
import type { ConversationPlace, Revision, Work, WorkScope } from './records.ts'
import { type RevisionRow, toRevision, toWork, type WorkRow } from './rows.ts'

/** Whether a result has reached the conversation to which it belongs. */
export interface Reports {
  setReportState(
    workId: string,
    report: Expected & {
      to: ReportState
      messageId?: string | null
      /** An earlier one than the present, whose card is still to be written. */
      revision?: number | null
    },
  ): Work
  /** Those that haven't changed for the longest time first. */
  listWorksByReportStateForHost(states: readonly string[]): Work[]
  /** Of revisions that a later one has replaced. */
  listStaleRevisionReportsForHost(states?: readonly string[]): Revision[]
  setReportLocation(
    scope: WorkScope,
    workId: string,
    place: ConversationPlace,
  ): { work: Work; changed: boolean; previous?: ConversationPlace }
}

type ReportColumns = Pick<
  WorkRow,
  'report_state' | 'report_message_id' | 'report_published_at' | 'report_attempts'
>

/**
 * Object.values in writeRevision binds these by position, so the keys must stay in the order of
 * the SET list there. It also strips a full row down to the four columns.
 */
const columnsOf = (row: ReportColumns): ReportColumns => ({
  report_state: row.report_state,
  report_message_id: row.report_message_id,
  report_published_at: row.report_published_at,
  report_attempts: row.report_attempts,
})

export function createReports({ prepare, now, inTransaction }: StoreParts, changes: WorkChanges): Reports {
  const { read, change } = changes

  /** Null when the very card is published already. */
  function advance(
    row: ReportColumns,
    to: ReportState,
    messageId: string | null | undefined,
  ): ReportColumns | null {
    const { report_state: from, report_message_id: published } = row
    // A repeated publication with the same message id changes nothing, so a caller may safely
    // repeat it. With a different id it goes on to the transition check like any other change.
    if (from === 'published' && to === 'published' && published === messageId) return null
    if (!canTransitionReportState(from, to)) {
      throw stateConflict(`回报不能从 ${from} 进入 ${to}`, { from, to })
    }
    // Entering either state counts as one more try. A row with 1 attempt that goes to pending has
    // 2, and still 2 once it is published.
    const isTried = to === 'pending' || to === 'waiting_origin_idle'
    // The message id and time of an earlier publication stay in place until the next one
    // overwrites them.
    return {
      report_state: to,
      report_message_id: to === 'published' ? required('messageId', messageId) : published,
      report_published_at: to === 'published' ? now() : row.report_published_at,
      report_attempts: row.report_attempts + Number(isTried),
    }
  }

  function writeRevision(workId: string, revision: number, report: ReportColumns): void {
    prepare(`
      UPDATE cw_revisions SET
        report_state = ?, report_message_id = ?, report_published_at = ?, report_attempts = ?
      WHERE work_id = ? AND revision = ?
    `).run(...Object.values(columnsOf(report)), workId, revision)
  }

  return {
    setReportState: (workId, { to, messageId, revision, ...expected }) =>
      inTransaction(() => {
        const work = read(workId, expected)
        // An earlier revision gets its own row changed and the work comes back as it was read,
        // since the work row speaks for the present revision.
        if (revision != null && revision !== work.contract_revision) {
          const earlier = changes.findRevision(workId, revision)
          if (!earlier) throw new WorkError('WORK_NOT_FOUND', '找不到这一版约定', { workId, revision })
          const report = advance(earlier, to, messageId)
          if (report) writeRevision(workId, revision, report)
          return toWork(work)
        }
        const report = advance(work, to, messageId)
        if (!report) return toWork(work)
        writeRevision(workId, work.contract_revision, report)
        return toWork(change(work, report))
      }),

    listWorksByReportStateForHost: (states) =>
      prepare<WorkRow>(`
        SELECT * FROM cw_works WHERE report_state IN (SELECT value FROM json_each(?)) ORDER BY updated_at, rowid
      `)
        .all(JSON.stringify(states))
        .map(toWork),

    // The default states are the two that advance counts as tries.
    listStaleRevisionReportsForHost: (states = ['pending', 'waiting_origin_idle']) =>
      prepare<RevisionRow>(`
        SELECT cw_revisions.* FROM cw_revisions JOIN cw_works USING (work_id)
        WHERE cw_revisions.report_state IN (SELECT value FROM json_each(?)) AND revision <> contract_revision
        ORDER BY cw_revisions.created_at, cw_revisions.rowid
      `)
        .all(JSON.stringify(states))
        .map(toRevision),

    setReportLocation: (scope, workId, place) =>
      inTransaction(() => {
        const work = changes.readIn(scope, workId)
        const { reportTo: previous } = toWork(work)
        const workspaceId = required('workspaceId', place.workspaceId)
        const conversationId = required('conversationId', place.conversationId)
        // The same place again writes nothing, and the answer carries no previous place.
        if (previous.workspaceId === workspaceId && previous.conversationId === conversationId) {
          return { work: toWork(work), changed: false }
        }
        const moved = change(work, {
          report_workspace_id: workspaceId,
          report_conversation_id: conversationId,
        })
        return { work: toWork(moved), changed: true, previous }
      }),
  }
}
