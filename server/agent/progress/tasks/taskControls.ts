/*
 * Stores the requests to stop a task and moves them from state to state. A request is accepted as
 * `requested`, and `transitionControl` takes it further only from a state that the caller names.
 * When an attempt ends or the server restarts, the two functions at the bottom close whatever
 * requests are still active. They return the rows they changed, but leave raising the revision to
 * their caller.
 */
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { TaskDatabase } from './taskDatabase.ts'
import {
  ACTIVE_CONTROL_STATES,
  type AttemptKey,
  type TaskControlState,
  type TaskStatus,
} from './taskExecutionRecord.ts'

/** A user's request to stop one attempt of a task. */
export interface TaskControlRequest extends AttemptKey {
  requestId: string
  processEpoch: string
  userId: string
  action: string
  state: TaskControlState
  reason: string | null
  createdAt: number
  updatedAt: number
}

export interface TaskControls {
  /** Takes a request once; `conflict` when its id stands for another request. */
  acceptControl(
    request: Omit<TaskControlRequest, 'state' | 'reason' | 'createdAt' | 'updatedAt' | 'action'> & {
      action?: string
    },
  ): { created: boolean; conflict: boolean; control: TaskControlRequest }
  /** Null when the request is not, or no longer, in one of the states that it may leave. */
  transitionControl(
    requestId: string,
    from: TaskControlState | readonly TaskControlState[],
    to: TaskControlState,
    reason?: string | null,
  ): TaskControlRequest | null
  control(requestId: string): TaskControlRequest | null
  /** The newest first. */
  controls(conversationId: string): TaskControlRequest[]
}

const REASON_CHARS = 200
/**
 * The aliases give the rows the field names of `TaskControlRequest`, so they need no mapping.
 */
const FIELDS = `request_id AS requestId, conversation_id AS conversationId, task_id AS taskId,
  attempt_id AS attemptId, process_epoch AS processEpoch, user_id AS userId, action, state, reason,
  created_at AS createdAt, updated_at AS updatedAt`
const IS_ACTIVE = `state IN ('${ACTIVE_CONTROL_STATES.join("', '")}')`

export function createTaskControls({ prepare, transaction, bump }: TaskDatabase): TaskControls {
  const control = (requestId: string) =>
    prepare<TaskControlRequest>(`SELECT ${FIELDS} FROM task_controls WHERE request_id = ?`).get(requestId) ??
    null

  return {
    control,

    controls: (conversationId) =>
      prepare<TaskControlRequest>(
        `SELECT ${FIELDS} FROM task_controls WHERE conversation_id = ? ORDER BY created_at DESC, rowid DESC`,
      ).all(conversationId),

    // Looking up and inserting share one transaction, so the same id can't be taken twice in
    // between.
    acceptControl: (request) =>
      transaction(() => {
        const now = Date.now()
        const asked = { action: 'stop', ...request }
        const known = control(asked.requestId)
        if (known) {
          // `processEpoch` isn't compared: the same request repeated with another epoch is no
          // conflict. The caller gets the stored row in its present state, which may be
          // `confirmed` by now.
          const isSame = (['conversationId', 'taskId', 'attemptId', 'userId', 'action'] as const).every(
            (field) => known[field] === asked[field],
          )
          return { created: false, conflict: !isSame, control: known }
        }
        // The values go by position, so they must follow the column order of `task_controls`.
        prepare(
          `INSERT INTO task_controls VALUES (@requestId, @conversationId, @taskId, @attemptId, @processEpoch,
             @userId, @action, 'requested', NULL, @now, @now)`,
        ).run({ ...asked, now })
        bump(asked.conversationId)
        return { created: true, conflict: false, control: control(asked.requestId)! }
      }),

    transitionControl: (requestId, from, to, reason = null) =>
      transaction(() => {
        const known = control(requestId)
        // `from` may be one state or a list; `flat` makes a list of either.
        if (!known || ![from].flat().includes(known.state)) return null
        // The reason is written each time: a transition without one clears the one before.
        prepare('UPDATE task_controls SET state = ?, reason = ?, updated_at = ? WHERE request_id = ?').run(
          to,
          reason && firstCharacters(reason, REASON_CHARS),
          Date.now(),
          requestId,
        )
        bump(known.conversationId)
        return control(requestId)
      }),
  }
}

/** What the end of an attempt makes of the requests to stop it; only inside a transaction. */
export function settleControlsFor(
  { prepare }: TaskDatabase,
  { conversationId, taskId, attemptId }: AttemptKey,
  status: TaskStatus,
): TaskControlRequest[] {
  const [state, reason] = outcomeOf(status)
  // Requests that have already come to an end keep their state, so settling an attempt twice
  // returns nothing the second time.
  return prepare<TaskControlRequest>(
    `UPDATE task_controls SET state = ?, reason = ?, updated_at = ?
     WHERE conversation_id = ? AND task_id = ? AND attempt_id = ? AND ${IS_ACTIVE} RETURNING ${FIELDS}`,
  ).all(state, reason, Date.now(), conversationId, taskId, attemptId)
}

/**
 * Expects a status that is an end. `completed` gives `superseded` with `task_completed`, as the
 * task was faster than the request; `running` would wrongly count as superseded too.
 */
function outcomeOf(status: TaskStatus): [TaskControlState, reason: string | null] {
  if (status === 'stopped') return ['confirmed', null]
  if (status === 'interrupted') return ['confirmed', 'process_closed']
  return ['superseded', `task_${status}`]
}

/** No request outlives the server that took it. Only inside a transaction. */
export function expireControls({ prepare }: TaskDatabase): TaskControlRequest[] {
  // Goes over all conversations at once, not just one.
  return prepare<TaskControlRequest>(
    `UPDATE task_controls SET state = 'expired', reason = 'server_restart', updated_at = ?
     WHERE ${IS_ACTIVE} RETURNING ${FIELDS}`,
  ).all(Date.now())
}
