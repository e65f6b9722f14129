/*
 * Starts at most one search for a title per remembered session and lets it run on without the
 * caller. Scheduling notes the session's key, starts the search and registers it with the closing
 * of the environment; the search asks for an existing name, generates, stores and then announces.
 * The set of attempted keys is the only state the requests share.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ResumeMode } from '../../runs/request/runRequest.ts'
import { generateSessionTitle, type TitleRun } from './generateSessionTitle.ts'
import { type SessionKey, sessionKey } from './sessionKey.ts'
import { endedWell, type TurnOutcome } from './turnOutcome.ts'

const MAX_TRACKED_ATTEMPTS = 1000

/** A new conversation gets its title after the first turn, also when the user has stopped that. */
export function isSessionTitleEligibleTerminal(turn: TurnOutcome & { resumeMode: ResumeMode }): boolean {
  // The abort is tested by itself, because a stopped turn need not have ended well.
  return turn.resumeMode === 'new' && (turn.aborted || endedWell(turn))
}

export interface TitleRequest extends SessionKey, Omit<TitleRun, 'signal'> {
  hasDisplayName(): Promise<boolean>
  /** Stores the title if there still is none, and answers whether it did. */
  persistTitle(title: string): Promise<boolean>
  onTitleUpdated?(title: string): void
  logger?: Pick<Log, 'info' | 'warn'>
}

export interface SessionTitleGenerator {
  /**
   * Finds a title in the background, and tries it once for each session. True when it has begun. Nothing that
   * goes wrong reaches the caller.
   */
  scheduleSessionTitleGeneration(request: TitleRequest): boolean
}

export function createSessionTitleGenerator({
  closing,
  log,
}: Pick<Environment, 'closing' | 'log'>): SessionTitleGenerator {
  const attempted = new Set<string>()

  async function findTitle(request: TitleRequest, signal: AbortSignal): Promise<void> {
    const { projectName, sessionId, logger = log } = request
    try {
      // Asked before the model, so a conversation that has a name costs no call.
      if (await request.hasDisplayName()) return
      const { title, reason, durationMs, usage } = await generateSessionTitle({ ...request, signal })
      const facts = { projectName, sessionId, durationMs }
      if (!title) return logger.info('[SessionTitle] generation skipped', { ...facts, reason })
      // A name may have been given while the model was at work; then nothing is announced.
      if (!(await request.persistTitle(title))) return
      logger.info('[SessionTitle] generated', {
        ...facts,
        inputTokens: usage?.input_tokens,
        outputTokens: usage?.output_tokens,
        cacheCreationTokens: usage?.cache_creation_input_tokens,
        cacheReadTokens: usage?.cache_read_input_tokens,
      })
      request.onTitleUpdated?.(title)
    } catch (error) {
      // The request's own callbacks are covered as well, since the caller gets no promise on which
      // an error could show.
      const facts = { projectName, sessionId, error: messageOf(error) }
      logger.warn('[SessionTitle] generation failed', facts)
    }
  }

  return {
    scheduleSessionTitleGeneration(request) {
      if (!request.projectName || !request.sessionId) return false
      const key = sessionKey(request)
      if (attempted.has(key)) return false
      // Noted before any waiting begins, so a second request during the search is turned away. The
      // key stays after a failure, which is why there is no second try.
      attempted.add(key)
      // A set keeps the order of insertion, so its first value is the oldest: the 1001st key
      // pushes out the 1st, and that session may be tried again.
      if (attempted.size > MAX_TRACKED_ATTEMPTS) attempted.delete(attempted.values().next().value!)

      const stop = new AbortController()
      // The callback uses a constant declared just below. That works because it runs in a later
      // microtask at the earliest, when the constant has its value.
      const ended = findTitle(request, stop.signal).finally(() => forget())
      // Closing aborts the search and gets its promise back, which settles once the search has
      // wound up.
      const forget = closing.add('the search for a title', () => {
        stop.abort()
        return ended
      })
      return true
    },
  }
}
