import type { CommandSessionGuard } from '../../../agent/runs/guard/index.ts'
import type { AgentEngineAdapter } from '../../../agent/runs/request/engine/engineAdapter.ts'
import type { RunResult } from '../../../agent/runs/request/engine/runOrchestrator.ts'
import type { RuntimeUserContext } from '../../identity/runtimeUserContext.ts'
import type { AiUser } from '../../settings/aiConfiguration.ts'
import type { ChatSocket } from '../chatSocket.ts'
import type { Sockets } from '../index.ts'
import { commandRefused, emptyCommand } from './errors.ts'
import type { Command } from './pageMessages.ts'

/** What became of words that belong to a delegated work. */
interface RoutedCommand {
  route: string
  [about: string]: unknown
}

export interface StartTurnNeeds {
  runs: Pick<AgentEngineAdapter, 'runCommand'> & Pick<CommandSessionGuard, 'sanitizeCommandSessionOptions'>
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
export type StartTurn = (socket: ChatSocket, message: Command, source: string) => Promise<RunResult | null>

export function createStartTurn(needs: StartTurnNeeds): StartTurn {
  return async (socket, { command, options: given, clientRequestId = null }, source) => {
    const text = command ?? ''
    if (!text.trim() && !given.images?.length) throw emptyCommand()
    const { user, clientInstanceId } = socket
    const { userId } = user
    const { options, rejected, reason } = await needs.runs.sanitizeCommandSessionOptions(given, {
      source,
      userId,
    })
    if (rejected) throw commandRefused(reason)

    const { sessionId = null, projectName = null, projectDisplayName = null } = options
    const origin = { clientInstanceId, clientRequestId, projectName, projectDisplayName }
    const sink = needs.sockets.createClientWsProxy(socket, origin)
    const routed = await needs.work.routeExecutionSessionCommand({ sessionId, userId, text, clientRequestId })
    if (routed.route !== 'pass') {
      sink.send(needs.work.workSupplementRecordedEvent({ routed, sessionId, projectName, clientRequestId }))
      return null
    }

    const userContext = needs.identity.buildRuntimeUserContext(user)
    await needs.settings.ensureAgentRuntimeConfigured(userContext)
    const request = { ...options, command: text, userId, userContext, clientInstanceId, clientRequestId }
    return needs.runs.runCommand(request, sink)
  }
}

/** Whether the user has read on all of their pages why the turn failed. */
export const isTold = (error: unknown): boolean =>
  (error as { suppressClientNotification?: unknown } | null)?.suppressClientNotification === true
