import { setImmediate as immediate } from 'node:timers/promises'
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Live, LiveSessions } from '../../live/index.ts'
import type { ActiveRuns } from './activeRuns.ts'
import { createLiveSessionBusyError, runAborted } from './errors.ts'
import type { OpenRun, Turn } from './openRun.ts'
import type { RunReports } from './runReports.ts'

export interface TurnQueueNeeds {
  live: Pick<Live, 'sessionRuntimeRegistry'>
}

/** A run's place among the turns of its conversation. */
export interface QueuePlace {
  /** Fails at once when there is no place. */
  hasPlace(): Promise<void>
  /** Settles when the turn before has done with the workspace. */
  isReached(limitMs: number): Promise<void>
}

/** Has to be called before a run first waits for anything, so that turns keep the order of their messages. */
export type EnterQueue = (run: OpenRun) => QueuePlace

export function createEnterQueue(
  needs: TurnQueueNeeds,
  { activeRuns, reports }: { activeRuns: ActiveRuns; reports: RunReports },
): EnterQueue {
  function tellWait(run: OpenRun): void {
    const [before] = activeRuns.of(run.conversationId).filter((other) => other !== run)
    // It has told its end, and only fixes what it has left in the workspace.
    if (!before) return
    const { runtime } = before.live
    if (runtime?.hasHostActivity && !runtime.hasActiveTurn) tellBackgroundWait(reports, run)
    else reports.emitPrepStatus(run, '上一条消息还在处理，正在排队…', 'queued_turn')
  }

  return (run) => {
    const { handle, protection } = run
    let isWaiting = false
    const claim = needs.live.sessionRuntimeRegistry.claimInputCapture(
      placeNames(run),
      protection.runPostCaptureSettled,
      {
        signal: handle.abortController.signal,
        onWait() {
          isWaiting = true
        },
      },
    )
    const passed = claim.finally(() => {
      isWaiting = false
    })
    const check = ({ reason }: Awaited<typeof claim>) => {
      if (reason === 'aborted') throw runAborted()
      if (reason) throw createLiveSessionBusyError(reason)
    }
    return {
      async hasPlace() {
        const decided = await Promise.race([passed, immediate(null)])
        if (decided) check(decided)
      },
      async isReached(limitMs) {
        // Until now there was enough to do.
        if (isWaiting) tellWait(run)
        check(await withTimeout(passed, limitMs).catch(() => ({ ok: false, reason: 'timeout' as const })))
      },
    }
  }
}

/** Two people's pages may have made up the same name for a new conversation. */
const placeNames = ({ handle, userId }: OpenRun): string[] =>
  [...handle.aliases].map((id) => (isTemporarySessionId(id) ? `${id} of ${userId}` : id))

export const tellBackgroundWait = ({ emitPrepStatus }: RunReports, run: OpenRun): void =>
  emitPrepStatus(run, '后台任务仍在进行，这条消息会在它们完成后处理…', 'queued_behind_background')

export interface JoinNeeds {
  live: { sessionRuntimeRegistry: Pick<LiveSessions<Turn>['sessionRuntimeRegistry'], 'trackInputCapture'> }
}

export interface JoiningConversations {
  /**
   * Lets a run go on in the session of the one that begins the conversation. Whoever is quick says more before the agent
   * has named that session, and their page can't ask for it.
   */
  joinConversation(run: OpenRun, beginner: OpenRun): Promise<void>
  /** The same for a turn that has waited behind one that cleared the conversation, or had to begin it anew. */
  followTurnBefore(turn: Turn, before: OpenRun | undefined): void
}

export function createJoiningConversations(
  needs: JoinNeeds,
  { tellPage }: Pick<RunReports, 'tellPage'>,
): JoiningConversations {
  function goOnIn(run: OpenRun, sessionId: string): void {
    const { request, handle, protection, runtime30 } = run
    const session = {
      providerConversationRef: sessionId,
      sessionId,
      resume: true,
      resumeMode: 'resume_by_id',
    }
    Object.assign(request, session)
    run.sessionId = sessionId
    runtime30.telemetry.meta.providerConversationRef = sessionId
    handle.addAlias(sessionId)
    // The page's next message names the session, and nothing else.
    needs.live.sessionRuntimeRegistry.trackInputCapture(sessionId, protection.runPostCaptureSettled)
  }

  return {
    async joinConversation(run, beginner) {
      if (run.sessionId) return
      if (!beginner.sessionId) {
        await Promise.race([beginner.sessionNamed.promise, beginner.protection.runPostCaptureSettled])
      }
      if (beginner.sessionId) goOnIn(run, beginner.sessionId)
    },

    followTurnBefore(turn, before) {
      const sessionId = before?.sessionId
      const { sessionId: asked } = turn
      if (!asked || !sessionId || sessionId === asked || before.request.providerConversationRef !== asked)
        return
      // What was said before it stays a conversation of its own.
      turn.handle.aliases.delete(asked)
      turn.conversationId = sessionId
      goOnIn(turn, sessionId)
      turn.built.options.resume = sessionId
      turn.built.turnRef.providerConversationRef = sessionId
      tellPage(turn, {
        type: 'conversation.updated',
        conversationId: sessionId,
        providerConversationRef: sessionId,
        originalProviderConversationRef: asked,
        isResumed: true,
        isNewSessionFromResume: true,
      })
      turn.marks.sessionCreatedSent = true
    },
  }
}
