import { once } from 'node:events'
import WebSocket from 'ws'
import { PATIENCE_MS } from './patience.ts'

// biome-ignore lint/suspicious/noExplicitAny: tests look into frames of every type
export type Frame = Record<string, any>

/** A page's socket, as a test sees it: frames are kept in order and can be waited for. */
export interface ChatSocket {
  socket: WebSocket
  /** Every frame so far. */
  frames: Frame[]
  send(message: Frame): void
  /** The next frame of this type that no earlier call has taken, now or later. */
  next(type: string, matches?: (frame: Frame) => boolean, timeoutMs?: number): Promise<Frame>
  closed: Promise<{ code: number; reason: string }>
  close(): Promise<void>
}

export async function openChatSocket(
  address: string,
  query: Record<string, string> = {},
): Promise<ChatSocket> {
  const socket = new WebSocket(`${address}?${new URLSearchParams(query)}`)
  const frames: Frame[] = []
  const taken = new Set<Frame>()
  const waiting = new Set<() => void>()
  socket.on('message', (data) => {
    frames.push(JSON.parse(String(data)) as Frame)
    for (const look of [...waiting]) look()
  })
  const closed = new Promise<{ code: number; reason: string }>((resolve) =>
    socket.on('close', (code, reason) => resolve({ code, reason: String(reason) })),
  )
  await once(socket, 'open')

  return {
    socket,
    frames,
    closed,
    send: (message) => socket.send(JSON.stringify(message)),
    next: (type, matches = () => true, timeoutMs = PATIENCE_MS) =>
      new Promise((resolve, reject) => {
        const look = () => {
          const frame = frames.find((each) => each.type === type && !taken.has(each) && matches(each))
          if (!frame) return
          taken.add(frame)
          waiting.delete(look)
          clearTimeout(timer)
          resolve(frame)
        }
        const timer = setTimeout(() => {
          waiting.delete(look)
          const seen = frames.map((frame) => frame.type).join(', ')
          reject(new Error(`No "${type}" within ${timeoutMs} ms; there were: ${seen || 'no frames'}`))
        }, timeoutMs).unref()
        waiting.add(look)
        look()
      }),
    async close() {
      socket.close()
      await closed
    },
  }
}
