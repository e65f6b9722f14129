import type { ChatClients } from './chatClients.ts'
import type { WsEventBus } from './wsEventBus.ts'
import { createWsFrame } from './wsPayload.ts'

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
