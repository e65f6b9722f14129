import type { Delivery } from './delivery.ts'
import { normalizePayload, type OutgoingSocket, sendWsPayload } from './wsPayload.ts'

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
 * user has none open.
 */
export function createClientWsProxy(
  delivery: Pick<Delivery, 'broadcastToUser'>,
  socket: TurnSocket,
  origin: TurnOrigin = {},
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
      if (socket.user) delivery.broadcastToUser(socket.user.userId, stamped)
      else sendWsPayload(socket, stamped)
    },
  }
}
