import type { ProgressRecords } from '../store/progressRecords.ts'
import type { Replay } from '../store/replay.ts'
import type { Conversations } from './conversations.ts'

export interface ProgressDeletion {
  /** Removes a conversation's progress, with what was confirmed under any of its ids. */
  delete(id: string): void
  deleteProject(projectName: string, userId: string | number): void
}

interface Parts {
  conversations: Conversations
  records: ProgressRecords
  replay: Replay
}

export function createProgressDeletion({ conversations, records, replay }: Parts): ProgressDeletion {
  function remove(givenId: string): void {
    const id = conversations.resolve(givenId)
    const identifiers = [...new Set([id, givenId, ...conversations.aliasesOf(id)])]
    // First in memory, so that a turn that still runs writes nothing behind the removal.
    conversations.forget(id)
    replay.forget(id)
    records.remove(id, identifiers)
  }

  return {
    delete(id) {
      remove(id)
      records.emptyLog()
    },
    deleteProject(projectName, userId) {
      const owner = String(userId)
      const held = conversations
        .heldConversations()
        .filter((one) => one.owner?.project_name === projectName && one.owner.user_id === owner)
      const ids = [...records.conversationsOf(projectName, owner), ...held.map(({ id }) => id)]
      for (const id of new Set(ids)) remove(id)
      records.emptyLog()
    },
  }
}
