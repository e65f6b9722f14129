import type { Server } from 'node:http'
import type { Environment } from '../../base/environment.ts'
import type { Accounts } from '../accounts/index.ts'
import {
  type ClientWsProxy,
  createChatClients,
  createClientWsProxy,
  createDelivery,
  type Delivery,
  type TurnOrigin,
  type TurnSocket,
} from './delivery.ts'
import { type ChatSocket, createEndpoint } from './endpoint.ts'
import { createWsEventBus } from './wsEventBus.ts'
import type { WsMessage } from './wsPayload.ts'

export type { Chat } from './chat/index.ts'

export interface SocketsNeeds {
  accounts: Pick<Accounts, 'authenticateWebSocket' | 'followWebSocket' | 'isApiKey'>
  chat: {
    /** Gets every message of a page, JSON-RPC requests too. What it throws is told to that page alone. */
    handleMessage(socket: ChatSocket, message: WsMessage): unknown
    reportPresence(socket: ChatSocket, event: 'open' | 'close'): void
  }
}

/** The connections of the open pages, and the way to them for everybody else. */
export interface Sockets extends Delivery {
  /** Takes the pages that come in over this server. */
  attach(httpServer: Server): void
  connectedClients: ReadonlySet<ChatSocket>
  /** In how many tabs this user has the workspace open. */
  countChatClients(userId: number): number
  /** Takes the messages of a turn in the place of the socket that asked for it. */
  createClientWsProxy(
    socket: TurnSocket,
    origin?: TurnOrigin,
    keep?: (sent: WsMessage) => void,
  ): ClientWsProxy
  /** Doesn't wait for pages that don't answer. */
  close(): Promise<void>
}

export function createSockets(env: Environment, needs: SocketsNeeds): Sockets {
  const { log } = env
  const clients = createChatClients(log)
  const eventBus = createWsEventBus(env)
  const delivery = createDelivery(clients, eventBus)
  const endpoint = createEndpoint(env, needs, clients)

  return {
    ...delivery,
    connectedClients: clients.connectedClients,
    countChatClients: clients.countChatClients,
    createClientWsProxy: (...turn) => createClientWsProxy(delivery, ...turn),

    attach(httpServer) {
      endpoint.attach(httpServer)
      eventBus.initialize(clients.sendToUserLocal)
    },

    async close() {
      log.info('🔌 Closing WebSocket server...')
      await endpoint.close()
      log.info('✅ WebSocket server closed')
      if (!eventBus.isEnabled()) return
      log.info('🧭 Closing WS event bus...')
      await eventBus.close()
      log.info('✅ WS event bus closed')
    },
  }
}
