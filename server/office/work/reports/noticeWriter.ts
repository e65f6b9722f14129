import type { WorkNotice } from '../../../../contracts/work/workNotice.ts'
import type { RoomMessageRow, RoomScope, Rooms } from '../../../agent/rooms/index.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import type { HandoffDraft } from '../store/records.ts'
import { MIVO_NOTICE_AUTHOR, WORK_NOTICE_MESSAGE_KIND } from './workNotice.ts'

export interface NoticeWriterNeeds {
  rooms: Pick<Rooms, 'mapRoomMessage' | 'sessionRoomStore'>
  sockets: Pick<Sockets, 'broadcastToUser'>
}

/** Lets the assistant tell a conversation, and the pages that show it, what has changed about a work. */
export interface NoticeWriter {
  /** The same id again answers what stands there already, and tells nobody. */
  writeNotice(
    scope: RoomScope,
    messageId: string,
    notice: WorkNotice,
  ): Promise<{ ok: boolean; reason?: string }>
  /** Shows a question that has been answered as it stands now. */
  republishNotice(scope: RoomScope, messageId: string, draft: HandoffDraft): void
  /** To everybody who has the conversation open; who hasn't reads its history. */
  tellPages(scope: RoomScope, type: string, fields: object): void
}

export function createNoticeWriter(needs: NoticeWriterNeeds): NoticeWriter {
  const tellPages: NoticeWriter['tellPages'] = (scope, type, fields) => {
    const { workspaceId: projectName, conversationId: sessionId, userId } = scope
    needs.sockets.broadcastToUser(userId, { type, projectName, sessionId, ...fields })
  }
  const mapped = (message: RoomMessageRow, draft?: HandoffDraft) => ({
    message: needs.rooms.mapRoomMessage(message, draft && { handoffDraftOf: () => draft }),
  })

  return {
    tellPages,

    async writeNotice(scope, messageId, notice) {
      const written = needs.rooms.sessionRoomStore.appendHostCard({
        scope,
        messageId,
        messageKind: WORK_NOTICE_MESSAGE_KIND,
        author: MIVO_NOTICE_AUTHOR,
        content: JSON.stringify(notice),
      })
      if (written.ok && !written.replayed) tellPages(scope, 'work-notice-published', mapped(written.message))
      return written
    },

    republishNotice(scope, messageId, draft) {
      const found = needs.rooms.sessionRoomStore.getMessage({ scope, messageId })
      if (found.ok && found.message) tellPages(scope, 'work-notice-updated', mapped(found.message, draft))
    },
  }
}
