import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { RunCapabilities } from '../../request/channels/runCapabilities.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { HeldSessions } from './heldSession.ts'
import type { LiveTurns, Runtime } from './liveTurns.ts'
import type { OwnProcesses } from './ownProcess.ts'
import type { SpareSessions } from './spareSessions.ts'
import type { HandleMessage, TurnProcess } from './turnProcess.ts'

interface Parts extends Pick<RunCapabilities, 'getTakeoverRun'> {
  fitHeldSession: HeldSessions['fitHeldSession']
  claimSpare: SpareSessions['claimSpare']
  ownProcesses: OwnProcesses
  talkThrough: LiveTurns['talkThrough']
}

/**
 * Places a turn in the cheapest process that does the same as a new one: the conversation's own, one that waits for
 * a new conversation, or one that starts while the run still secures the workspace. The first is given reserved, and
 * is either used or ended.
 */
export type ChooseProcess = (turn: Turn, held: Runtime | null, handler: HandleMessage) => Promise<TurnProcess>

export function createChooseProcess(parts: Parts): ChooseProcess {
  const { fitHeldSession, claimSpare, ownProcesses, talkThrough } = parts
  return async (turn, held, handler) => {
    if (!mayLiveOn(turn, parts)) {
      // It would never hear of this turn, and its next one would leave it out.
      held?.close('other_process')
      return ownProcesses.startClosed(turn, handler)
    }
    const isNew = turn.latestProviderConversationRef === null
    const ready = held ? await fitHeldSession(turn, held) : isNew ? await claimSpare(turn) : null
    if (ready) return talkThrough(turn, ready, handler)

    const open = ownProcesses.startSession(turn)
    let process: TurnProcess | null = null
    return {
      async send(prompt) {
        process ??= talkThrough(turn, await open(), handler)
        return process.send(prompt)
      },
    }
  }
}

/** What outsiders drive, and what the assistant does in a room, gets a process that is gone afterwards. */
export const mayLiveOn = ({ request, runtime30 }: OpenRun, rights: Pick<RunCapabilities, 'getTakeoverRun'>) =>
  !isUntrustedExternalChannel(request) && runtime30.channel !== 'email' && !rights.getTakeoverRun(request)
