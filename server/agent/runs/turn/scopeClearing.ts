import { withTimeout } from '../../../base/async/withTimeout.ts'
import { AppError } from '../../../base/errors.ts'
import type { SpawnedProcess } from '../../live/agentSdk.ts'
import type { Live } from '../../live/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { ActiveRuns, Caller } from './activeRuns.ts'
import type { InterruptedRuns } from './completion/interruptedRuns.ts'
import type { LiveTurns } from './dispatch/liveTurns.ts'
import type { OpenRun } from './openRun.ts'

/** What is about to be deleted: a workspace, or one conversation of a user in it. */
export interface RunScope {
  projectName: string
  /** Any id of the conversation. */
  conversation?: { id: string; userId: Caller }
}

/** Makes sure that nobody writes any more what is being deleted. */
export interface ScopeClearing {
  /** Lets no run begin there until the answer is called. */
  barRuns(scope: RunScope): () => void
  /** Whether no run may begin in the conversation, because it or its workspace is being deleted. */
  isBarred(projectName: string, conversationId: string): boolean
  /** Ends everything that is at work there. Fails when something can't be ended; then nothing may be deleted. */
  clearRuns(scope: RunScope): Promise<void>
  /**
   * Settles when whatever is at work in a workspace has come to its end by itself; then nobody waits there for a next
   * turn any more.
   */
  untilAtRest(projectName: string): Promise<void>
}

export interface ClearingNeeds {
  live: Pick<Live, 'endAgentsOf' | 'sessionRuntimeRegistry' | 'untilGone'>
}

interface Parts
  extends Pick<ConversationRegistry, 'getConversationProject'>,
    Pick<InterruptedRuns, 'untilFinished'>,
    Pick<LiveTurns, 'closeLiveRuntimeForFailure'> {
  activeRuns: ActiveRuns
}

/** An agent that is deaf to the request to end is killed long before. */
const LIMIT_MS = 15_000

export function createScopeClearing(
  needs: ClearingNeeds,
  parts: Parts,
): ScopeClearing & { throwIfBarred(run: OpenRun): void } {
  const { activeRuns } = parts
  const barred = new Set<RunScope>()

  const isIn = (run: OpenRun, { projectName, conversation }: RunScope) =>
    run.projectName === projectName &&
    (!conversation || activeRuns.isOf(run, conversation.id, conversation.userId))

  /** Agents that wait for the next turn of a conversation. */
  function closeKept({ projectName, conversation }: RunScope): (SpawnedProcess | null)[] {
    const registry = needs.live.sessionRuntimeRegistry
    return registry.listForDiagnostics().map(({ providerConversationRef: ref }) => {
      const isMeant = conversation
        ? ref === conversation.id
        : parts.getConversationProject(ref)?.projectName === projectName
      if (!isMeant) return null
      const process = registry.peek(ref)?.process ?? null
      registry.closeEntry(ref, 'deleted')
      return process
    })
  }

  /** Anybody may name an id; what is at work under it goes on for its own user. */
  function isOfAnother({ conversation }: RunScope): boolean {
    const owner = conversation && parts.getConversationProject(conversation.id)?.userId
    return owner !== undefined && activeRuns.isOfAnother(owner, conversation?.userId ?? 'default')
  }

  const processesOf = (runs: readonly OpenRun[]) =>
    runs.flatMap(({ handle, live }) => [handle.process, live.runtime?.process ?? null])

  /** Those that have a turn, or wait for the next one of their conversation. */
  function listAtWork(): (SpawnedProcess | null)[] {
    const registry = needs.live.sessionRuntimeRegistry
    const kept = registry.listForDiagnostics().map(({ providerConversationRef: ref }) => registry.peek(ref))
    return [...processesOf(activeRuns.unfinished()), ...kept.map((runtime) => runtime?.process ?? null)]
  }

  async function clear(scope: RunScope): Promise<void> {
    if (isOfAnother(scope)) return
    const runs = activeRuns.unfinished().filter((run) => isIn(run, scope))
    const processes = processesOf(runs)
    for (const run of runs) {
      run.isForgotten = true
      void run.handle.abort()
      parts.closeLiveRuntimeForFailure(run, 'deleted')
    }
    processes.push(...closeKept(scope))
    await Promise.all(processes.map((process) => process && needs.live.untilGone(process)))
    await Promise.all(runs.map((run) => run.finished.promise))
    await parts.untilFinished(scope.projectName)
    // Some work for no run: they wait for one, or look for a title.
    await needs.live.endAgentsOf(scope.projectName, scope.conversation?.id, listAtWork())
  }

  async function untilAtRest(projectName: string): Promise<void> {
    const atWork = () => activeRuns.unfinished().filter((run) => isIn(run, { projectName }))
    for (let runs = atWork(); runs.length > 0; runs = atWork()) {
      await Promise.all(runs.map((run) => run.finished.promise))
    }
    await clear({ projectName })
  }

  return {
    barRuns(scope) {
      barred.add(scope)
      return () => void barred.delete(scope)
    },

    isBarred: (projectName, id) =>
      [...barred].some(
        (scope) => scope.projectName === projectName && (!scope.conversation || scope.conversation.id === id),
      ),

    untilAtRest,

    clearRuns: (scope) =>
      withTimeout(clear(scope), LIMIT_MS, {
        code: 'STILL_AT_WORK',
        message: '这里的任务还没有停下来，暂时不能删除。请稍后再试。',
      }),

    throwIfBarred(run) {
      if (![...barred].some((scope) => isIn(run, scope))) return
      throw new AppError('BEING_DELETED', '这里正在删除，不能开始新的任务。', { statusCode: 409 })
    },
  }
}
