/*
 * Starts the writing of a title and of a progress sentence for a conversation after one of its
 * turns. Both methods take the outcome and reply from the turn, ask `titles` whether it qualifies,
 * and hand over callbacks that store the result and then tell the page. The title is written just
 * where none exists, while the progress sentence is renewed and may bring along a new title.
 * Without a session id or project name neither does anything.
 */
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { SessionMetadata, SessionTitles } from '../../../../workspaces/sessions/index.ts'
import { loadAgentSdk } from '../../../live/agentSdk.ts'
import type { AgentProcesses } from '../../../live/index.ts'
import type { Titles } from '../../../titles/index.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'

export interface ConversationTextsNeeds {
  live: Pick<AgentProcesses, 'spawnClaudeCodeSdkProcess'>
  sessions: Pick<SessionTitles, 'setSessionDisplayName' | 'setSessionDisplayNameIfAbsent'> & {
    getSessionMetadata(
      projectName: string,
      sessionId: string,
      userId: string,
    ): Promise<SessionMetadata | undefined>
    updateSessionMetadata(
      projectName: string,
      sessionId: string,
      fields: { progressSentence: string; progressUpdatedAt: string },
      userId: string,
    ): Promise<unknown>
  }
  titles: Pick<
    Titles,
    | 'isSessionProgressEligibleTerminal'
    | 'isSessionTitleEligibleTerminal'
    | 'scheduleSessionProgressGeneration'
    | 'scheduleSessionTitleGeneration'
  >
}

/** Has models write what lists of conversations say about this one, when the turn gives reason to. */
export interface ConversationTexts {
  /**
   * A failure to load the SDK or to schedule rejects this promise, so the caller has to deal with
   * it.
   */
  scheduleCurrentSessionTitle(turn: Turn): Promise<void>
  /**
   * Failures while reading the metadata or scheduling are logged, and the promise still resolves.
   */
  scheduleCurrentSessionProgress(turn: Turn): Promise<void>
}

/**
 * Limits the reply given to the model: the title gets its beginning, the progress sentence its
 * end.
 */
const REPLY_CHARS = 4000

export function createConversationTexts(
  log: Log,
  needs: ConversationTextsNeeds,
  parts: {
    reports: RunReports
  },
): ConversationTexts {
  const replyOf = ({ reply }: Turn) => reply.assistantMessageSnippets.join('\n\n')
  // Read when called, so the turn must have its final result and its abort state by then.
  const outcomeOf = ({ finalResult, handle }: Turn) => ({
    resultMessage: finalResult,
    aborted: handle.isAborted(),
  })

  function tellTitle(turn: Turn, providerConversationRef: string, displayName: string): void {
    const event = { type: 'session.title.updated', providerConversationRef, displayName } as const
    parts.reports.tellPage(turn, event)
  }

  return {
    async scheduleCurrentSessionTitle(turn) {
      const { projectName, userId, built, request, sessionId } = turn
      const { resumeMode, userMessage } = request
      if (!sessionId || !projectName) return
      // Asked before the SDK is loaded, so that a turn which does not qualify costs no loading.
      if (!needs.titles.isSessionTitleEligibleTerminal({ ...outcomeOf(turn), resumeMode })) return
      const { env, model, settings, pathToClaudeCodeExecutable } = built.options
      // That of the conversation, where an employee has brought its own: the provider may not have it.
      const [usual] = (typeof settings === 'object' && settings.fallbackModel) || []
      const { query } = await loadAgentSdk()
      // The model is the one named by the environment variable, else the first fallback model,
      // else that of the turn. With no variable and fallbacks ['m1', 'm2'] it is 'm1'. `env` and
      // the program path are left out altogether when they are not set, instead of being passed as
      // undefined.
      const isScheduled = needs.titles.scheduleSessionTitleGeneration({
        userId,
        projectName,
        sessionId,
        userMessage,
        query,
        assistantSummary: replyOf(turn).slice(0, REPLY_CHARS),
        workingDir: built.workingDir,
        structuredOutputEnabled: true,
        model: env?.ANTHROPIC_DEFAULT_HAIKU_MODEL || usual || model,
        ...(env && { env }),
        ...(pathToClaudeCodeExecutable && { pathToClaudeCodeExecutable }),
        // Adds the project, the conversation and a scope of its own to the program, so that this
        // process can be told apart from the one that ran the turn.
        spawnClaudeCodeProcess: (program) =>
          needs.live.spawnClaudeCodeSdkProcess({
            ...program,
            projectName,
            conversationId: sessionId,
            diagnosticScope: 'SessionTitle',
          }),
        async hasDisplayName() {
          const known = await needs.sessions.getSessionMetadata(projectName, sessionId, userId)
          // A name of nothing but spaces counts as none.
          return Boolean(known?.displayName?.trim())
        },
        // Stores just where there is no name yet, because one may have been set since
        // `hasDisplayName` answered.
        persistTitle: (title) =>
          needs.sessions.setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId),
        onTitleUpdated: (title) => tellTitle(turn, sessionId, title),
      })
      if (isScheduled) log.info('[SessionTitle] scheduled', { projectName, sessionId })
    },

    async scheduleCurrentSessionProgress(turn) {
      const { projectName, userId, built, request, sessionId } = turn
      // Of a reply with 5000 characters the last 4000 remain, since the end says best how far the
      // work has come. The eligibility check sees this shortened text as well.
      const assistantSummary = replyOf(turn).slice(-REPLY_CHARS)
      if (!sessionId || !projectName) return
      if (!needs.titles.isSessionProgressEligibleTerminal({ ...outcomeOf(turn), assistantSummary })) return
      try {
        const known = await needs.sessions.getSessionMetadata(projectName, sessionId, userId)
        // This call is not awaited, so the catch below covers what it throws at once, but not a
        // later failure in its callbacks. A conversation without metadata passes null for the
        // earlier sentence and the title.
        needs.titles.scheduleSessionProgressGeneration({
          userId,
          projectName,
          sessionId,
          userMessage: request.userMessage,
          assistantSummary,
          previousProgress: known?.progressSentence ?? null,
          currentTitle: known?.displayName ?? null,
          currentTitleSource: known?.displayNameSource ?? null,
          isFirstTurn: request.resumeMode === 'new',
          env: built.options.env ?? null,
          async persist({ progressSentence, progressUpdatedAt, title }) {
            const fields = { progressSentence, progressUpdatedAt }
            // The sentence is stored first; if that fails, the title is not touched.
            await needs.sessions.updateSessionMetadata(projectName, sessionId, fields, userId)
            // A title that the user has given, or may have given, stays.
            const rule = { source: 'auto', replaceOnlySources: ['auto'] }
            // False when the model gave no title, in which case nothing is stored, or when the
            // rule kept the present one.
            const titleApplied =
              title !== null &&
              (await needs.sessions.setSessionDisplayName(projectName, sessionId, title, rule, userId))
            return { titleApplied }
          },
          onUpdated({ progressSentence, progressUpdatedAt, title, titleApplied }) {
            parts.reports.tellPage(turn, {
              type: 'session.progress.updated',
              providerConversationRef: sessionId,
              projectName,
              progressSentence,
              progressUpdatedAt,
            })
            // Sent just for a title that was really stored, otherwise the page would show a name
            // that the metadata does not have.
            if (titleApplied && title) tellTitle(turn, sessionId, title)
          },
        })
      } catch (error) {
        log.warn('[SessionProgress] schedule failed', { projectName, sessionId, error: messageOf(error) })
      }
    },
  }
}
