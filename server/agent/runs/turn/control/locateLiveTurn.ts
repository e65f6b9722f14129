import type { LiveSessions } from '../../../live/sessions/index.ts'
import type { ActiveRuns, Caller } from '../activeRuns.ts'
import type { Runtime } from '../dispatch/liveTurns.ts'
import type { OpenRun, Turn } from '../openRun.ts'

export interface LocateNeeds {
  live: { sessionRuntimeRegistry: Pick<LiveSessions<Turn>['sessionRuntimeRegistry'], 'peekLive'> }
}

export type LiveTurnLocation =
  | { run: OpenRun; runtime: Runtime; reason: null }
  | { run: null; runtime: null; reason: 'no_live_session' | 'no_active_live_turn' }

interface Which {
  userId?: Caller
  /** Also a turn whose process is new, and which nobody but its run knows. */
  includeHostTurn?: boolean
  /** Also one that has replied and waits for its work in the background. */
  includeBackgroundWait?: boolean
}

/** Finds the turn of a conversation that runs in a live session, by any of the conversation's ids. */
export type LocateLiveRuntimeWithActiveTurn = (conversationId: string, which?: Which) => LiveTurnLocation

export function createLocateLiveTurn(
  needs: LocateNeeds,
  activeRuns: ActiveRuns,
): LocateLiveRuntimeWithActiveTurn {
  const isKept = ({ live, latestProviderConversationRef: ref }: OpenRun) =>
    needs.live.sessionRuntimeRegistry.peekLive(ref) === live.runtime

  return (conversationId, { userId, includeHostTurn = false, includeBackgroundWait = false } = {}) => {
    const runs = activeRuns.of(conversationId, userId)
    for (const run of runs) {
      const { runtime } = run.live
      if (!runtime || runtime.isClosed() || !(includeHostTurn || isKept(run))) continue
      if (runtime.hasActiveTurn || (includeBackgroundWait && runtime.hasHostActivity)) {
        return { run, runtime, reason: null }
      }
    }
    const reason = runs.some(({ live }) => live.runtime) ? 'no_active_live_turn' : 'no_live_session'
    return { run: null, runtime: null, reason }
  }
}
