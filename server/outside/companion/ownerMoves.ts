import type { ItemProjector } from './items/itemProjector.ts'
import type { Outbox } from './telling/outbox.ts'
import type { OwnerNotify } from './telling/ownerNotify.ts'
import type { PresenceState } from './telling/presence.ts'

/** What somebody has begun that long ago and leaves behind is looked at, too. */
const LOOK_BACK_MS = 24 * 3_600_000

interface Parts {
  ownerNotify: Pick<OwnerNotify, 'holdOpenDecisions' | 'markAway'>
  projector: Pick<ItemProjector, 'reconcile'>
  outbox: Pick<Outbox, 'tick'>
  now(): number
}

/** What begins and ends when an owner leaves their workbench or comes back. */
export function createOwnerMoves({ ownerNotify, projector, outbox, now }: Parts) {
  const iso = (offset = 0) => new Date(now() + offset).toISOString()
  /** What they have left running becomes theirs to hear of. */
  const takeIn = (ownerUserId: string) => projector.reconcile({ ownerUserId, sinceIso: iso(-LOOK_BACK_MS) })

  return {
    async onTransition(ownerUserId: string, from: PresenceState, to: PresenceState): Promise<void> {
      if (to !== 'present') ownerNotify.holdOpenDecisions(ownerUserId)
      const awayAt = from === 'present' ? iso() : null
      if (awayAt) ownerNotify.markAway(ownerUserId, awayAt)
      await takeIn(ownerUserId)
      if (awayAt) ownerNotify.markAway(ownerUserId, awayAt)
      await outbox.tick()
    },
    onGraceElapsed: (ownerUserId: string): Promise<unknown> => takeIn(ownerUserId),
  }
}
