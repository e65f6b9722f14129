/*
 * Keeps tasks in client_tasks and decides how their status may move on. A task starts as
 * 'running', ends as completed, failed or cancelled, becomes 'expired' later and is deleted last.
 * Each UPDATE names the status it starts from, so of two ends that compete the first one written
 * holds, without a lock in memory. Rows leave through taskOf, which decodes the JSON columns.
 */
import { isJsonObject, type JsonRecord, listOf, parseJson } from '../../../base/data/jsonValues.ts'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import { toIso, toStored } from './times.ts'

export type TaskStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'expired'

/**
 * Doesn't hold 'expired', which only follows one of these. expireClientTasks spells out the same
 * three in its SQL, so a further end must be added in both places.
 */
export const TERMINAL_TASK_STATUSES: readonly TaskStatus[] = ['completed', 'failed', 'cancelled']

/** A chat or a task that a program has asked for. */
export interface ClientTask {
  taskId: string
  workspaceId: string
  sessionId: string | null
  status: TaskStatus
  stage: string | null
  summary: string | null
  artifacts: unknown[]
  metadata: JsonRecord | null
  failureReason: string | null
  createdAt: string | null
  updatedAt: string | null
}

export type TaskUpdates = Partial<
  Pick<ClientTask, 'sessionId' | 'status' | 'summary' | 'artifacts' | 'failureReason'>
>

/** Whose tasks are meant: those of one user in one workspace. */
export interface ClientPlace {
  workspaceId: string
  userId: number
}

interface Row {
  task_id: string
  workspace_id: string
  session_id: string | null
  status: TaskStatus
  stage: string | null
  summary: string | null
  artifacts: string | null
  metadata: string | null
  failure_reason: string | null
  created_at: string | null
  updated_at: string | null
}

/**
 * Only these names get into the SQL text; values are bound. The Record type demands a column for
 * each field added to TaskUpdates.
 */
const COLUMNS: Record<keyof TaskUpdates, string> = {
  sessionId: 'session_id',
  status: 'status',
  summary: 'summary',
  artifacts: 'artifacts',
  failureReason: 'failure_reason',
}

export type ClientTasks = ReturnType<typeof createClientTasks>

export function createClientTasks(prepare: Prepare) {
  return {
    createClientTask(task: ClientPlace & { taskId: string; stage: string; metadata: JsonRecord }): void {
      prepare(
        `INSERT INTO client_tasks (task_id, workspace_id, user_id, status, stage, artifacts, metadata)
         VALUES (?, ?, ?, 'running', ?, '[]', ?)`,
      ).run(task.taskId, task.workspaceId, task.userId, task.stage, JSON.stringify(task.metadata))
    },

    /** Only while it runs: an end that came meanwhile, a cancellation for instance, stands. */
    updateRunningTask(taskId: string, updates: TaskUpdates): boolean {
      // Undefined leaves a column alone, while null is written as NULL.
      const names = (Object.keys(updates) as (keyof TaskUpdates)[]).filter(
        (name) => updates[name] !== undefined,
      )
      const values = names.map((name) =>
        name === 'artifacts' ? JSON.stringify(updates[name]) : updates[name],
      )
      // Placeholders and values come from the same list of names, which keeps them in step: {
      // sessionId: 's1' } gives 'session_id = ?, updated_at = CURRENT_TIMESTAMP'. Without any
      // field the statement is still valid and just moves updated_at.
      const changes = [...names.map((name) => `${COLUMNS[name]} = ?`), 'updated_at = CURRENT_TIMESTAMP']
      // False means that no running task has this id; callers take it as a sign not to announce an
      // end.
      return (
        prepare(`UPDATE client_tasks SET ${changes.join(', ')} WHERE task_id = ? AND status = 'running'`).run(
          ...values,
          taskId,
        ).changes > 0
      )
    },

    getClientTask(taskId: string, { workspaceId, userId }: ClientPlace): ClientTask | null {
      const row = prepare<Row>(
        'SELECT * FROM client_tasks WHERE task_id = ? AND workspace_id = ? AND user_id = ?',
      ).get(taskId, workspaceId, userId)
      return row ? taskOf(row) : null
    },

    // An aggregate without GROUP BY gives a row even when nothing matches, so the result is 0 and
    // never undefined.
    countRunningTasks: (workspaceId: string): number =>
      prepare<{ count: number }>(
        `SELECT count(*) AS count FROM client_tasks WHERE workspace_id = ? AND status = 'running'`,
      ).get(workspaceId)!.count,

    // Empties the task but keeps its row and failure reason. Setting updated_at anew makes the
    // time until forgetExpiredTasks count from the expiry, not from the end of the task.
    expireClientTasks: (workspaceId: string, cutoff: number): number =>
      prepare(
        `UPDATE client_tasks SET status = 'expired', updated_at = CURRENT_TIMESTAMP, summary = NULL, artifacts = '[]',
           metadata = NULL
         WHERE workspace_id = ? AND status IN ('completed', 'failed', 'cancelled') AND updated_at <= ?`,
      ).run(workspaceId, toStored(cutoff)).changes,

    /** Until then whoever asks hears that it has expired; afterwards nobody knows it. */
    forgetExpiredTasks: (workspaceId: string, cutoff: number): void =>
      void prepare(
        `DELETE FROM client_tasks WHERE workspace_id = ? AND status = 'expired' AND updated_at <= ?`,
      ).run(workspaceId, toStored(cutoff)),

    /** For a start: nobody carries these out any more. */
    failInterruptedTasks: (reason: string): void =>
      void prepare(
        `UPDATE client_tasks SET status = 'failed', failure_reason = ?, updated_at = CURRENT_TIMESTAMP
         WHERE status = 'running'`,
      ).run(reason),

    // Takes tasks of any status, running ones included; their later updates then find no row and
    // return false. A task without a session yet isn't matched.
    forgetConversation: (workspaceId: string, sessionId: string): void =>
      void prepare('DELETE FROM client_tasks WHERE workspace_id = ? AND session_id = ?').run(
        workspaceId,
        sessionId,
      ),
  }
}

const taskOf = (row: Row): ClientTask => {
  // Expiry sets this column to NULL; that, like JSON which is no object, comes out as null.
  const metadata = parseJson(row.metadata ?? '')
  return {
    taskId: row.task_id,
    workspaceId: row.workspace_id,
    sessionId: row.session_id,
    status: row.status,
    stage: row.stage,
    summary: row.summary,
    artifacts: listOf(parseJson(row.artifacts ?? '')),
    metadata: isJsonObject(metadata) ? metadata : null,
    failureReason: row.failure_reason,
    createdAt: toIso(row.created_at),
    updatedAt: toIso(row.updated_at),
  }
}
