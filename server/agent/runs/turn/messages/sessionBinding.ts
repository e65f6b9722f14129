import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { SDKMessage } from '../../../live/agentSdk.ts'
import type { LiveSessions } from '../../../live/index.ts'
import type { Decisions } from '../../decisions/index.ts'
import type { ConversationRegistry } from '../../request/conversationRegistry.ts'
import { isResumed } from '../../request/runRequest.ts'
import type { LiveTurns } from '../dispatch/liveTurns.ts'
import { keptUnder, type Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import type { UnheardWords } from '../unheardWords.ts'

export interface SessionBindingNeeds {
  academy: {
    /** The assistant's opening is there for the session also after a restart. */
    keepOpening(
      session: { projectName: string; sessionId: string; userId: string },
      script: string,
    ): Promise<void>
  }
  /** Under which id it is kept what a conversation has got of the memory. */
  memory: { aliasInjectionConversation(fromId: string, toId: string): unknown }
  sessions: Pick<Sessions, 'setLastConversationId' | 'setSessionEmployeeBindingIfAbsent'>
  live: {
    sessionRuntimeRegistry: Pick<
      LiveSessions<Turn>['sessionRuntimeRegistry'],
      'trackHostTurn' | 'trackInputCapture'
    >
  }
}

export type SessionBindingParts = Pick<
  ConversationRegistry,
  | 'aliasMemoryInjected'
  | 'aliasStandingContext'
  | 'aliasTriageScriptDecision'
  | 'bindConversationProject'
  | 'getOpenVikingSessionRef'
  | 'getTriageScriptDecision'
  | 'setOpenVikingSessionRef'
  | 'setProviderConversationRef'
> &
  Pick<Decisions, 'aliasPermissionGrants' | 'emitPermissionSnapshot'> &
  Pick<LiveTurns, 'updateTurnRefs'> &
  Pick<UnheardWords, 'followSession'>

/**
 * Ties a run to the agent's session as soon as a message names one: a new conversation has none before, and a
 * resumed one may get another. Messages come for every streamed word, so it is done only when the id is new.
 */
export type BindSession = (turn: Turn, message: SDKMessage) => Promise<void>

export function createSessionBinding(
  log: Log,
  needs: SessionBindingNeeds,
  parts: SessionBindingParts,
  { tellPage }: RunReports,
): BindSession {
  function persistSessionEmployeeBinding(turn: Turn, sessionId: string): void {
    const { projectName, userId, built, request } = turn
    if (!projectName) return
    const { employeeId = null, name: employeeName = null } = built.employeeContext ?? {}
    const { clientSessionId = null } = request
    const beginning = { employeeId, employeeName, clientSessionId }
    needs.sessions
      .setSessionEmployeeBindingIfAbsent(projectName, sessionId, beginning, userId)
      .catch((error) => log.warn('[AgentDiag] The session was not bound to its employee:', messageOf(error)))
  }

  function keepOpening({ projectName, userId }: Turn, sessionId: string): void {
    const { script } = parts.getTriageScriptDecision<{ script: string | null }>(sessionId) ?? {}
    if (!projectName || !script) return
    needs.academy
      .keepOpening({ projectName, sessionId, userId }, script)
      .catch((error) => log.warn('[AgentDiag] An opening was not kept:', messageOf(error)))
  }

  /** From now on the run can be found under the session's id, and everything about it asks for that one. */
  function registerRunAlias(turn: Turn, sessionId: string): void {
    const { handle, built, live, protection } = turn
    const { sessionRuntimeRegistry: registry } = needs.live
    handle.addAlias(sessionId)
    built.turnRef.providerConversationRef = sessionId
    parts.updateTurnRefs(live.runtime, { providerConversationRef: sessionId })
    live.runtime?.bindProviderConversationRef(sessionId)
    registry.trackInputCapture(sessionId, protection.runPostCaptureSettled)
    registry.trackHostTurn(sessionId, live.runtime)
  }

  async function bind(turn: Turn, message: SDKMessage, sessionId: string): Promise<void> {
    const { request, conversationId, marks, projectName, userId } = turn
    const keptBefore = turn.sessionId === null ? keptUnder(turn) : null
    const original = request.providerConversationRef
    const { type, subtype } = message as { type: string; subtype?: string }
    // Somebody may take up again what was said until then: it stays a conversation of its own.
    const wasCleared = conversationId === turn.sessionId
    if (!wasCleared) turn.progressRuntime?.session.alias(sessionId)
    log.info('[AgentDiag] stream.sessionRef', { conversationId, sessionId, type, subtype })
    turn.sessionId = sessionId
    turn.runtime30.telemetry.meta.providerConversationRef = sessionId
    persistSessionEmployeeBinding(turn, sessionId)
    parts.aliasPermissionGrants(conversationId, sessionId)
    if (wasCleared) {
      const projectPath = request.projectPath ?? request.cwd ?? null
      parts.bindConversationProject(sessionId, { projectName, projectPath, userId })
    } else parts.setProviderConversationRef(conversationId, sessionId, 'claude')
    registerRunAlias(turn, sessionId)
    turn.sessionNamed.resolve()
    const memorySession = parts.getOpenVikingSessionRef(conversationId)
    if (memorySession) parts.setOpenVikingSessionRef(sessionId, memorySession)
    // A cleared conversation goes on under a new name, and knows nothing any more.
    if (original === null) {
      parts.aliasMemoryInjected(conversationId, sessionId)
      if (turn.memoryContext?.memoryInjected) {
        needs.memory.aliasInjectionConversation(conversationId, sessionId)
      }
      parts.aliasStandingContext(conversationId, sessionId)
    }
    parts.aliasTriageScriptDecision(conversationId, sessionId)
    keepOpening(turn, sessionId)
    if (keptBefore !== null) await parts.followSession(turn, keptBefore, sessionId)
    const { clientInstanceId } = request
    await needs.sessions.setLastConversationId(turn.built.workingDir, sessionId, clientInstanceId)
    if (marks.sessionCreatedSent) return
    tellPage(turn, {
      type: 'conversation.updated',
      conversationId,
      providerConversationRef: sessionId,
      originalProviderConversationRef: original,
      isResumed: isResumed(request),
      isNewSessionFromResume: original !== null && original !== sessionId,
    })
    parts.emitPermissionSnapshot(turn, 'session-bound')
    marks.sessionCreatedSent = true
  }

  return async (turn, message) => {
    const sessionId = 'session_id' in message ? message.session_id : null
    if (!sessionId) return
    if (sessionId !== turn.sessionId) return bind(turn, message, sessionId)
    const { marks, request, conversationId } = turn
    if (!isResumed(request) || marks.sessionCreatedSent || marks.resumeConfirmedSent) return
    marks.resumeConfirmedSent = true
    // Who only shows the conversation already needs no new session for that.
    tellPage(turn, {
      type: 'conversation.resumed',
      conversationId,
      providerConversationRef: sessionId,
    })
  }
}
