import { createLogger, type Log } from '../../base/log.ts'
import type { ChatSocket } from './endpoint.ts'
import type { WsEventBus } from './wsEventBus.ts'
import {
  createWsFrame,
  normalizePayload,
  type OutgoingSocket,
  sendWsPayload,
  type WsFrame,
  type WsMessage,
} from './wsPayload.ts'

/** How every subsystem reaches the open pages. */
export interface Delivery {
  /** To every tab of a user, wherever it is connected. An id may come as the text that other records keep. */
  broadcastToUser(userId: number | string, payload: unknown): void
  broadcastToAll(payload: unknown): void
}

export function createDelivery(clients: ChatClients, eventBus: WsEventBus): Delivery {
  return {
    broadcastToUser(userId, payload) {
      const frame = createWsFrame(payload)
      if (!frame) return
      const id = Number(userId)
      clients.sendToUserLocal(id, frame)
      eventBus.publish(id, frame.message)
    },

    broadcastToAll(payload) {
      const frame = createWsFrame(payload)
      for (const socket of clients.connectedClients) frame?.sendTo(socket)
    },
  }
}

/** What the pages need to tell the messages of one turn from those of another. */
export interface TurnOrigin {
  clientInstanceId?: string | null | undefined
  clientRequestId?: string | null | undefined
  projectName?: string | null | undefined
  projectDisplayName?: string | null | undefined
}

/** Takes the messages of a turn in the place of the socket that asked for it. */
export interface ClientWsProxy {
  readonly OPEN: number
  readonly readyState: number
  send(message: unknown): void
}

export type TurnSocket = OutgoingSocket & { readonly user?: { userId: number } | null }

/**
 * A turn belongs to its user, not to the tab that started it: every tab sees it, and it goes on while the
 * user has none open. `keep` is told everything that is sent.
 */
export function createClientWsProxy(
  delivery: Pick<Delivery, 'broadcastToUser'>,
  socket: TurnSocket,
  origin: TurnOrigin = {},
  keep?: (sent: WsMessage) => void,
): ClientWsProxy {
  const { clientInstanceId, clientRequestId, projectName, projectDisplayName } = origin
  return {
    OPEN: socket.OPEN,
    get readyState() {
      return socket.user ? socket.OPEN : socket.readyState
    },
    send(message) {
      const payload = normalizePayload(message)
      if (!payload) return
      const stamped = {
        ...payload,
        ...(clientRequestId && { clientRequestId }),
        ...(clientInstanceId && { clientInstanceId }),
        ...(projectName && !payload.projectName && { projectName }),
        ...(projectDisplayName && !payload.projectDisplayName && { projectDisplayName }),
      }
      keep?.(stamped)
      if (socket.user) delivery.broadcastToUser(socket.user.userId, stamped)
      else sendWsPayload(socket, stamped)
    },
  }
}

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
