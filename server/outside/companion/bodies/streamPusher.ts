/*
 * Sends an owner's open streams a greeting first and then only what is new to them. Each stream
 * carries its own memory: the fingerprint of the last `now` it was sent and the last sequence
 * number it was told. `greet` sets both, and `push` compares against them.
 */
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { BodyStream, BodyStreams } from '../telling/bodyStreams.ts'
import { canReadContent } from './gate.ts'
import type { BodyViews } from './views/index.ts'

/** Tells the open streams of an owner what has changed. */
export function createStreamPusher(
  streams: Pick<BodyStreams, 'send' | 'streamsOf'>,
  views: Pick<BodyViews, 'epoch' | 'maxSeqOf' | 'now'>,
  log: Log,
) {
  function pushNow(stream: BodyStream): void {
    const now = views.now(stream)
    // `asOf` is blanked, so that a mere difference in that field doesn't count as a change.
    const fingerprint = JSON.stringify({ ...now, asOf: null })
    if (fingerprint === stream.lastNowFp) return
    stream.lastNowFp = fingerprint
    streams.send(stream, 'now', now)
  }

  return {
    /** For a stream that has just been opened. It stays, whatever goes wrong here: a later change tells the same. */
    greet(stream: BodyStream, protocol: number): void {
      try {
        stream.lastSeq = views.maxSeqOf(stream.ownerUserId)
        const serverTime = new Date().toISOString()
        const hello = { protocol, epoch: views.epoch(), seq: stream.lastSeq, serverTime }
        streams.send(stream, 'hello', hello)
        pushNow(stream)
      } catch (error) {
        log.warn('[Touchpoints] stream hello failed:', messageOf(error))
      }
    },

    push(ownerUserId: string): void {
      const listening = streams.streamsOf(ownerUserId)
      if (listening.length === 0) return
      const seq = views.maxSeqOf(ownerUserId)
      for (const stream of listening) {
        // Caught for each stream, so that one failure doesn't keep the others from hearing.
        try {
          pushNow(stream)
          // `now` goes to every stream, `changed` only to those that may read content. After 7 was
          // told, another 7 is skipped and 8 is sent.
          if (!canReadContent(stream.effective) || seq <= (stream.lastSeq ?? 0)) continue
          stream.lastSeq = seq
          streams.send(stream, 'changed', { seq })
        } catch (error) {
          log.warn('[Touchpoints] stream push failed:', messageOf(error))
        }
      }
    },
  }
}
