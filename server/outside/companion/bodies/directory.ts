/*
 * Gives an owner one list of bodies, the paired ones first and then those that need no pairing,
 * and lets each one's channel fill in `channelId` and `reachable`. Nothing is kept between calls,
 * so each call reads the registry and asks the channels anew.
 */
import type { Log } from '../../../base/log.ts'
import { type OwnersBody, reachOf, UNREGISTERED_BODIES } from './kinds.ts'
import type { BodyRegistry } from './registry.ts'

interface ChannelOfBody {
  id: string
  reachable(body: OwnersBody): boolean
}

/** All bodies of an owner, and how each can be told something. */
export function createBodyDirectory(
  registry: Pick<BodyRegistry, 'listOf'>,
  channelFor: (body: OwnersBody) => ChannelOfBody | null,
  log: Log,
) {
  function bodiesOf(ownerUserId: string): OwnersBody[] {
    return [...pairedBodiesOf(ownerUserId), ...UNREGISTERED_BODIES.map(unpaired)].map(withChannel)

    function unpaired(body: (typeof UNREGISTERED_BODIES)[number]): OwnersBody {
      return {
        ...body,
        ownerUserId,
        wakePlatform: null,
        lastSeenAt: null,
        registered: false,
        channelId: null,
        reachable: false,
      }
    }
  }

  function pairedBodiesOf(ownerUserId: string): OwnersBody[] {
    try {
      return registry
        .listOf(ownerUserId)
        .filter(({ state, effective }) => state === 'active' && Boolean(effective))
        .map(({ bodyId, kind, effective, wakePlatform, lastSeenAt }) => ({
          bodyId,
          ownerUserId,
          kind,
          effective,
          wakePlatform,
          lastSeenAt,
          registered: true,
          channelId: null,
          reachable: false,
        }))
    } catch (error) {
      log.warn('[Touchpoints] list bodies failed:', error)
      // The unregistered bodies still follow, so after a failed read `reachOf` can answer 'mail'
      // or 'none' but not 'body', which needs a registered one.
      return []
    }
  }

  function withChannel(body: OwnersBody): OwnersBody {
    const channel = channelFor(body)
    if (!channel) return body
    let reachable = false
    try {
      reachable = channel.reachable(body)
    } catch {
      // Who can't say whether it reaches somebody doesn't.
    }
    // The channel's id is set even when its check threw, so a body with an unreachable channel
    // still differs from one without a channel, whose `channelId` stays null.
    return { ...body, channelId: channel.id, reachable }
  }

  return { bodiesOf, reachOf: (ownerUserId: string) => reachOf(bodiesOf(ownerUserId)) }
}
