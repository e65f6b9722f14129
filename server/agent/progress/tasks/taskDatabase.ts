/*
 * Gives the task stores their shared access to `task-executions.db`: prepared statements,
 * transactions and the revision of each conversation. Writers make their change and call `bump` in
 * the same transaction, so that a revision never stands for a change that was rolled back. The
 * schema goes along with each opening of the database.
 */
import { join } from 'node:path'
import { type Database, emptyLog } from '../../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'

export interface ConversationOwner {
  userId?: string | null | undefined
  projectName?: string | null | undefined
}

export interface TaskDatabase {
  prepare: Prepare
  /** All of it or nothing. */
  transaction<T>(work: () => T): T
  emptyLog(): void
  /** Every change of a conversation's tasks or stop requests raises its revision; an owner stays known. */
  bump(conversationId: string, owner?: ConversationOwner): void
}

export function createTaskDatabase(env: Environment): TaskDatabase {
  // A function rather than a database, so the file is asked for when it is needed.
  const open = () => env.databases.open(join(env.paths.getSorvaneDir(), 'task-executions.db'), createSchema)
  const prepare = prepareOnce(open)
  return {
    prepare,
    // `immediate` takes the write lock at the start, so what the work reads can't be changed by
    // another connection before it writes. The work has to be synchronous: anything after an
    // `await` would fall outside the transaction.
    transaction: (work) => open().transaction(work).immediate(),
    emptyLog: () => emptyLog(open()),
    bump(conversationId, { userId = null, projectName = null } = {}) {
      // The first change inserts revision 1, the next makes it 2. An owner that isn't given
      // arrives as null, and `COALESCE` then keeps the stored one: after a bump with user `7`, one
      // without an owner still leaves `7`. A new owner that is given replaces the old.
      prepare(
        `INSERT INTO task_conversations (conversation_id, user_id, project_name, updated_at, revision)
         VALUES (?, ?, ?, ?, 1)
         ON CONFLICT (conversation_id) DO UPDATE SET
           user_id = COALESCE(excluded.user_id, user_id),
           project_name = COALESCE(excluded.project_name, project_name),
           updated_at = excluded.updated_at,
           revision = revision + 1`,
      ).run(conversationId, userId, projectName, Date.now())
    },
  }
}

function createSchema(database: Database): void {
  // `taskControls.ts` inserts into `task_controls` by position, so its columns can't be reordered
  // or added to without changing that statement.
  database.exec(`
    CREATE TABLE IF NOT EXISTS task_executions (
      conversation_id TEXT NOT NULL,
      task_id TEXT NOT NULL,
      attempt_id TEXT NOT NULL,
      process_epoch TEXT NOT NULL,
      user_id TEXT,
      project_name TEXT,
      host_run_id TEXT,
      progress_run_id TEXT,
      parent_task_id TEXT,
      tool_use_id TEXT,
      task_type TEXT,
      subagent_type TEXT,
      description TEXT,
      is_backgrounded INTEGER,
      ambient INTEGER NOT NULL,
      skip_transcript INTEGER NOT NULL,
      in_background_set INTEGER NOT NULL,
      status TEXT NOT NULL,
      status_source TEXT NOT NULL,
      end_reason TEXT,
      summary TEXT,
      last_tool_name TEXT,
      error TEXT,
      usage_json TEXT,
      started_at INTEGER,
      updated_at INTEGER NOT NULL,
      ended_at INTEGER,
      revision INTEGER NOT NULL,
      PRIMARY KEY (conversation_id, task_id, attempt_id)
    );
    CREATE TABLE IF NOT EXISTS task_controls (
      request_id TEXT PRIMARY KEY,
      conversation_id TEXT NOT NULL,
      task_id TEXT NOT NULL,
      attempt_id TEXT NOT NULL,
      process_epoch TEXT NOT NULL,
      user_id TEXT NOT NULL,
      action TEXT NOT NULL,
      state TEXT NOT NULL,
      reason TEXT,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS task_controls_conversation ON task_controls (conversation_id);
    CREATE TABLE IF NOT EXISTS task_conversations (
      conversation_id TEXT PRIMARY KEY,
      user_id TEXT,
      project_name TEXT,
      updated_at INTEGER NOT NULL,
      revision INTEGER NOT NULL
    )`)
}
