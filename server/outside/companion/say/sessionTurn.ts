import { randomUUID } from 'node:crypto'
import type { Runs } from '../../../agent/runs/index.ts'
import { inSession } from '../../../agent/runs/request/runRequest.ts'
import { listOf, recordOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import type { Settings } from '../../../host/settings/index.ts'
import { RunEventSink } from '../../../office/routines/execution/runEventSink.ts'
import { describeRefused } from '../../../office/routines/execution/runSummary.ts'
import type { Routines } from '../../../office/routines/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { COMPANION_ORIGIN } from './companionConversation.ts'
import type { SayOwner } from './sayOwner.ts'
import type { AssistantProject } from './uploads.ts'

export interface SessionTurnNeeds {
  routines: Pick<Routines, 'runSdkAttempt'>
  runs: Pick<Runs, 'abortConversation' | 'runCommand' | 'sanitizeCommandSessionOptions'>
  sessions: Pick<Sessions, 'setSessionOriginIfAbsent'>
  settings: Pick<Settings, 'ensureAgentRuntimeConfigured'>
}

interface AskedTurn {
  owner: SayOwner
  project: AssistantProject
  /** The conversation to go on with; null for a new one. */
  sessionId: string | null
  command: string
  /** By this name the work is found that the turn gives away. */
  clientRequestId: string
  onSessionCreated(sessionId: string): void
  /** Before the first tool that it uses has come back. */
  onActing(): void
}

interface SaidInTurn {
  text: string
  /** By which its files are found. */
  runId: string
}

const COMPANION_TURN_TIMEOUT_MS = 10 * 60_000

/**
 * One turn of the assistant in its own workspace. Whoever has asked is on their way: nobody answers questions. Fails
 * unless the turn has come to its own end.
 */
export type RunSessionTurn = (turn: AskedTurn) => Promise<SaidInTurn>

export function createRunSessionTurn(needs: SessionTurnNeeds): RunSessionTurn {
  return async ({ owner, project, sessionId, command, clientRequestId, onSessionCreated, onActing }) => {
    const { options, rejected, reason } = await needs.runs.sanitizeCommandSessionOptions(
      { projectName: project.name, projectPath: project.path, cwd: project.path, sessionId },
      { source: 'companion-say', userId: owner.id, rejectInvalid: true },
    )
    if (rejected) throw new AppError('SESSION_REJECTED', reason ?? 'session rejected')
    await needs.settings.ensureAgentRuntimeConfigured(owner.user)

    let hasActed = false
    const sink = new RunEventSink({
      onSessionCreated,
      onEvent({ type, data }) {
        const { content } = recordOf(recordOf(data).message)
        if (hasActed || type !== 'claude-response') return
        hasActed = listOf(content).some((block) => recordOf(block).type === 'tool_use')
        if (hasActed) onActing()
      },
    })
    const runId = randomUUID()
    const conversationId = sessionId ?? randomUUID()
    sink.conversationId = conversationId
    if (!sessionId) {
      // Until the agent has named its session, this is the name by which others look where the turn comes from.
      const { setSessionOriginIfAbsent } = needs.sessions
      await setSessionOriginIfAbsent(project.name, conversationId, COMPANION_ORIGIN, owner.userId)
    }
    const { error, timedOut, content } = await needs.routines.runSdkAttempt({
      adapter: needs.runs,
      sink,
      timeoutMs: COMPANION_TURN_TIMEOUT_MS,
      request: {
        ...options,
        ...inSession(sessionId),
        runId,
        conversationId,
        clientRequestId,
        command,
        userMessage: command,
        userId: owner.id,
        userContext: owner.user,
        triggerType: 'interactive',
        interactionPolicy: { askUserQuestion: 'deny' },
      },
    })
    if (error) throw error
    if (content === null)
      throw new AppError('TURN_NOT_FINISHED', timedOut ? 'It took too long' : 'It was stopped')
    const { finalText, refusedOperations } = sink
    const remark = refusedOperations.length > 0 && describeRefused(refusedOperations, 'full_access')
    return { text: [finalText || content, remark].filter(Boolean).join('\n\n'), runId }
  }
}
