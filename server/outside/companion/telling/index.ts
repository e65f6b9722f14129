/*
 * Wires the parts that tell an owner about an item into one object sharing one store and one
 * clock. Presence and the open streams feed the direct channel, the channels feed the outbox, and
 * the owner notifier prompts the outbox to run. Building it sends nothing: the caller runs
 * `recover` before the first `tick`, since `recover` would count a notice still in flight as sent.
 */
import type { Environment } from '../../../base/environment.ts'
import type { OwnersBody } from '../bodies/kinds.ts'
import type { CompanionStore } from '../store/index.ts'
import { createBodyStreams } from './bodyStreams.ts'
import { createChannels } from './channel.ts'
import { createDirectChannel } from './directChannel.ts'
import { createMailChannel, type Invitation, type MailChannelNeeds } from './mailChannel.ts'
import { createOutbox, type OutboxParts } from './outbox.ts'
import { createOwnerNotify, type OwnerNotifyParts } from './ownerNotify.ts'
import { createPresence, type PresenceParts } from './presence.ts'
import { createWakeRelay, type WakeRelayParts } from './wakeRelay.ts'

export type TellingNeeds = MailChannelNeeds

interface Parts
  extends Omit<PresenceParts, 'now'>,
    Omit<WakeRelayParts, 'now'>,
    Pick<OutboxParts, 'badgeOf' | 'beforeDeliver' | 'lineFor' | 'quietHours' | 'readPromise'>,
    Pick<OwnerNotifyParts, 'decisionClock'> {
  store: CompanionStore
  invitation: Invitation
  /** All bodies of an owner, reachable or not. Asked once everything is there. */
  bodiesOf(ownerUserId: string): OwnersBody[]
  now(): number
}

export type Telling = ReturnType<typeof createTelling>

/** Who has to know is told once, at the right place and hour. */
export function createTelling(env: Environment, needs: TellingNeeds, parts: Parts) {
  const { log } = env
  const presence = createPresence(parts)
  const streams = createBodyStreams(log, parts.now)
  const wake = createWakeRelay(log, parts)
  // The two differ in `access`, so their order decides nothing: a body with `managed` access never
  // gets the direct channel.
  const channels = createChannels([
    createDirectChannel({ streams, wake, bodyPresenceOf: presence.bodyPresenceOf }),
    createMailChannel(env, needs, parts.invitation),
  ])
  const { presenceOf } = presence
  const outbox = createOutbox(log, { ...parts, presenceOf, channels })
  // This `wake` starts an outbox pass, not the relay above. Nobody awaits it: a failing pass is
  // caught inside the outbox, and a call during a running pass makes another follow.
  const ownerNotify = createOwnerNotify(log, { ...parts, presenceOf, wake: () => void outbox.tick() })
  return { presence, streams, wake, channels, outbox, ownerNotify }
}
