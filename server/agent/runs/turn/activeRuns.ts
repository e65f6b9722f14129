import type { ConversationRegistry } from '../request/conversations/conversationRegistry.ts'
import type { OpenRun } from './openRun.ts'

/** Whose run it has to be; without a user the host itself asks. */
export type Caller = string | number | null | undefined

/**
 * The runs that are under way. A running and a waiting turn of one conversation have ids in common, so that
 * everything about a run is kept with the run itself.
 */
export interface ActiveRuns {
  add(run: OpenRun): void
  remove(run: OpenRun): void
  /** In the order in which they began. */
  list(): readonly OpenRun[]
  /** Those of a conversation, by any of its ids, the running one first. */
  of(id: string, userId?: Caller): OpenRun[]
  /** From its protection point before to the one after, a run may be writing into its workspace. */
  trackSnapshotRun(run: OpenRun): void
  untrackSnapshotRun(run: OpenRun): void
  /** Whether another conversation does so in the same workspace now. */
  hasConcurrentSnapshotRun(run: OpenRun): boolean
}

export function createActiveRuns({
  getProviderConversationRef,
}: Pick<ConversationRegistry, 'getProviderConversationRef'>): ActiveRuns {
  const runs = new Set<OpenRun>()
  const snapshotRuns = new Set<OpenRun>()
  return {
    add: (run) => void runs.add(run),
    remove: (run) => void runs.delete(run),
    list: () => [...runs],
    of(id, userId) {
      const ids = [id, getProviderConversationRef(id)?.providerConversationRef]
      const isTheirs = (run: OpenRun) =>
        userId === undefined || userId === null || run.userId === String(userId)
      return [...runs].filter(
        (run) => isTheirs(run) && ids.some((each) => each && run.handle.aliases.has(each)),
      )
    },
    trackSnapshotRun: (run) => void snapshotRuns.add(run),
    untrackSnapshotRun: (run) => void snapshotRuns.delete(run),
    hasConcurrentSnapshotRun: ({ projectName, conversationId }) =>
      [...snapshotRuns].some(
        (other) => other.projectName === projectName && other.conversationId !== conversationId,
      ),
  }
}
