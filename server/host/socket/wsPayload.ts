import type { WebSocket } from 'ws'
import { isRecord } from '../../../contracts/isRecord.ts'
import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'

export type WsMessage = Record<string, unknown>

/** As much of a socket as sending takes. */
export type OutgoingSocket = Pick<WebSocket, 'OPEN' | 'readyState' | 'send'> &
  Partial<Pick<WebSocket, 'bufferedAmount' | 'terminate'>> & { rpcEnabled?: boolean }

/** What a page has not taken yet stays in the server's memory. */
const MAX_WAITING_BYTES = 16 * 1024 * 1024

/** A message on its way to any number of sockets. */
export interface WsFrame {
  message: WsMessage
  /** False when the socket is not open, or has stopped reading long ago. */
  sendTo(socket: OutgoingSocket): boolean
}

/** Null when there is nothing to send. Each framing is put into bytes once, however many sockets get it. */
export function createWsFrame(payload: unknown): WsFrame | null {
  const message = normalizePayload(payload)
  if (!message) return null
  let plain: Buffer | undefined
  let notification: Buffer | undefined
  const bytesFor = (socket: OutgoingSocket) => {
    if (isRpcEnabled(socket) && !isRpcMessage(message)) {
      notification ??= toBytes(createRpcNotification(message))
      return notification
    }
    plain ??= toBytes(message)
    return plain
  }
  return {
    message,
    sendTo(socket) {
      if (socket.readyState !== socket.OPEN) return false
      if ((socket.bufferedAmount ?? 0) > MAX_WAITING_BYTES) {
        // Once it reads again it may come back, and is told what goes on.
        socket.terminate?.()
        return false
      }
      socket.send(bytesFor(socket), { binary: false })
      return true
    },
  }
}

/** True when it was sent; false when the socket is not open or there is nothing to send. */
export function sendWsPayload(socket: OutgoingSocket, payload: unknown): boolean {
  return createWsFrame(payload)?.sendTo(socket) ?? false
}

/** Senders hand over objects, their JSON text or plain output; pages get an object with a type. */
export function normalizePayload(payload: unknown): WsMessage | null {
  if (payload === undefined || payload === null) return null
  const value = payload instanceof Uint8Array ? new TextDecoder().decode(payload) : payload
  if (typeof value === 'string') {
    const parsed = parseJson(value)
    return isWsMessage(parsed) ? parsed : toOutput(parsed === undefined ? value : parsed)
  }
  return isWsMessage(value) ? value : toOutput(String(value))
}

export function isWsMessage(value: unknown): value is WsMessage {
  return isJsonObject(value)
}

const toOutput = (data: unknown) => ({ type: 'claude-output', data })

const toBytes = (message: object) => Buffer.from(JSON.stringify(message))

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
