import { randomUUID } from 'node:crypto'
import type { Runs, StreamedText } from '../../agent/runs/index.ts'
import { inSession } from '../../agent/runs/request/runRequest.ts'
import { parseJson, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Settings } from '../../host/settings/index.ts'
import { RunEventSink } from '../../office/routines/execution/runEventSink.ts'
import type { Workspace } from '../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../workspaces/sessions/index.ts'
import { AnswerText } from './chat/answerText.ts'
import { refusal } from './errors.ts'

export interface RunClaudeCommandNeeds {
  identity: Pick<Identity, 'buildRuntimeUserContext'>
  runs: Pick<Runs, 'abortConversation' | 'runCommand' | 'sanitizeCommandSessionOptions'>
  sessions: Pick<Sessions, 'setSessionOriginIfAbsent'>
  settings: Pick<Settings, 'ensureAgentRuntimeConfigured'>
}

export interface ClientTurn {
  prompt: string
  workspace: Workspace
  user: RequestUser
  /** The conversation to go on with. */
  sessionId?: string | null
  clientInstanceId: string | null
  /** By this name the turn can be found before the agent has named its session. */
  clientSessionId: string
  /** Ends the turn; one that was stopped before its beginning never begins. */
  signal: AbortSignal
  onChunk?: (piece: string) => void
  onSession?: (sessionId: string) => void
}

export interface ClientAnswer {
  text: string
  sessionId: string | null
  runId: string
  /** What its user would have been asked about. */
  refusedOperations: string[]
  usage: { inputTokens: number; outputTokens: number }
}

/**
 * One turn of the agent that a program has asked for, in the name of whoever made its key. Nobody is there to answer: what
 * its user would be asked is refused. Fails unless the turn has come to its own end.
 */
export type RunClaudeCommand = (turn: ClientTurn) => Promise<ClientAnswer>

export function createRunClaudeCommand({ log }: Environment, needs: RunClaudeCommandNeeds): RunClaudeCommand {
  return async ({ prompt, workspace, user, signal, ...turn }) => {
    const { options, rejected } = await needs.runs.sanitizeCommandSessionOptions(
      { projectName: workspace.name, sessionId: turn.sessionId ?? null },
      { source: 'client-api', userId: user.id, rejectInvalid: true },
    )
    if (rejected) throw refusal('session_not_found')
    const userContext = needs.identity.buildRuntimeUserContext(user)
    await needs.settings.ensureAgentRuntimeConfigured(userContext)
    if (signal.aborted) throw refusal('turn_stopped')

    const answer = new AnswerText(turn.onChunk)
    const sink = new RunEventSink()
    const runId = randomUUID()
    const conversationId = options.sessionId ?? randomUUID()
    let sessionId = options.sessionId ?? null
    let usage: unknown
    let isStopped = false

    /** Again with each frame until there is a run to stop. */
    const stopIfAsked = () => {
      if (isStopped || !(signal.aborted || answer.hasDiverged)) return
      needs.runs.abortConversation(conversationId, { userId: user.id }).then(
        (wasRunning) => (isStopped ||= wasRunning),
        (error) => log.warn('[Clients] A turn could not be stopped:', messageOf(error)),
      )
    }

    function take(frame: Record<string, unknown>): void {
      sink.send(frame)
      if (frame.type === 'session-created' && stringOf(frame.sessionId)) {
        sessionId = stringOf(frame.sessionId)
        turn.onSession?.(sessionId)
        // People see in their lists that they haven't held this conversation themselves.
        needs.sessions
          .setSessionOriginIfAbsent(workspace.name, sessionId, { kind: 'client' }, user.id)
          .catch((error) => log.warn('[Clients] A conversation stays without its origin:', messageOf(error)))
      }
      if (frame.type === 'claude-response-delta') answer.stream(frame.data as StreamedText)
      if (frame.type === 'claude-response') answer.complete(frame.data)
      if (frame.type === 'claude-complete') usage = frame.usage
      stopIfAsked()
    }

    signal.addEventListener('abort', stopIfAsked)
    try {
      const { status } = await needs.runs.runCommand(
        {
          ...options,
          ...inSession(options.sessionId ?? null),
          runId,
          conversationId,
          command: prompt,
          userMessage: prompt,
          userId: user.id,
          userContext,
          clientSessionId: turn.clientSessionId,
          clientInstanceId: turn.clientInstanceId,
          triggerType: 'interactive',
          isFromProgram: true,
          capabilities: { streamText: true },
          interactionPolicy: { askUserQuestion: 'deny', autoStrategy: 'assumeAndContinue' },
        },
        { send: (message) => take(recordOf(parseJson(message))) },
      )
      if (answer.hasDiverged) throw refusal('answer_changed')
      if (status !== 'completed') throw refusal('turn_stopped')
    } catch (error) {
      throw asAnswer(error)
    } finally {
      signal.removeEventListener('abort', stopIfAsked)
    }
    const { refusedOperations } = sink
    return { text: answer.text, sessionId, runId, refusedOperations, usage: usageOf(usage) }
  }
}

/** In the words that its user would have read on the page. */
function asAnswer(error: unknown): AppError {
  const { clientMessage, upstreamFailure, statusCode } = recordOf(error)
  const kind = stringOf(recordOf(upstreamFailure).kind)
  if (!kind && error instanceof AppError && !clientMessage) return error
  const isRefusal = typeof statusCode === 'number' && statusCode >= 400 && statusCode < 500
  const words = stringOf(clientMessage) || (error instanceof AppError ? error.message : 'AI 运行时执行失败')
  return new AppError(kind || codeOf(error) || 'engine_error', words, {
    statusCode: isRefusal ? statusCode : 502,
    cause: error,
  })
}

function usageOf(usage: unknown): ClientAnswer['usage'] {
  const counted = recordOf(usage)
  const sum = (...names: string[]) => names.reduce((total, name) => total + (Number(counted[name]) || 0), 0)
  return {
    inputTokens: sum('input_tokens', 'cache_creation_input_tokens', 'cache_read_input_tokens'),
    outputTokens: sum('output_tokens'),
  }
}
