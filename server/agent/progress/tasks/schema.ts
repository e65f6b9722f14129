/*
 * Creates the three tables for background tasks where they don't exist yet: one row for each
 * attempt of a task, one for each stop request, and one for each conversation with its owner and
 * revision. A table that is already there stays as it is, whatever its columns.
 */
import type { Database } from '../../../base/databases.ts'

export function createSchema(database: Database): void {
  // `attempt_id` is part of the key and can't be null, so an attempt without an id is stored under
  // an empty text. Flags are integers, and `is_backgrounded` may be null for what hasn't been
  // told. The database doesn't check the words in `status` and `state`.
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
