import { STREAM_PING_SEC } from '../../../../contracts/body/bodyProtocol.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { EffectiveDeclaration } from '../bodies/kinds.ts'

/** Where one body listens. */
interface Listener {
  bodyId: string
  ownerUserId: string
  effective: EffectiveDeclaration
  /** Writes one event; throws when the connection is gone. */
  send(event: string, data: object): void
  end(): void
}

export interface BodyStream extends Listener {
  attachedAt: number
  /** The highest number of which it was told. */
  lastSeq: number | null
  /** Of the last "now" that it was sent. */
  lastNowFp: string | null
}

/** The open connections of paired bodies, one each. */
export interface BodyStreams {
  /** Takes the place of the body's earlier stream. The answer detaches this one, and never its successor. */
  attach(listener: Listener): { stream: BodyStream; detach(): void }
  isStreaming(bodyId: string): boolean
  streamOf(bodyId: string): BodyStream | null
  streamsOf(ownerUserId: string): BodyStream[]
  /** False when nobody hears it any more; the stream is detached then. */
  send(stream: BodyStream, event: string, data: object): boolean
  /** For a body that was revoked, or whose token has ended. */
  close(bodyId: string): boolean
  stop(): void
}

export function createBodyStreams(log: Log, now: () => number): BodyStreams {
  const streams = new Map<string, BodyStream>()
  let ping: NodeJS.Timeout | undefined

  function detach(stream: BodyStream): void {
    if (streams.get(stream.bodyId) !== stream) return
    streams.delete(stream.bodyId)
    if (streams.size > 0) return
    clearInterval(ping)
    ping = undefined
  }

  function end(stream: BodyStream): void {
    detach(stream)
    try {
      stream.end()
    } catch {
      // The old connection is gone already.
    }
  }

  function send(stream: BodyStream, event: string, data: object): boolean {
    try {
      stream.send(event, data)
      return true
    } catch (error) {
      log.warn('[Touchpoints] stream write failed:', messageOf(error))
      detach(stream)
      return false
    }
  }

  function pingAll(): void {
    const t = new Date(now()).toISOString()
    for (const stream of [...streams.values()]) send(stream, 'ping', { t })
  }

  return {
    attach(listener) {
      const before = streams.get(listener.bodyId)
      if (before) end(before)
      const stream = { ...listener, attachedAt: now(), lastSeq: null, lastNowFp: null }
      streams.set(stream.bodyId, stream)
      ping ??= setInterval(pingAll, STREAM_PING_SEC * 1000).unref()
      return { stream, detach: () => detach(stream) }
    },
    isStreaming: (bodyId) => streams.has(bodyId),
    streamOf: (bodyId) => streams.get(bodyId) ?? null,
    streamsOf: (ownerUserId) => [...streams.values()].filter((stream) => stream.ownerUserId === ownerUserId),
    send,
    close(bodyId) {
      const stream = streams.get(bodyId)
      if (stream) end(stream)
      return stream !== undefined
    },
    stop() {
      for (const stream of [...streams.values()]) end(stream)
    },
  }
}
