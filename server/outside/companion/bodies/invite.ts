import type { Log } from '../../../base/log.ts'
import type { CompanionStore } from '../store/index.ts'
import type { BodyRegistry } from './registry.ts'

const INVITE_MAX = 3

/** The invitation to install the phone app: three times in all, and never to somebody who has it. */
export function createInvite(
  { inTransaction, readMeta, writeMeta }: CompanionStore,
  registry: Pick<BodyRegistry, 'hasDirectBody'>,
  /** Phones come in by a sign-in with the organisation's cloud. */
  hasCloud: boolean,
  log: Log,
) {
  const keyOf = (ownerUserId: string) => `invite_shown:${ownerUserId}`
  const shownOf = (ownerUserId: string) => Number(readMeta(keyOf(ownerUserId)) ?? 0)

  return {
    shownOf,

    eligible(ownerUserId: string): boolean {
      try {
        return hasCloud && shownOf(ownerUserId) < INVITE_MAX && !registry.hasDirectBody(ownerUserId)
      } catch (error) {
        log.warn('[Touchpoints] invite check failed:', error)
        return false
      }
    },

    /** How often it has been shown now. */
    markShown: (ownerUserId: string): number =>
      inTransaction(() => {
        const shown = Math.min(shownOf(ownerUserId) + 1, INVITE_MAX)
        writeMeta(keyOf(ownerUserId), String(shown))
        return shown
      }),
  }
}
