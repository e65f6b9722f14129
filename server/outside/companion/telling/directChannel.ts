import type { BodyStreams } from './bodyStreams.ts'
import type { Channel, NoticeResult } from './channel.ts'
import type { WakeRelay } from './wakeRelay.ts'

/** Reports after which an open connection may reach nobody: phones keep those of sleeping apps. */
const LEFT_STATES = ['background', 'vacant']

interface Parts {
  streams: Pick<BodyStreams, 'send' | 'streamOf'>
  wake: Pick<WakeRelay, 'canWake' | 'send'>
  /** What the body has said last of whoever is in front of it. */
  bodyPresenceOf(body: { bodyId: string; ownerUserId: string }): { state: string; at: number } | null
}

/** Tells a paired body that there is something to fetch: on its open stream, or by waking it through the cloud. */
export function createDirectChannel({ streams, wake, bodyPresenceOf }: Parts): Channel {
  return {
    id: 'direct',
    access: 'direct',
    // The workbench runs in this process, and shows everything by itself.
    serves: ({ effective }) => !effective.homeBase,
    reachable: (body) => streams.streamOf(body.bodyId) !== null || wake.canWake(body),

    async deliver({ body, seq, envelope }): Promise<NoticeResult> {
      const stream = streams.streamOf(body.bodyId)
      const tellStream = (): NoticeResult | null => {
        if (!stream || !streams.send(stream, 'changed', { seq })) return null
        stream.lastSeq = Math.max(stream.lastSeq ?? 0, seq)
        return { ok: true, ref: `stream:${envelope.deliveryId}` }
      }
      const last = bodyPresenceOf(body)
      const hasLeft = stream && last && LEFT_STATES.includes(last.state) && last.at >= stream.attachedAt
      const told = hasLeft ? null : tellStream()
      if (told) return told
      if (wake.canWake(body)) return wake.send(envelope)
      // An app in the background asks for news by itself when it comes back.
      const toldLater = hasLeft ? tellStream() : null
      const reason = stream ? 'stream_write_failed' : 'not_streaming'
      return toldLater ?? { ok: false, retryable: true, reason }
    },
  }
}
