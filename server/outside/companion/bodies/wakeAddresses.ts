import { refusal } from '../refusal.ts'
import type { WakeRelay } from '../telling/wakeRelay.ts'
import type { BodyRecord, BodyRegistry } from './registry.ts'

interface Parts {
  registry: Pick<BodyRegistry, 'setWake'>
  relay: Pick<WakeRelay, 'forget' | 'register'>
  /** How an owner can be reached is part of their "now". */
  scheduleNow(ownerUserId: string): void
}

/** Under which address a phone can be woken is known to the cloud alone; here stands only that it can be. */
export function createWakeAddresses({ registry, relay, scheduleNow }: Parts) {
  return {
    async register(
      { bodyId, ownerUserId, effective }: BodyRecord,
      address: Parameters<WakeRelay['register']>[1],
    ): Promise<void> {
      if (effective.wake === 'none') throw refusal('capability_denied')
      const answer = await relay.register(bodyId, address)
      if (!answer.ok) throw refusal(answer.code)
      if (!registry.setWake(bodyId, address.platform)) {
        void relay.forget(bodyId)
        throw refusal('body_revoked')
      }
      scheduleNow(ownerUserId)
    },

    withdraw({ bodyId, ownerUserId }: BodyRecord): void {
      if (!registry.setWake(bodyId, null)) throw refusal('body_revoked')
      void relay.forget(bodyId)
      scheduleNow(ownerUserId)
    },
  }
}
