import type { Environment } from '../../../base/environment.ts'
import { areNested } from '../../../base/files/pathInside.ts'
import { isOfAnotherUser } from '../../../base/installation/multiUserMode.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { RunPayload } from '../request/runRequest.ts'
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
  /** Also those that have told their end and still write down what came of them. */
  unfinished(): OpenRun[]
  isOf(run: OpenRun, id: string, userId?: Caller): boolean
  /** Whether what is at work for the one user is no business of the other. */
  isOfAnother(ownerId: string, userId: Caller): boolean
  /** Those of a conversation, by any of its ids, the running one first. */
  of(id: string, userId?: Caller): OpenRun[]
  /** The run that begins the conversation of a page which has no other name for it yet. */
  beginnerOf(request: Pick<RunPayload, 'clientSessionId' | 'projectName' | 'userId'>): OpenRun | null
  /** From its protection point before to the one after, a run may be writing into its workspace. */
  trackSnapshotRun(run: OpenRun): void
  untrackSnapshotRun(run: OpenRun): void
  /** Whether another conversation could write into the same workspace meanwhile, or into one within or around it. */
  hasConcurrentSnapshotRun(run: OpenRun): boolean
}

export function createActiveRuns(
  { variables }: Pick<Environment, 'variables'>,
  { getProviderConversationRef }: Pick<ConversationRegistry, 'getProviderConversationRef'>,
): ActiveRuns {
  const runs = new Set<OpenRun>()
  const finishing = new Set<OpenRun>()
  const snapshotRuns = new Set<OpenRun>()
  const accompaniedRuns = new WeakSet<OpenRun>()
  const isOfAnother = (ownerId: string, userId: Caller) => isOfAnotherUser(variables, ownerId, userId)
  const activeRuns: ActiveRuns = {
    add: (run) => void runs.add(run),
    remove(run) {
      runs.delete(run)
      finishing.add(run)
      void run.finished.promise.then(() => finishing.delete(run))
    },
    list: () => [...runs],
    unfinished: () => [...runs, ...finishing],
    isOfAnother,
    isOf(run, id, userId) {
      if (userId !== undefined && userId !== null && isOfAnother(run.userId, userId)) return false
      const ids = [id, getProviderConversationRef(id)?.providerConversationRef]
      return ids.some((each) => each && run.handle.aliases.has(each))
    },
    of: (id, userId) => [...runs].filter((run) => activeRuns.isOf(run, id, userId)),
    beginnerOf({ clientSessionId, projectName, userId }) {
      if (!clientSessionId) return null
      const [first] = activeRuns.of(clientSessionId, userId || 'default')
      return first && first.projectName === (projectName || null) ? first : null
    },
    trackSnapshotRun(run) {
      // The turns of one conversation never overlap.
      for (const other of snapshotRuns) {
        if (shareFiles(other, run)) accompaniedRuns.add(other).add(run)
      }
      snapshotRuns.add(run)
    },
    untrackSnapshotRun: (run) => void snapshotRuns.delete(run),
    hasConcurrentSnapshotRun: (run) => accompaniedRuns.has(run),
  }
  return activeRuns
}

function shareFiles(one: OpenRun, other: OpenRun): boolean {
  if (one.projectName === other.projectName) return true
  const [folder, otherFolder] = [one, other].map(({ request }) => request.projectPath ?? request.cwd)
  return Boolean(folder && otherFolder && areNested(folder, otherFolder))
}
