import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { ownEarlierEpochs } from '../../host/identity/epochIdentity.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Work, WorkStore } from './store/index.ts'

export interface ReturnedMemberNeeds {
  identity: Pick<Identity, 'currentEpoch'>
  assistant: {
    /** When the user has seen how a work has ended, and wanted to hear no more of it. */
    followupClosedAt(work: { localEpoch: string; workId: string }): string | null
  }
}

/**
 * A member who changes the organisation leaves works behind, which end meanwhile or wait. Once they are back, these are
 * theirs again: what has ended is told, what waits goes on with what it has waited for, and where a hand-off waits for
 * their yes, they can give it. Nobody else ever gets them.
 */
export function createTakeBackWorks(
  { log }: Pick<Environment, 'log'>,
  needs: ReturnedMemberNeeds,
  { store }: { store: WorkStore },
): () => void {
  /** In whichever epoch they have seen it: a member may come back more than once. */
  function isKnownToUser({ workId, finishedAt }: Work, epochs: readonly string[]): boolean {
    if (!finishedAt) return false
    try {
      const seenAt = epochs.map((localEpoch) => needs.assistant.followupClosedAt({ localEpoch, workId }))
      return seenAt.some((at) => at !== null && at >= finishedAt)
    } catch (error) {
      log.warn('[ContinuousWork] told once more, perhaps:', workId, messageOf(error))
      return false
    }
  }

  return function takeBackWorks() {
    const epoch = needs.identity.currentEpoch()
    const earlier = epoch ? ownEarlierEpochs(epoch) : []
    if (!epoch || earlier.length === 0) return
    const left = store.listWorksLeftInEpochsForHost(earlier, epoch.localEpoch)
    if (left.length > 0) {
      const works = left.map((work) => ({ workId: work.workId, tellAnew: !isKnownToUser(work, earlier) }))
      store.moveToEpoch(epoch.localEpoch, works)
    }
    store.takeOverHandoffDrafts(earlier, epoch.localEpoch)
  }
}
