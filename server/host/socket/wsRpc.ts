import { isRecord } from '../../../contracts/isRecord.ts'

const VERSION = '2.0'

interface RpcMessage {
  jsonrpc: typeof VERSION
  id?: unknown
  method?: unknown
  params?: unknown
}

export function isRpcMessage(message: unknown): message is RpcMessage {
  return isRecord(message) && message.jsonrpc === VERSION
}

export function createRpcNotification(payload: unknown, method = 'claude.event') {
  return { jsonrpc: VERSION, method, params: payload }
}

/** The answer to a request; null for a notification, which gets none. */
export function createRpcResponse(id: unknown, result: unknown) {
  return wantsAnswer(id) ? { jsonrpc: VERSION, id, result } : null
}

/** Like a response, for a request that failed. */
export function createRpcError(id: unknown, error: { code: number; message: string; data?: unknown }) {
  const { code, message, data } = error
  return wantsAnswer(id)
    ? { jsonrpc: VERSION, id, error: { code, message, ...(data ? { data } : {}) } }
    : null
}

const wantsAnswer = (id: unknown) => id !== undefined && id !== null

/** From now on the client gets every message as a notification. */
export function markRpcEnabled(socket: { rpcEnabled: boolean }): void {
  socket.rpcEnabled = true
}

export function isRpcEnabled(socket: { rpcEnabled?: boolean }): boolean {
  return socket.rpcEnabled === true
}
