import type { Rooms } from '../../../agent/rooms/index.ts'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import { MIVO_NOTICE_AUTHOR } from '../../../office/work/reports/workNotice.ts'
import type { SayOwner } from './sayOwner.ts'
import type { Place } from './sayStates.ts'

export interface CompanionRoomNeeds {
  rooms: Pick<Rooms, 'handleRoomMessage'> & {
    sessionRoomStore: Pick<Rooms['sessionRoomStore'], 'beginMessage' | 'completeMessage' | 'getMessage'>
  }
  sockets: Pick<Sockets, 'broadcastToUser'>
}

interface RoomAnswer {
  messageId: string
  text: string
  /** It says that this is a job for the assistant's own session. */
  isTask: boolean
}

interface RoomQuestion {
  place: Place
  text: string
  /** In the assistant's workspace. */
  files: readonly string[]
  /** Another one for each try: a refusal is remembered. */
  requestId: string
  onWriting(messageId: string): void
}

/** The quick way to an answer: the assistant speaks in the companion conversation, without an agent and its tools. */
export interface CompanionRoom {
  /** Only an answer that was written to its end is one; anything else is the reason why there is none. */
  ask(owner: SayOwner, question: RoomQuestion): Promise<RoomAnswer | { refused: string }>
  /** An answer that the last process has begun, if it was written to its end. */
  readAnswer(userId: string, place: Place, messageId: string): RoomAnswer | null
  /** Leaves what was noted down, and what the owner was told, in the conversation. */
  writeTrace(
    owner: { userId: string; name: string | null },
    place: Place,
    note: { text: string; reply: string; runRef: string },
  ): void
}

export function createCompanionRoom(needs: CompanionRoomNeeds): CompanionRoom {
  const { sessionRoomStore: store } = needs.rooms
  const scopeOf = (userId: string, { projectName, sessionId }: Place) => ({
    conversationId: sessionId,
    workspaceId: projectName,
    userId,
  })

  return {
    async ask({ id, user }, { place, text, files, requestId, onWriting }) {
      const answers: RoomAnswer[] = []
      const take = (event: Record<string, unknown>) => {
        // The conversation may be open on a page, which hasn't asked anything itself.
        if (event.type !== 'room-send-rejected') needs.sockets.broadcastToUser(id, event)
        const messageId = stringOf(event.messageId)
        const isByAssistant = recordOf(event.author).kind === 'mivo'
        if (event.type === 'room-message-started' && isByAssistant) onWriting(messageId)
        if (event.type !== 'room-message-complete') return
        const isTask = recordOf(event.usage).reroute === 'task'
        answers.push({ messageId, text: stringOf(event.text), isTask })
      }
      const question = {
        type: 'room-send',
        ...place,
        text,
        to: { kind: 'mivo' },
        fileRefs: files.map((path) => ({ path })),
        clientRequestId: requestId,
      }
      const proxy = {
        send: (event: unknown) => take(recordOf(typeof event === 'string' ? parseJson(event) : event)),
      }
      const result = await needs.rooms.handleRoomMessage(question, { userId: id, proxy, user })
      return answers[0] ?? { refused: result.ok ? 'not-answered' : result.reason }
    },

    readAnswer(userId, place, messageId) {
      const found = store.getMessage({ scope: scopeOf(userId, place), messageId })
      const message = found.ok ? found.message : null
      if (message?.status !== 'complete' || !message.content) return null
      const { reroute } = recordOf(parseJson(message.usage_json ?? ''))
      return { messageId, text: message.content, isTask: reroute === 'task' }
    },

    writeTrace({ userId, name }, place, { text, reply, runRef }) {
      const scope = scopeOf(userId, place)
      const author = MIVO_NOTICE_AUTHOR
      const inbound = { authorId: userId, authorName: name, text }
      const begun = store.beginMessage({ scope, author, runRef, inbound })
      if (!begun.ok || !begun.inbound) return
      const { inbound: question, message } = begun
      const usage = { companion_note: true }
      const told = store.completeMessage({ scope, messageId: message.message_id, content: reply, usage })
      const tellPages = (type: string, fields: object) =>
        needs.sockets.broadcastToUser(userId, { type, ...place, ...fields })
      tellPages('room-message-started', {
        messageId: question.message_id,
        seq: question.seq,
        author: { kind: 'user', id: userId, name },
        to: { kind: 'mivo' },
        text,
        status: 'complete',
        createdAt: question.created_at,
      })
      const about = { messageId: message.message_id, seq: message.seq, author }
      tellPages('room-message-started', {
        ...about,
        replyTo: question.message_id,
        status: 'streaming',
        createdAt: message.created_at,
      })
      if (!told.ok) return
      const { persisted } = told
      const completedAt = told.message.completed_at
      tellPages('room-message-complete', { ...about, text: reply, persisted, completedAt, usage: {} })
    },
  }
}
