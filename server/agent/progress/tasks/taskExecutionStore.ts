/*
 * Keeps a database row for each attempt of a task and folds what engine processes report into it.
 * Single facts and whole background lists come in separately, but both find the row by
 * conversation, task and attempt, and both settle its run and owner through attribute. When a
 * process closes or the server restarts, open rows are marked as interrupted. Each of these
 * changes runs in one transaction with the bump of the conversation's revision, which is left out
 * when no row or request has changed. The stop requests share the same database object, so an
 * ending task can settle them in that transaction.
 */
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import {
  createTaskControls,
  expireControls,
  settleControlsFor,
  type TaskControlRequest,
  type TaskControls,
} from './taskControls.ts'
import { type ConversationOwner, createTaskDatabase } from './taskDatabase.ts'
import {
  type AttemptKey,
  compareAttemptIds,
  END_STATES,
  foldTaskFact,
  isEnded,
  newTask,
  type TaskExecutionRecord,
  type TaskFact,
  type TaskState,
  toRecord,
  toRow,
} from './taskExecutionRecord.ts'

/** Whose fact it is: the conversation, the run that its process works for, and the process. */
export interface TaskFactScope {
  /**
   * Without a conversation id neither a fact nor a background list is stored.
   */
  conversationId?: string | null | undefined
  userId?: string | number | null | undefined
  /** The workspace key. */
  projectName?: string | null | undefined
  hostRunId?: string | null | undefined
  progressRunId?: string | null | undefined
  /** Names one engine process. */
  processEpoch?: string | null | undefined
}

export interface ClosedProcess {
  conversationId?: string | null | undefined
  processEpoch?: string | null | undefined
  reason?: string | null | undefined
}

/** What ran in the background of each conversation, and who asked to stop it. */
export interface TaskExecutionStore extends TaskControls {
  applyFact(
    fact: TaskFact,
    scope: TaskFactScope,
  ): { changed: boolean; record: TaskExecutionRecord | null; settledControls: TaskControlRequest[] }
  /** Replaces what the process has in the background. */
  applyBackgroundSet(tasks: readonly TaskFact[], scope: TaskFactScope): { changed: boolean }
  /** Ends what the process had under way; `changed` counts it. */
  closeEpoch(process: ClosedProcess): { changed: number; settledControls: TaskControlRequest[] }
  /** Ends what every earlier server process had under way. */
  recoverAfterRestart(): { interrupted: number; expiredControls: number }
  /**
   * Gives every attempt in no promised order; choosing the latest one is left to the reader.
   */
  executions(conversationId: string): TaskExecutionRecord[]
  conversation(conversationId: string): (ConversationOwner & { revision: number }) | null
  /** The user's conversations in which something is under way now. */
  conversationsAtWork(userId: string): string[]
  deleteConversation(conversationId: string): void
  /** Of this user in this workspace; answers the conversations that it was. */
  deleteProject(projectName: string, userId: string): string[]
}

/**
 * Stands in the row when neither the fact nor an earlier row names a process. A background list
 * without a process name is compared with the rows under this word.
 */
const UNKNOWN_PROCESS = 'unknown'
const END_REASON_CHARS = 120
/**
 * Open is defined as not being one of END_STATES, so a status missing from that list counts as
 * still under way, at a restart too.
 */
const IS_OPEN = `status NOT IN ('${END_STATES.join("', '")}')`

export function createTaskExecutionStore(env: Environment): TaskExecutionStore {
  const tasks = createTaskDatabase(env)
  const { prepare, transaction, bump } = tasks

  // The condition becomes part of the SQL text, so pass only fixed text there. Values are bound to
  // the question marks in the order given.
  const select = (condition: string, ...values: string[]) =>
    prepare<Record<string, unknown>>(`SELECT * FROM task_executions WHERE ${condition}`)
      .all(...values)
      .map(toRecord)

  const find = ({ conversationId, taskId, attemptId }: AttemptKey) =>
    select('conversation_id = ? AND task_id = ? AND attempt_id = ?', conversationId, taskId, attemptId)[0]

  // Writes the whole row, so the caller must pass a complete record, not just the changed fields.
  // The revision raised here belongs to the attempt; the conversation's own is moved by bump,
  // which the caller has to call.
  function save(record: TaskExecutionRecord): TaskExecutionRecord {
    const saved = { ...record, revision: record.revision + 1 }
    insertRow(prepare, 'task_executions', toRow(saved), 'INSERT OR REPLACE')
    return saved
  }

  /** Work belongs to the run that started it, although later runs report it too. */
  function attribute(
    key: AttemptKey,
    state: TaskState,
    scope: TaskFactScope,
    known: TaskExecutionRecord | undefined,
  ): TaskExecutionRecord {
    // The run is taken from the attempt itself if it has one, then from the latest attempt of its
    // parent, then from the scope. A command first reported during run2, whose agent began in
    // run1, is thus filed under run1, and later reports don't move it.
    const earlier = known?.hostRunId ? known : latestAttempt(key.conversationId, state.parentTaskId)
    const origin = earlier?.hostRunId ? earlier : scope
    // The process goes the other way round from the run: the one reporting now replaces the
    // earlier one. That decides which closeEpoch will end the task.
    return {
      ...state,
      ...key,
      processEpoch: scope.processEpoch || known?.processEpoch || UNKNOWN_PROCESS,
      userId: toText(scope.userId) ?? known?.userId ?? null,
      projectName: scope.projectName ?? known?.projectName ?? null,
      hostRunId: origin.hostRunId ?? null,
      progressRunId: origin.progressRunId ?? scope.progressRunId ?? null,
      revision: known?.revision ?? 0,
    }
  }

  function latestAttempt(conversationId: string, taskId: string | null): TaskExecutionRecord | undefined {
    if (!taskId) return undefined
    const attempts = select('conversation_id = ? AND task_id = ?', conversationId, taskId)
    return attempts.sort((a, b) => compareAttemptIds(a.attemptId, b.attemptId)).at(-1)
  }

  // Also takes the record out of the background set, so no second save is needed for that. Bumping
  // the conversation and settling stop requests stay with the caller.
  function interrupt(record: TaskExecutionRecord, statusSource: string, endReason: string): void {
    const now = Date.now()
    const end = { status: 'interrupted', statusSource, endReason, endedAt: now } as const
    save({ ...record, ...end, inBackgroundSet: false, updatedAt: now })
  }

  // Leaves the status alone, because missing from the list doesn't say how a task ended. Returns
  // false if no record was listed, so the caller can skip the bump.
  function leaveBackgroundSet(records: readonly TaskExecutionRecord[]): boolean {
    const listed = records.filter((record) => record.inBackgroundSet)
    for (const record of listed) save({ ...record, inBackgroundSet: false, updatedAt: Date.now() })
    return listed.length > 0
  }

  // Call it within a transaction, or a failure between two tables would leave part of the
  // conversation behind.
  function forget(conversationId: string): void {
    for (const table of ['task_executions', 'task_controls', 'task_conversations']) {
      prepare(`DELETE FROM ${table} WHERE conversation_id = ?`).run(conversationId)
    }
  }

  return {
    ...createTaskControls(tasks),

    applyFact(fact, scope) {
      const { conversationId } = scope
      const taskId = fact.task_id
      if (!conversationId || !taskId) return { changed: false, record: null, settledControls: [] }
      return transaction(() => {
        // Attempts without an id share the empty one, and so one row for each task. A new start
        // then reopens the row that had ended.
        const key = { conversationId, taskId, attemptId: fact.run_id ?? '' }
        const known = find(key)
        const state = foldTaskFact(known ?? null, fact, Date.now())
        // The fold gives no state when the fact adds nothing. Returning here keeps a repeated
        // start from raising the revision.
        if (!state) return { changed: false, record: known ?? null, settledControls: [] }
        const record = save(attribute(key, state, scope, known))
        bump(conversationId, ownerOf(scope))
        // True only when this fact brings a new end status. A task that goes from interrupted to
        // completed counts again; a repeated completed does not.
        const hasEnded = isEnded(record.status) && record.status !== known?.status
        const settledControls = hasEnded ? settleControlsFor(tasks, key, record.status) : []
        return { changed: true, record, settledControls }
      })
    },

    applyBackgroundSet(listed, scope) {
      const { conversationId } = scope
      if (!conversationId) return { changed: false }
      return transaction(() => {
        const present = new Set<string>()
        let changed = false
        for (const fact of listed) {
          if (!fact.task_id) continue
          const key = { conversationId, taskId: fact.task_id, attemptId: fact.run_id ?? '' }
          // Noted before the check that skips unchanged tasks; otherwise a task listed twice in a
          // row would be taken for one that has left.
          present.add(keyOf(key))
          const known = find(key)
          const ambient = fact.ambient === true
          // Engines may send the same list again, and only a new entry or a changed ambient flag
          // is worth a write.
          if (known?.inBackgroundSet && known.ambient === ambient) continue
          const now = Date.now()
          // A known task keeps its status and its description; the list only fills in a missing
          // one. An unknown task gets its first row here, before any start is reported.
          const state = known ?? { ...newTask(fact, 'background_set', now), isBackgrounded: true }
          const description = state.description ?? (fact.description || null)
          const next = { ...state, description, ambient, inBackgroundSet: true, updatedAt: now }
          save(attribute(key, next, scope, known))
          changed = true
        }
        const processEpoch = scope.processEpoch || UNKNOWN_PROCESS
        // The list speaks for one process only, so rows of other processes are not touched. An
        // empty list takes out whatever this process still had in the set.
        const ofProcess = select('conversation_id = ? AND process_epoch = ?', conversationId, processEpoch)
        const hasLeft = leaveBackgroundSet(ofProcess.filter((record) => !present.has(keyOf(record))))
        if (changed || hasLeft) bump(conversationId, ownerOf(scope))
        return { changed: changed || hasLeft }
      })
    },

    closeEpoch({ conversationId, processEpoch, reason }) {
      if (!conversationId || !processEpoch) return { changed: 0, settledControls: [] }
      return transaction(() => {
        const ofProcess = select('conversation_id = ? AND process_epoch = ?', conversationId, processEpoch)
        // Open and ended rows are parted before anything is saved. They don't overlap, so no row
        // is written a second time from a copy that is out of date.
        const open = ofProcess.filter((record) => !isEnded(record.status))
        // A reason of 400 characters is stored as its first 120; an empty one becomes
        // 'process_closed'.
        const endReason = firstCharacters(reason || 'process_closed', END_REASON_CHARS)
        for (const record of open) interrupt(record, 'process_closed', endReason)
        const hasLeft = leaveBackgroundSet(ofProcess.filter((record) => isEnded(record.status)))
        if (open.length > 0 || hasLeft) bump(conversationId)
        // Counts the tasks ended here, so it can be 0 although ended tasks left the set and the
        // revision moved.
        return {
          changed: open.length,
          settledControls: open.flatMap((record) => settleControlsFor(tasks, record, 'interrupted')),
        }
      })
    },

    recoverAfterRestart: () =>
      transaction(() => {
        // Takes open rows whatever their process, so it has to run before new processes report, or
        // their live tasks would be interrupted too.
        const open = select(IS_OPEN)
        for (const record of open) interrupt(record, 'server_restart', 'server_restart')
        const expired = expireControls(tasks)
        // A conversation with three open tasks and an expired request is bumped once. One that has
        // only an expired request is bumped as well.
        const changed = new Set([...open, ...expired].map((each) => each.conversationId))
        for (const conversationId of changed) bump(conversationId)
        return { interrupted: open.length, expiredControls: expired.length }
      }),

    executions: (conversationId) => select('conversation_id = ?', conversationId),

    conversation: (conversationId) =>
      prepare<{ userId: string | null; projectName: string | null; revision: number }>(
        `SELECT user_id AS userId, project_name AS projectName, revision
         FROM task_conversations WHERE conversation_id = ?`,
      ).get(conversationId) ?? null,

    // Looks at the user stored with the tasks themselves; a row without a user matches nobody.
    conversationsAtWork: (userId) =>
      prepare<{ id: string }>(
        `SELECT DISTINCT conversation_id AS id FROM task_executions WHERE ${IS_OPEN} AND user_id = ?`,
      )
        .all(userId)
        .map(({ id }) => id),

    deleteConversation(conversationId) {
      transaction(() => forget(conversationId))
      tasks.emptyLog()
    },

    deleteProject(projectName, userId) {
      // Looking up the conversations and deleting them share a transaction, so the answer names
      // just those that were removed.
      const forgotten = transaction(() => {
        const conversations = prepare<{ id: string }>(
          'SELECT conversation_id AS id FROM task_conversations WHERE project_name = ? AND user_id = ?',
        )
          .all(projectName, String(userId))
          .map((conversation) => conversation.id)
        for (const conversationId of conversations) forget(conversationId)
        return conversations
      })
      tasks.emptyLog()
      return forgotten
    },
  }
}

const keyOf = ({ taskId, attemptId }: Pick<AttemptKey, 'taskId' | 'attemptId'>) => `${taskId}:${attemptId}`

/**
 * Only null and undefined become null: the user 0 is stored as '0'. Ids are kept as text, which is
 * why queries compare them as text.
 */
const toText = (value: string | number | null | undefined) => (value == null ? null : String(value))

function ownerOf({ userId, projectName }: TaskFactScope): ConversationOwner {
  return { userId: toText(userId), projectName }
}
