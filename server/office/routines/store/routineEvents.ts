import { parseJson } from '../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { NewRun, RunRow, RunRows, RunSummary, StoreParts } from './runRows.ts'

/** Which occurrences of a routine a recorded miss stands for. */
export interface MissedCoverage {
  scheduledFor: string
  timezone: string
  reason: 'catchup_window_exceeded'
  /** Null when nobody has counted to the end. */
  coveredFrom: string | null
  coveredThrough: string
  coveredCount: number
  countAccuracy: 'exact' | 'at_least'
}

export interface PendingRoutineEvent {
  runId: string
  kind: 'final_failure' | 'missed'
  payload: unknown
  createdAt: string
}

/** What the assistant has to hear of: one record for each final failure and each miss, until it has been taken over. */
export interface RoutineEvents {
  /** Within the transaction that ends the run. */
  recordFinalFailure(run: RunRow, errorCode: string | null): void
  /** Within a transaction, too: the run and its record, or neither. */
  recordMissedOccurrence(missed: {
    createRunArgs: NewRun & { taskId: string }
    coverage: MissedCoverage
  }): RunSummary
  /** The oldest first. */
  listPendingRoutineEvents(limit?: number): PendingRoutineEvent[]
  markRoutineEventForwarded(runId: string): void
}

const MESSAGE_LENGTH = 300

export function createRoutineEvents(
  { prepare, now }: StoreParts,
  { createRun }: Pick<RunRows, 'createRun'>,
): RoutineEvents {
  function add(runId: string, kind: PendingRoutineEvent['kind'], payload: object, at: string): void {
    prepare(
      'INSERT OR IGNORE INTO routine_event_outbox (run_id, kind, payload, created_at) VALUES (?, ?, ?, ?)',
    ).run(...[runId, kind, JSON.stringify(payload), at])
  }

  return {
    recordFinalFailure(run, errorCode) {
      if (!run.task_id) return
      const attempts = run.failure_phase === 'attempted' ? run.attempts : 0
      const payload = {
        workspaceId: run.workspace_id,
        routineId: run.task_id,
        routineVersion: Number(run.routine_version) || 1,
        runId: run.id,
        status: run.status,
        failurePhase: run.failure_phase,
        attempts,
        errorCode: errorCode || errorCodeOf(run),
        errorMessage: firstCharacters(run.error_message ?? '', MESSAGE_LENGTH),
        finishedAt: run.finished_at,
      }
      add(run.id, 'final_failure', payload, run.finished_at!)
    },

    recordMissedOccurrence({ createRunArgs, coverage }) {
      const run = createRun({ ...createRunArgs, status: 'missed' })
      const { workspaceId, taskId: routineId, routineVersion } = createRunArgs
      const routine = { workspaceId, routineId, routineVersion: Number(routineVersion) || 1 }
      add(run.id, 'missed', { ...routine, runId: run.id, ...coverage }, now())
      return run
    },

    listPendingRoutineEvents: (limit = 50) =>
      prepare<{ run_id: string; kind: PendingRoutineEvent['kind']; payload: string; created_at: string }>(`
        SELECT run_id, kind, payload, created_at FROM routine_event_outbox
        WHERE forwarded_at IS NULL ORDER BY created_at, rowid LIMIT ?
      `)
        .all(limit)
        .map(({ run_id: runId, kind, payload, created_at: createdAt }) => ({
          runId,
          kind,
          payload: parseJson(payload) ?? null,
          createdAt,
        })),

    markRoutineEventForwarded(runId) {
      prepare('UPDATE routine_event_outbox SET forwarded_at = ? WHERE run_id = ?').run(now(), runId)
    },
  }
}

/** Only what the status and our own texts say for certain; finer causes are for whoever reads the message. */
function errorCodeOf({ status, error_message: message }: RunRow): string {
  if (status === 'timeout') return 'RUN_TIMEOUT'
  if (/interrupted by server restart/i.test(message ?? '')) return 'INTERRUPTED_BY_RESTART'
  if (/^Task not found/i.test(message ?? '')) return 'ROUTINE_NOT_FOUND'
  return 'RUN_FAILED'
}
