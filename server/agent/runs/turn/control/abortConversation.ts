/*
 * Stops the running turn of a conversation, gently where it can. The live process is first asked
 * to interrupt the reply or all its work, and it stays for later messages if that succeeds. If no
 * fitting live turn is found, or the stop fails, the run itself is aborted, its pending requests
 * are cleared and its runtime is closed. The caller gets false when there is no run, or when only
 * the reply was to be stopped and it is already over.
 */
import type { Log } from '../../../../base/log.ts'
import type { Decisions } from '../../decisions/index.ts'
import type { AgentEngineAdapter } from '../../request/engine/engineAdapter.ts'
import { FORCE_KILL_DELAY_MS } from '../../request/engine/escalateChildTermination.ts'
import type { ActiveRuns, Caller } from '../activeRuns.ts'
import type { LiveTurns, Runtime } from '../dispatch/liveTurns.ts'
import type { OpenRun } from '../openRun.ts'
import type { LocateLiveRuntimeWithActiveTurn } from './locateLiveTurn.ts'

interface Parts
  extends Pick<Decisions, 'clearPendingRequestsForConversation'>,
    Pick<LiveTurns, 'closeLiveRuntimeForFailure'> {
  activeRuns: ActiveRuns
  locate: LocateLiveRuntimeWithActiveTurn
}

/** "handled": the turn has been stopped and its process is as good as before. */
type LiveStop =
  | { handled: true; retained: true; mode: 'reply'; backgroundTaskCount: number }
  | { handled: true; retained: true; mode: 'all'; stoppedTasks: number }
  | { handled: false; reason: string }

export function createAbortConversation(
  log: Log,
  { activeRuns, locate, clearPendingRequestsForConversation, closeLiveRuntimeForFailure }: Parts,
): AgentEngineAdapter['abortConversation'] {
  const limits = { timeoutMs: FORCE_KILL_DELAY_MS }

  async function stopReply(run: OpenRun, runtime: Runtime): Promise<LiveStop> {
    run.handle.markAborted()
    clearPendingRequestsForConversation(run.conversationId)
    const { ok, reason } = await runtime.interruptCurrentTurn(limits)
    if (ok) {
      const backgroundTaskCount = runtime.backgroundTasks().length
      return { handled: true, retained: true, mode: 'reply', backgroundTaskCount }
    }
    log.warn('[AgentDiag] live session reply-only interrupt failed', { reason })
    // This isn't the end of the stop: an unhandled result sends the caller on to abort the run and
    // close its runtime, even though only the reply was meant.
    return { handled: false, reason: reason ?? 'unknown' }
  }

  async function stopAll(run: OpenRun, runtime: Runtime): Promise<LiveStop> {
    const { conversationId, latestProviderConversationRef: sessionId } = run
    // Before the first wait: the turn may end while it is being stopped.
    run.handle.markAborted()
    clearPendingRequestsForConversation(conversationId)
    const { closed, stopped, interrupted, reason: unconfirmed } = await runtime.stopAllWork(limits)
    const facts = { conversationId, sessionId, turnCount: runtime.turnCount }
    // A missing interrupt result counts as success, since undefined !== false. Only a closed
    // process or an explicit ok of false leads to the close below.
    if (!closed && interrupted?.ok !== false) {
      const stoppedTasks = stopped.length
      log.info('[AgentDiag] live session work stopped, runtime retained', { ...facts, stoppedTasks })
      return { handled: true, retained: true, mode: 'all', stoppedTasks }
    }
    // With neither reason given, the runtime is closed as "abort_unconfirmed".
    const reason = interrupted?.reason ?? unconfirmed ?? 'unconfirmed'
    log.warn('[AgentDiag] live session stop degraded to close', { ...facts, reason, closed })
    runtime.close(`abort_${reason}`)
    return { handled: false, reason }
  }

  async function abortLiveSessionTurn(
    conversationId: string,
    { mode, userId }: { mode: 'all' | 'reply'; userId: Caller },
  ): Promise<LiveStop> {
    const isReplyOnly = mode === 'reply'
    // A reply can be interrupted in a new process that only its run knows. A full stop also finds
    // a turn that has replied and waits for background work, but only in a registered process;
    // otherwise the run is aborted below.
    const which = isReplyOnly ? { includeHostTurn: true } : { includeBackgroundWait: true }
    const { run, runtime, reason } = locate(conversationId, { userId, ...which })
    if (!runtime) return { handled: false, reason }
    return isReplyOnly ? stopReply(run, runtime) : stopAll(run, runtime)
  }

  return async (conversationId, { mode = 'all', userId } = {}) => {
    // A turn that waits behind the running one is another message, which its user hasn't taken back.
    const [run] = activeRuns.of(conversationId, userId)
    if (!run || (mode === 'reply' && hasReplied(run))) return false
    const { handled } = await abortLiveSessionTurn(conversationId, { mode, userId })
    if (handled) return true
    // Not awaited, so the two steps below follow at once. The requests are cleared here too,
    // because no stop function ran if no live turn was located.
    void run.handle.abort()
    clearPendingRequestsForConversation(run.conversationId)
    closeLiveRuntimeForFailure(run, 'aborted')
    return true
  }
}

/** What still goes on is its work in the background, which outlives a stop of the reply. */
const hasReplied = ({ live: { runtime } }: OpenRun) =>
  runtime?.hasHostActivity === true && !runtime.hasActiveTurn && !runtime.autonomousActive
