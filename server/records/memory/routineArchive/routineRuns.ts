/*
 * Declares what the routine archive needs from its surroundings: the rows and operations of a run
 * database, and narrow views of catalogue, routines and sessions. The archive asks for a
 * workspace's store, claims rows from it and writes progress or results back under the run's id.
 * Apart from one small time helper there is no behaviour here.
 */
import type { Routine } from '../../../../contracts/routines/routine.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { RunOutcome } from './routineCase.ts'

/** A finished run that the memory has still to take in, as the run database keeps it. */
export interface ArchiveRow {
  run_id: string
  /** When the run had ended. */
  created_at: string
  attempts: number
  last_error: string | null
  done_at: string | null
  next_attempt_at: string | null
  ov_session_id: string | null
  messages_sent: number
  payload: string | null
  result: string | null
  extraction_state: string | null
  extraction_next_check_at: string | null
  extraction_checks: number
}

/** What the archive uses of a workspace's run database. */
export interface RunStore {
  /**
   * The archive claims one row at a time. It passes a leaseMs of 0 for a workspace until a round
   * there ends without the service being unavailable, and leaves the option out afterwards.
   */
  claimExperienceArchives(options: { limit: number; leaseMs?: number }): ArchiveRow[]
  saveExperienceArchiveProgress(
    runId: string,
    progress: { ovSessionId?: string; messagesSent?: number; payload?: string },
  ): boolean
  completeExperienceArchive(
    runId: string,
    result: object,
    options?: { extractionCheckAt?: string | null },
  ): boolean
  failExperienceArchive(
    runId: string,
    error: unknown,
    options: { retryAt: string | null; countAttempt: boolean },
  ): boolean
  /**
   * Asked for before new runs are claimed, and also while archiving is paused, as long as memory
   * is on.
   */
  claimExtractionFollowUps(): ArchiveRow[]
  scheduleExtractionCheck(runId: string, at: string): void
  finishExtraction(runId: string, extraction: Record<string, unknown>): boolean
  pruneExperienceArchivePayloads(): number
  /**
   * An error with the code RUN_DATABASE_DAMAGED is swallowed by forgetConversations; others reach
   * its caller.
   */
  forgetArchivedSessions(sessionIds: readonly string[]): void
  getExperienceArchive(runId: string): ArchiveRow | undefined
  getRun(runId: string): { task_id: string | null; started_at: string | null } | undefined
  getRunOutcome(runId: string): RunOutcome | null
  listRunEvents(runId: string, limit: number): { event_type: string; content: string | null }[]
}

export interface ArchivedWorkspace {
  /** The workspace's key. */
  projectName: string
  workspacePath: string
}

export interface RoutineArchiveNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  routines: {
    /**
     * Asked before getRunStore, so that workspaces without a run database are passed over.
     */
    hasRunStore(workspacePath: string): boolean
    getRunStore(workspacePath: string): RunStore
    listRunStorePaths(): string[]
    /**
     * forgetConversations calls this only if the path was not listed beforehand, which leaves
     * stores open that others are using.
     */
    releaseRunStore(workspacePath: string): boolean
    getRoutine(workspacePath: string, routineId: string): Promise<Routine | null>
    /** As whom routines run; null for nobody in particular. */
    resolveRoutineRunUser(): { userId: number | null } | null
  }
  sessions: Pick<Sessions, 'getSessionTranscriptFiles'>
}

/**
 * Always UTC with milliseconds, so for present-day times comparing the strings compares the times.
 * A time that is not a finite number throws a RangeError.
 */
export const isoOf = (time: number) => new Date(time).toISOString()
