import { createLogger, type Log } from '../../base/log.ts'
import type { ChatSocket } from './chatSocket.ts'
import type { WsFrame } from './wsPayload.ts'

const DROPS_BETWEEN_LINES = 100

/** The open pages of this process: what is sent to a user reaches each of the user's tabs once. */
export interface ChatClients {
  /** Every open connection, also one that its tab has just replaced. */
  connectedClients: ReadonlySet<ChatSocket>
  /** Registers a connection in place of an older one of the same tab. */
  trackChatClient(socket: ChatSocket): void
  /** Answers whether its tab has gone with it: a connection that was replaced may close long after. */
  untrackChatClient(socket: ChatSocket): boolean
  countChatClients(userId: number): number
  sendToUserLocal(userId: number, frame: WsFrame): void
}

export function createChatClients(log: Log): ChatClients {
  const connectedClients = new Set<ChatSocket>()
  const chatClientsByUserId = new Map<number, Map<string, ChatSocket>>()
  const deliveryLog = createLogger('WsDelivery', log)
  let droppedFrames = 0

  function countDropped(type: unknown): void {
    droppedFrames++
    if (droppedFrames === 1 || droppedFrames % DROPS_BETWEEN_LINES === 0) {
      deliveryLog.info('no local recipient', { type, count: droppedFrames })
    }
  }

  return {
    connectedClients,

    trackChatClient(socket) {
      connectedClients.add(socket)
      const { user, clientInstanceKey } = socket
      const clients = chatClientsByUserId.get(user.userId) ?? new Map<string, ChatSocket>()
      chatClientsByUserId.set(user.userId, clients)
      const replaced = clients.get(clientInstanceKey)
      clients.set(clientInstanceKey, socket)
      if (!replaced) return
      log.info('♻️ Replacing existing chat client connection:', user.userId, clientInstanceKey)
      replaced.close(4000, 'Replaced by new connection')
    },

    untrackChatClient(socket) {
      connectedClients.delete(socket)
      const { user, clientInstanceKey } = socket
      const clients = chatClientsByUserId.get(user.userId)
      const registered = clients?.get(clientInstanceKey)
      if (registered && registered !== socket) return false
      clients?.delete(clientInstanceKey)
      if (clients?.size === 0) chatClientsByUserId.delete(user.userId)
      return true
    },

    countChatClients: (userId) => chatClientsByUserId.get(userId)?.size ?? 0,

    sendToUserLocal(userId, frame) {
      const clients = chatClientsByUserId.get(userId)
      if (!clients) return countDropped(frame.message.type)
      for (const [key, socket] of clients) if (!frame.sendTo(socket)) clients.delete(key)
      if (clients.size === 0) chatClientsByUserId.delete(userId)
    },
  }
}
