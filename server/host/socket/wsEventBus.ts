import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { withTimeout } from '../../base/async/withTimeout.ts'
import { parseJson } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { redisAddress } from '../../base/installation/redisAddress.ts'
import { createLogger } from '../../base/log.ts'
import { createWsFrame, isWsMessage, type WsFrame, type WsMessage } from './wsPayload.ts'

const CHANNEL = 'workspace:user-frames'
const CONNECTING_LIMIT_MS = 2000
const RETRY_MS = 500
const CLOSING_LIMIT_MS = 300

/** Carries what is sent to a user to the tabs that are connected to another server process. */
export interface WsEventBus {
  isEnabled(): boolean
  /** Starts to connect; the answer tells whether the bus is switched on at all. */
  initialize(deliver: (userId: number, frame: WsFrame) => void): boolean
  /** False while there is no connection: the message then stays in this process. */
  publish(userId: number, message: WsMessage): boolean
  close(): Promise<void>
}

interface StoreClient {
  isReady: boolean
  publish(channel: string, text: string): Promise<number>
  close(): Promise<void>
  destroy(): void
}

export function createWsEventBus(env: Environment): WsEventBus {
  const log = createLogger('WsEventBus', env.log)
  const sender = randomUUID()
  const closing = new AbortController()
  let client: StoreClient | undefined
  let isFailureKnown = false

  const isEnabled = () => env.variables.WS_EVENT_BUS_ENABLED === 'true'

  function report(error: unknown): void {
    if (isFailureKnown || closing.signal.aborted) return
    isFailureKnown = true
    log.warn('Redis unavailable:', messageOf(error))
  }

  /** One client a connection: the timer between the library's own retries would outlive a close. */
  async function stayConnected(receive: (text: string) => void): Promise<void> {
    const { createClient } = await import('@redis/client')
    while (!closing.signal.aborted) {
      const connection = createClient({
        // Where the session state is shared, too.
        url: redisAddress(env.variables),
        disableOfflineQueue: true,
        socket: { connectTimeout: CONNECTING_LIMIT_MS, reconnectStrategy: false },
      })
      client = connection
      const ended = new Promise((resolve) => connection.once('terminated', resolve).once('end', resolve))
      connection.on('error', report)
      try {
        await connection.connect()
        await connection.subscribe(CHANNEL, receive)
        isFailureKnown = false
        await ended
      } catch (error) {
        report(error)
      }
      connection.destroy()
      await pause(RETRY_MS, undefined, { signal: closing.signal }).catch(() => {})
    }
  }

  return {
    isEnabled,

    initialize(deliver) {
      if (!isEnabled()) return false
      stayConnected((text) => {
        // What this process has sent itself comes back too.
        if (text.startsWith(sender)) return
        const event = parseJson(text.slice(sender.length))
        if (!isWsMessage(event) || typeof event.userId !== 'number') return
        const frame = createWsFrame(event.message)
        if (frame) deliver(event.userId, frame)
      }).catch(report)
      return true
    },

    publish(userId, message) {
      if (closing.signal.aborted || !client?.isReady) return false
      client.publish(CHANNEL, sender + JSON.stringify({ userId, message })).catch(report)
      return true
    },

    async close() {
      closing.abort()
      // What was published a moment ago still goes out.
      if (client?.isReady) await withTimeout(client.close(), CLOSING_LIMIT_MS).catch(() => {})
      client?.destroy()
    },
  }
}
