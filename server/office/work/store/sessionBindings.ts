import type { SessionBindingRole } from '../../../../contracts/work/workVocabulary.ts'
import { codeOf } from '../../../base/errors.ts'
import type { StoreParts } from './changes.ts'
import type { WorkRow } from './rows.ts'

/** Which conversations belong to a work: the one that asked for it, and those in which it is carried out. */
export interface SessionBindings {
  bindOrigin(work: WorkRow): void
  /** False when another work is being carried out there. A work has one such conversation at a time. */
  activateExecution(work: WorkRow, sessionId: string): boolean
  /** The conversations of an ended work are ordinary ones again. */
  releaseBindings(workId: string): void
  /** Of a work that is taken up again; a session that serves another work now stays there. */
  reactivateBindings(work: WorkRow): void
}

export function createSessionBindings({
  prepare,
  now,
}: Pick<StoreParts, 'prepare' | 'now'>): SessionBindings {
  function write(
    [conversationId, workspaceId]: [string, string],
    workId: string,
    role: SessionBindingRole,
    isActive: boolean,
  ): void {
    const at = now()
    prepare(`
      INSERT INTO cw_session_bindings
        (conversation_id, workspace_id, work_id, role, active, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (conversation_id, work_id, role)
        DO UPDATE SET active = excluded.active, updated_at = excluded.updated_at
    `).run(conversationId, workspaceId, workId, role, Number(isActive), at, at)
  }

  const activateExecution: SessionBindings['activateExecution'] = (work, sessionId) => {
    const { work_id: workId, target_workspace_id: workspaceId } = work
    prepare(`
      UPDATE cw_session_bindings SET active = 0, updated_at = ?
      WHERE work_id = ? AND role = 'execution' AND active = 1 AND conversation_id <> ?
    `).run(now(), workId, sessionId)
    try {
      write([sessionId, workspaceId], workId, 'execution', true)
      return true
    } catch (error) {
      if (codeOf(error) !== 'SQLITE_CONSTRAINT_UNIQUE') throw error
      write([sessionId, workspaceId], workId, 'execution', false)
      return false
    }
  }

  return {
    bindOrigin: (work) =>
      write([work.origin_conversation_id, work.origin_workspace_id], work.work_id, 'origin', true),
    activateExecution,

    releaseBindings(workId) {
      prepare(
        'UPDATE cw_session_bindings SET active = 0, updated_at = ? WHERE work_id = ? AND active = 1',
      ).run(now(), workId)
    },

    reactivateBindings(work) {
      prepare(
        `UPDATE cw_session_bindings SET active = 1, updated_at = ? WHERE work_id = ? AND role = 'origin'`,
      ).run(now(), work.work_id)
      const last = prepare(`
        SELECT conversation_id FROM cw_session_bindings WHERE work_id = ? AND role = 'execution'
        ORDER BY updated_at DESC, rowid DESC LIMIT 1
      `)
        .pluck()
        .get(work.work_id)
      if (last !== undefined) activateExecution(work, last as string)
    },
  }
}
