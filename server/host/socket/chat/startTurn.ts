import type { CommandSessionGuard } from '../../../agent/runs/guard/index.ts'
import type { RunResult } from '../../../agent/runs/request/engine/runOrchestrator.ts'
import type { MessageSink } from '../../../agent/runs/request/events/runEventSink.ts'
import type { RunPayload } from '../../../agent/runs/request/runRequest.ts'
import type { RuntimeUserContext } from '../../identity/runtimeUserContext.ts'
import type { AiUser } from '../../settings/aiConfiguration.ts'
import type { ChatSocket } from '../chatSocket.ts'
import type { Sockets } from '../index.ts'
import { commandRefused, emptyCommand } from './errors.ts'
import type { Command } from './pageMessages.ts'
import type { StartingTurns } from './startingTurns.ts'

/** What became of words that belong to a delegated work. */
interface RoutedCommand {
  route: string
  [about: string]: unknown
}

export type TurnResult = Pick<RunResult, 'status' | 'conversationId' | 'providerConversationRef'>

export interface StartTurnNeeds {
  runs: Pick<CommandSessionGuard, 'sanitizeCommandSessionOptions'> & {
    runCommand(request: RunPayload, sink: MessageSink): Promise<TurnResult>
  }
  identity: { buildRuntimeUserContext(user: ChatSocket['user']): RuntimeUserContext }
  settings: { ensureAgentRuntimeConfigured(user: AiUser): Promise<void> }
  sockets: Pick<Sockets, 'createClientWsProxy'>
  work: {
    /** Takes words that are meant for a delegated work; "pass" leaves them to the conversation. */
    routeExecutionSessionCommand(words: {
      sessionId: string | null
      userId: number
      text: string
      clientRequestId: string | null
    }): Promise<RoutedCommand>
    /** The receipt for the page. */
    workSupplementRecordedEvent(receipt: {
      routed: RoutedCommand
      sessionId: string | null
      projectName: string | null
      clientRequestId: string | null
    }): object
  }
}

/** Runs what a user has said to its end; null when the words went to a delegated work. */
export type StartTurn = (socket: ChatSocket, message: Command, source: string) => Promise<TurnResult | null>

export function createStartTurn(needs: StartTurnNeeds, startingTurns: StartingTurns): StartTurn {
  return async (socket, message, source) => {
    const { command, options: given, clientRequestId = null } = message
    const text = command ?? ''
    if (!text.trim() && !given.images?.length) throw emptyCommand()
    const { user, clientInstanceId } = socket
    const { userId } = user
    const starting = startingTurns.enter(userId, [given.sessionId, given.clientSessionId])
    try {
      const guarded = await needs.runs.sanitizeCommandSessionOptions(given, { source, userId })
      if (guarded.rejected) throw commandRefused(guarded.reason)
      const { options } = guarded
      const { sessionId = null, projectName = null, projectDisplayName = null } = options
      const origin = { clientInstanceId, clientRequestId, projectName, projectDisplayName }
      const sink = needs.sockets.createClientWsProxy(socket, origin)
      const words = { sessionId, userId, text, clientRequestId }
      const routed = await needs.work.routeExecutionSessionCommand(words)
      if (routed.route !== 'pass') {
        const receipt = { routed, sessionId, projectName, clientRequestId }
        sink.send(needs.work.workSupplementRecordedEvent(receipt))
        return null
      }

      const userContext = needs.identity.buildRuntimeUserContext(user)
      await needs.settings.ensureAgentRuntimeConfigured(userContext)
      await starting.isNext()
      if (starting.isStopped) {
        sink.send({ type: 'session-aborted', sessionId })
        return null
      }
      const request = { ...options, command: text, userId, userContext, clientInstanceId, clientRequestId }
      const running = needs.runs.runCommand(request, sink)
      // From here on the run itself can be stopped.
      starting.leave()
      return await running
    } finally {
      starting.leave()
    }
  }
}

/** Whether the user has read on all of their pages why the turn failed. */
export const isTold = (error: unknown): boolean =>
  (error as { suppressClientNotification?: unknown } | null)?.suppressClientNotification === true
