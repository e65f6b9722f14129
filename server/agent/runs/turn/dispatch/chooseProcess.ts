import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { RunCapabilities } from '../../request/channels/runCapabilities.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { TakeHeldSession } from './heldSession.ts'
import type { LiveTurns } from './liveTurns.ts'
import type { OwnProcesses } from './ownProcess.ts'
import type { SpareSessions } from './spareSessions.ts'
import type { HandleMessage, TurnProcess } from './turnProcess.ts'

interface Parts extends Pick<RunCapabilities, 'getTakeoverRun'> {
  takeHeldSession: TakeHeldSession
  claimSpare: SpareSessions['claimSpare']
  ownProcesses: OwnProcesses
  talkThrough: LiveTurns['talkThrough']
}

/**
 * Places a turn in the cheapest process that does the same as a new one: the conversation's own, one that waits for
 * a new conversation, or one that starts while the run still secures the workspace.
 */
export type ChooseProcess = (turn: Turn, handler: HandleMessage) => Promise<TurnProcess>

export function createChooseProcess(parts: Parts): ChooseProcess {
  const { takeHeldSession, claimSpare, ownProcesses, talkThrough } = parts
  return async (turn, handler) => {
    if (!mayLiveOn(turn, parts)) return ownProcesses.startClosed(turn, handler)
    const isNew = turn.latestProviderConversationRef === null
    const ready = isNew ? await claimSpare(turn) : await takeHeldSession(turn)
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
