/*
 * Keeps the summaries of a session's runs as a list in its metadata, where each user has their
 * own. Changes go through changeSessionMetadata with a function that gets the current entry and
 * answers with the new one, so they build on what is stored at that moment. Marking an undo and
 * marking its reversal replace one summary where it stands, while an upsert moves it to the end. A
 * reverted undo goes into undoHistory, and the run can then be undone again.
 */
import { listOf } from '../../base/data/jsonValues.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'

const MAX_SUMMARIES = 50

/** What a run changed, as it was told to the page, and whether that was undone since. */
export interface RunChangeSummary {
  runId: string
  sessionId: string
  createdAt: string
  /** The protection points between which the run lies. */
  preRef?: string | null
  postRef?: string | null
  undone?: boolean
  undoneAt?: string | null
  backupRef?: string | null
  undoPartial?: boolean
  deliveryReconcile?: unknown[]
  /** Undos that were taken back. */
  undoHistory?: object[]
  /**
   * Fields that have no name here are kept too, as each change copies the whole summary first.
   */
  [field: string]: unknown
}

type Mark = Record<string, unknown>

export interface RunChangeSummaries {
  getSessionRunChangeSummaries(
    projectName: string,
    sessionId: string,
    userId?: UserId,
  ): Promise<RunChangeSummary[]>
  /** Those of everybody who works in the workspace, with whose they are. */
  listRunChangeSummaries(projectName: string): Promise<{ userId: string; summary: RunChangeSummary }[]>
  /** Stores a run's summary in place of an earlier one, as the newest. */
  upsertSessionRunChangeSummary(
    projectName: string,
    sessionId: string,
    summary: Mark,
    userId?: UserId,
  ): Promise<boolean>
  /** The changed summary. Null, and nothing changes, when there is none or the change answers so. */
  changeSessionRunChangeSummary(
    projectName: string,
    sessionId: string,
    runId: string,
    change: (summary: RunChangeSummary) => RunChangeSummary | null,
    userId?: UserId,
  ): Promise<RunChangeSummary | null>
  /** The updated summary, or null when the session has none of this run. */
  markSessionRunChangeSummaryUndone(
    projectName: string,
    sessionId: string,
    runId: string,
    mark: Mark,
    userId?: UserId,
  ): Promise<RunChangeSummary | null>
  /** The changes are back. Null, and nothing changes, when they were not undone. */
  markSessionRunChangeSummaryUndoReverted(
    projectName: string,
    sessionId: string,
    runId: string,
    mark: Mark,
    userId?: UserId,
  ): Promise<RunChangeSummary | null>
}

export function createRunChangeSummaries({
  getSessionMetadata,
  listMetadataOfAll,
  changeSessionMetadata,
}: Pick<
  SessionMetadataStore,
  'getSessionMetadata' | 'listMetadataOfAll' | 'changeSessionMetadata'
>): RunChangeSummaries {
  async function changeSummary(
    [projectName, sessionId, userId]: [string, string, UserId],
    runId: string,
    change: (summary: RunChangeSummary) => RunChangeSummary | null,
  ): Promise<RunChangeSummary | null> {
    const run = trimmed(runId)
    // Set inside the callback and read after the await; it stays null when no summary was changed.
    let changed: RunChangeSummary | null = null
    if (!sessionId || !run) return null
    await changeSessionMetadata(projectName, sessionId, userId, (entry) => {
      const summaries = entry?.runChangeSummaries ?? []
      const index = summaries.findIndex((summary) => summary.runId === run)
      // The change runs only for a summary that was found, and may still decline by answering
      // null.
      changed = index === -1 ? null : change(summaries[index]!)
      // The list is copied with the one summary replaced, so its order stays. Undefined leaves the
      // entry as it was.
      return changed ? { ...entry, runChangeSummaries: summaries.with(index, changed) } : undefined
    })
    return changed
  }

  return {
    async getSessionRunChangeSummaries(projectName, sessionId, userId) {
      // A session without metadata and one without runs both give an empty list, never undefined.
      return (await getSessionMetadata(projectName, sessionId, userId))?.runChangeSummaries ?? []
    },

    async listRunChangeSummaries(projectName) {
      const sessions = await listMetadataOfAll(projectName, 'runChangeSummaries')
      return sessions.flatMap(({ userId, entry: { runChangeSummaries = [] } }) =>
        runChangeSummaries.map((summary) => ({ userId, summary })),
      )
    },

    async upsertSessionRunChangeSummary(projectName, sessionId, summary, userId) {
      const runId = trimmed(summary.runId)
      if (!sessionId || !runId) return false
      // A summary without a date, or with a blank one, counts as created now.
      const createdAt = trimmed(summary.createdAt) || new Date().toISOString()
      return changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        // Taking the earlier summary out first keeps a run id unique. With 50 stored, a known run
        // makes 49 + 1 and nothing is lost; a new one makes 51, and the cut below drops the first
        // in the list.
        const others = (entry?.runChangeSummaries ?? []).filter((known) => known.runId !== runId)
        // The cleaned ids and the date stand behind the spread, so they win over what the caller
        // sent under the same names.
        const summaries = [...others, { ...summary, runId, sessionId, createdAt }]
        return { ...entry, runChangeSummaries: summaries.slice(-MAX_SUMMARIES) }
      })
    },

    changeSessionRunChangeSummary: (projectName, sessionId, runId, change, userId) =>
      changeSummary([projectName, sessionId, userId], runId, change),

    // Anything but an explicit false counts as undone, even an empty mark. A mark without
    // backupRef sets it to null, so a caller who wants to keep the earlier one has to pass it
    // along. The last two fields keep their old values unless the mark brings the right type.
    markSessionRunChangeSummaryUndone: (projectName, sessionId, runId, mark, userId) =>
      changeSummary([projectName, sessionId, userId], runId, (summary) => ({
        ...summary,
        undone: mark.undone !== false,
        undoneAt: trimmed(mark.undoneAt) || new Date().toISOString(),
        backupRef: trimmed(mark.backupRef) || null,
        ...(typeof mark.undoPartial === 'boolean' && { undoPartial: mark.undoPartial }),
        ...(Array.isArray(mark.deliveryReconcile) && { deliveryReconcile: mark.deliveryReconcile }),
      })),

    markSessionRunChangeSummaryUndoReverted: (projectName, sessionId, runId, mark, userId) =>
      changeSummary([projectName, sessionId, userId], runId, (summary) => {
        // A second reversal ends here, so the same undo can't enter the history twice.
        if (summary.undone !== true) return null
        // Takes down the undo before its fields are reset below; afterwards this is the only place
        // in the summary that still names its backup.
        const undo = {
          undoneAt: summary.undoneAt ?? null,
          backupRef: summary.backupRef ?? null,
          undoPartial: summary.undoPartial === true,
          deliveryReconcile: listOf(summary.deliveryReconcile),
          revertedAt: trimmed(mark.revertedAt) || new Date().toISOString(),
          revertedByOp: trimmed(mark.revertedByOp) || null,
          undoOpIds: listOf(mark.undoOpIds),
          restored: listOf(mark.restored),
        }
        // The summary looks as if it had not been undone, apart from a history that is one longer.
        return {
          ...summary,
          undone: false,
          undoneAt: null,
          backupRef: null,
          undoPartial: false,
          deliveryReconcile: [],
          undoHistory: [...(summary.undoHistory ?? []), undo],
        }
      }),
  }
}

/**
 * Missing values and blanks both become an empty string, which lets callers write || for their
 * default; a number becomes its digits.
 */
const trimmed = (value: unknown) => (value === undefined || value === null ? '' : String(value).trim())
