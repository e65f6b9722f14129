import type { Prepare } from '../../../base/data/preparedStatements.ts'

export type TriggerType = 'cron' | 'catchup' | 'manual' | 'delegated'

/** The first three are not the end of a run. */
export type RunStatus =
  | 'queued'
  | 'running'
  | 'awaiting_approval'
  | 'success'
  | 'failed'
  | 'timeout'
  | 'canceled'
  | 'skipped'
  | 'missed'

/** Why a run was canceled with its workspace; one that was archived may come back. */
export const WORKSPACE_REMOVED = 'workspace-removed'
export const WORKSPACE_ARCHIVED = 'workspace-archived'

/** A run as its row tells it; the page gets it under these names. */
export interface RunRow {
  id: string
  workspace_id: string
  task_id: string | null
  trigger_type: TriggerType
  conversation_id: string | null
  status: RunStatus
  priority: number | null
  attempts: number | null
  max_attempts: number | null
  timeout_sec: number | null
  queued_at: string
  started_at: string | null
  finished_at: string | null
  canceled_at: string | null
  cancel_reason: string | null
  result_summary: string | null
  error_message: string | null
  created_at: string
  routine_version: number | null
  executor: string | null
  failure_phase: 'before_attempt' | 'attempted' | null
}

const RUN_COLUMNS: readonly (keyof RunRow)[] = [
  ...(['id', 'workspace_id', 'task_id', 'trigger_type', 'conversation_id', 'status', 'priority'] as const),
  ...(['attempts', 'max_attempts', 'timeout_sec', 'queued_at', 'started_at', 'finished_at'] as const),
  ...(['canceled_at', 'cancel_reason', 'result_summary', 'error_message', 'created_at'] as const),
  ...(['routine_version', 'executor', 'failure_phase'] as const),
]

export interface NewRun {
  /** One that was given out before the run existed. */
  id?: string
  workspaceId: string
  taskId?: string | null
  triggerType: TriggerType
  priority?: number
  maxAttempts?: number
  timeoutSec?: number | null
  routineVersion?: number | null
  /** A run that is never executed is born with its last status, or a restart would take it for a waiting one. */
  status?: 'queued' | 'awaiting_approval' | 'skipped' | 'missed'
  errorMessage?: string | null
}

export interface RunSummary {
  id: string
  workspaceId: string
  taskId: string | null
  triggerType: TriggerType
  status: RunStatus
  queuedAt: string
}

export interface RunFilter {
  taskId?: string | undefined
  status?: string | undefined
  triggerType?: string | undefined
  /** Both ends of the time in which a run was queued, as the rows write it. */
  from?: string | undefined
  to?: string | undefined
  limit?: number | undefined
  offset?: number | undefined
}

export interface RunEvent {
  id: number
  run_id: string
  event_type: string
  content: string | null
  created_at: string
}

export interface RunArtifact {
  id: number
  run_id: string
  type: string
  path: string | null
  content: string | null
  created_at: string
}

export interface RunRows {
  createRun(run: NewRun): RunSummary
  getRun(runId: string): RunRow | undefined
  /** The newest first. */
  listRuns(filter?: RunFilter): RunRow[]
  listRunsByStatus(status: RunStatus): RunRow[]
  /** The oldest first. */
  listRunsForTaskByStatuses(taskId: string, statuses: readonly RunStatus[]): RunRow[]
  getLatestRunForTask(taskId: string): RunRow | undefined
  /** Those under way that were begun in a workspace with another id. */
  listForeignRuns(workspaceId: string): RunRow[]
  adoptForeignRuns(workspaceId: string): void
  /** Only a run that waits for its turn; false when it was stopped meanwhile. */
  markRunning(runId: string): boolean
  /** Lets a run that waits for its turn wait for somebody's yes instead; false when it was stopped meanwhile. */
  markAwaitingApproval(runId: string): boolean
  /** Somebody is asked about a run with this definition of its routine. */
  noteAsked(runId: string, fingerprint: string): void
  /** Also for a run of which an earlier release has noted nothing. */
  wasAskedAbout(runId: string, fingerprint: string): boolean
  /** Puts a run back in the queue that has waited for somebody's yes. */
  markQueued(runId: string): boolean
  markSkipped(runId: string, reason: string): boolean
  /** How many attempts have begun, of how many. */
  updateAttempts(runId: string, attempts: number, maxAttempts?: number): void
  updateConversationId(runId: string, conversationId: string): void
  setExecutor(runId: string, executor: string): void
  setRoutineVersion(runId: string, version: number): void

  appendEvent(runId: string, eventType: string, content?: string | null): void
  /** The oldest first. */
  listRunEvents(runId: string, limit?: number): RunEvent[]
  /** Those of the sessions that a routine has begun, and no person. */
  listSessionsOfRoutines(sessionIds: readonly string[]): string[]
  addArtifact(runId: string, type: string, path?: string | null, content?: string | null): void
  listRunArtifacts(runId: string): RunArtifact[]
}

const DEFAULT_RUNS = 20
const MOST_RUNS = 2000
const DEFAULT_EVENTS = 200

export interface StoreParts {
  prepare: Prepare
  /** The present moment, as rows write it. */
  now(): string
  /** Tells the user's devices that a routine's run has changed; others don't interest them. */
  nudge(run: Pick<RunRow, 'id' | 'task_id' | 'workspace_id'> | undefined): void
}

export function createRunRows({ prepare, now, nudge }: StoreParts, buildRunId: () => string): RunRows {
  const select = `SELECT ${RUN_COLUMNS.join(', ')} FROM runs`
  const getRun = (runId: string) => prepare<RunRow>(`${select} WHERE id = ?`).get(runId)

  function set(runId: string, column: keyof RunRow, value: string | number): void {
    prepare(`UPDATE runs SET ${column} = ? WHERE id = ?`).run(value, runId)
  }

  function leaveApproval(runId: string, sql: string, ...values: unknown[]): boolean {
    const { changes } = prepare(`${sql} WHERE id = ? AND status = 'awaiting_approval'`).run(...values, runId)
    if (changes > 0) nudge(getRun(runId))
    return changes > 0
  }

  return {
    createRun({ id = buildRunId(), workspaceId, taskId = null, triggerType, status = 'queued', ...run }) {
      const queuedAt = now()
      const isOver = status === 'missed' || status === 'skipped'
      prepare(`
        INSERT INTO runs (
          id, workspace_id, task_id, trigger_type, status, priority, attempts, max_attempts, timeout_sec, queued_at,
          finished_at, error_message, created_at, routine_version
        ) VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?, ?, ?, ?, ?, ?)
      `).run(
        ...[id, workspaceId, taskId || null, triggerType, status],
        ...[run.priority ?? 0, run.maxAttempts ?? 1, run.timeoutSec ?? null],
        ...[queuedAt, isOver ? queuedAt : null, run.errorMessage ?? null, queuedAt],
        run.routineVersion ?? null,
      )
      if (status !== 'queued') nudge({ id, task_id: taskId || null, workspace_id: workspaceId })
      return { id, workspaceId, taskId: taskId || null, triggerType, status, queuedAt }
    },

    getRun,

    listRuns(filter = {}) {
      const conditions = {
        'task_id = ?': filter.taskId,
        'status = ?': filter.status,
        'trigger_type = ?': filter.triggerType,
        'queued_at >= ?': filter.from,
        'queued_at <= ?': filter.to,
      }
      const given = Object.entries(conditions).filter(([, value]) => value)
      const where = given.length > 0 ? `WHERE ${given.map(([condition]) => condition).join(' AND ')}` : ''
      return prepare<RunRow>(`${select} ${where} ORDER BY queued_at DESC, rowid DESC LIMIT ? OFFSET ?`).all(
        ...given.map(([, value]) => value),
        Math.min(wholeOr(filter.limit, DEFAULT_RUNS), MOST_RUNS),
        wholeOr(filter.offset, 0),
      )
    },

    listRunsByStatus: (status) =>
      prepare<RunRow>(`${select} WHERE status = ? ORDER BY queued_at, rowid`).all(status),

    listRunsForTaskByStatuses(taskId, statuses) {
      if (!taskId || statuses.length === 0) return []
      const anyOf = statuses.map(() => '?').join(', ')
      // The signs keep SQLite from going through all that the task has ever run: few have one of these statuses.
      return prepare<RunRow>(
        `${select} WHERE +task_id = ? AND status IN (${anyOf}) ORDER BY +queued_at, rowid`,
      ).all(taskId, ...statuses)
    },

    getLatestRunForTask: (taskId) =>
      prepare<RunRow>(`${select} WHERE task_id = ? ORDER BY queued_at DESC, rowid DESC LIMIT 1`).get(taskId),

    listForeignRuns: (workspaceId) =>
      prepare<RunRow>(`
        ${select} WHERE status IN ('queued', 'running', 'awaiting_approval') AND workspace_id <> ?
      `).all(workspaceId),
    adoptForeignRuns(workspaceId) {
      prepare('UPDATE runs SET workspace_id = ? WHERE workspace_id <> ?').run(workspaceId, workspaceId)
    },

    markRunning: (runId) =>
      prepare(`UPDATE runs SET status = 'running', started_at = ? WHERE id = ? AND status = 'queued'`).run(
        now(),
        runId,
      ).changes > 0,
    markAwaitingApproval(runId) {
      const { changes } = prepare(
        `UPDATE runs SET status = 'awaiting_approval' WHERE id = ? AND status = 'queued'`,
      ).run(runId)
      if (changes > 0) nudge(getRun(runId))
      return changes > 0
    },
    noteAsked(runId, fingerprint) {
      prepare('UPDATE runs SET asked_definition = ? WHERE id = ?').run(fingerprint, runId)
    },
    wasAskedAbout: (runId, fingerprint) =>
      prepare('SELECT 1 FROM runs WHERE id = ? AND coalesce(asked_definition, ?) = ?').get(
        ...[runId, fingerprint, fingerprint],
      ) !== undefined,
    markQueued: (runId) => leaveApproval(runId, `UPDATE runs SET status = 'queued'`),
    markSkipped: (runId, reason) =>
      leaveApproval(
        runId,
        `UPDATE runs SET status = 'skipped', finished_at = ?, error_message = ?`,
        now(),
        reason,
      ),

    updateAttempts(runId, attempts, maxAttempts) {
      set(runId, 'attempts', attempts)
      if (maxAttempts !== undefined) set(runId, 'max_attempts', maxAttempts)
    },
    updateConversationId: (runId, conversationId) => set(runId, 'conversation_id', conversationId),
    setExecutor: (runId, executor) => set(runId, 'executor', executor),
    setRoutineVersion: (runId, version) => set(runId, 'routine_version', version),

    appendEvent(runId, eventType, content = null) {
      prepare('INSERT INTO run_events (run_id, event_type, content, created_at) VALUES (?, ?, ?, ?)').run(
        ...[runId, eventType, content, now()],
      )
    },
    listRunEvents(runId, limit) {
      if (!runId) return []
      return prepare<RunEvent>(
        'SELECT id, run_id, event_type, content, created_at FROM run_events WHERE run_id = ? ORDER BY id LIMIT ?',
      ).all(runId, wholeOr(limit, DEFAULT_EVENTS))
    },
    listSessionsOfRoutines: (sessionIds) =>
      prepare(`
        SELECT DISTINCT run_events.content FROM run_events JOIN runs ON runs.id = run_events.run_id
        WHERE event_type = 'session-created' AND task_id IS NOT NULL
          AND run_events.content IN (SELECT value FROM json_each(?))
      `)
        .pluck()
        .all(JSON.stringify(sessionIds)) as string[],
    addArtifact(runId, type, path = null, content = null) {
      prepare(
        'INSERT INTO run_artifacts (run_id, type, path, content, created_at) VALUES (?, ?, ?, ?, ?)',
      ).run(...[runId, type, path, content, now()])
    },
    listRunArtifacts: (runId) =>
      prepare<RunArtifact>(
        'SELECT id, run_id, type, path, content, created_at FROM run_artifacts WHERE run_id = ? ORDER BY id',
      ).all(runId),
  }
}

/** SQLite takes a negative limit for none. */
const wholeOr = (value: number | undefined, otherwise: number) =>
  Number.isInteger(value) && value! >= 0 ? value! : otherwise
