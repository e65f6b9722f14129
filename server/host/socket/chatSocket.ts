import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { SocketUser } from '../accounts/sessionGuard.ts'

/** The open connection of one browser tab. */
export interface ChatSocket extends WebSocket {
  readonly user: SocketUser
  /** Names the browser tab, also after it has connected anew. Null for clients that give no such name. */
  readonly clientInstanceId: string | null
  /** What the connection is registered under: the tab's name, or one that nobody else has. */
  readonly clientInstanceKey: string
  /** Whether messages to this client travel as JSON-RPC notifications. */
  rpcEnabled: boolean
}

export function toChatSocket(
  socket: WebSocket,
  user: SocketUser,
  query: URLSearchParams,
  isRpcOffered: boolean,
): ChatSocket {
  const clientInstanceId = query.get('clientInstanceId') || null
  return Object.assign(socket, {
    user,
    clientInstanceId,
    clientInstanceKey: clientInstanceId ?? randomUUID(),
    rpcEnabled: isRpcOffered && ['1', 'true'].includes(query.get('rpc') ?? ''),
  })
}
