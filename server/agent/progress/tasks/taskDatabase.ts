import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { type Prepare, prepareOnce } from '../../../base/preparedStatements.ts'
import { createSchema } from './schema.ts'

export interface ConversationOwner {
  userId?: string | null | undefined
  projectName?: string | null | undefined
}

export interface TaskDatabase {
  prepare: Prepare
  /** All of it or nothing. */
  transaction<T>(work: () => T): T
  /** Every change of a conversation's tasks or stop requests raises its revision; an owner stays known. */
  bump(conversationId: string, owner?: ConversationOwner): void
}

export function createTaskDatabase(env: Environment): TaskDatabase {
  const open = () => env.databases.open(join(env.paths.getSorvaneDir(), 'task-executions.db'), createSchema)
  const prepare = prepareOnce(open)
  return {
    prepare,
    transaction: (work) => open().transaction(work).immediate(),
    bump(conversationId, { userId = null, projectName = null } = {}) {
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
