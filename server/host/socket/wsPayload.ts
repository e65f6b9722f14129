import type { WebSocket } from 'ws'
import { isJsonObject, parseJson } from '../../base/jsonValues.ts'
import { createRpcNotification, isRpcEnabled, isRpcMessage } from './wsRpc.ts'

export type WsMessage = Record<string, unknown>

/** As much of a socket as sending takes. */
export type OutgoingSocket = Pick<WebSocket, 'OPEN' | 'readyState' | 'send'> & { rpcEnabled?: boolean }

/** A message on its way to any number of sockets. */
export interface WsFrame {
  message: WsMessage
  /** False when the socket is not open. */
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
      socket.send(bytesFor(socket), { binary: false })
      return true
    },
  }
}

/** True when it was sent; false when the socket is not open or there is nothing to send. */
export function sendWsPayload(socket: OutgoingSocket, payload: unknown): boolean {
  return createWsFrame(payload)?.sendTo(socket) ?? false
}

/** The same as an object in the shape of a socket, for whoever writes to one. */
export function createRpcProxy(socket: OutgoingSocket & Pick<WebSocket, 'CLOSED'>) {
  return {
    OPEN: socket.OPEN,
    CLOSED: socket.CLOSED,
    get readyState() {
      return socket.readyState
    },
    send: (payload: unknown) => sendWsPayload(socket, payload),
  }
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
