import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Variables } from '../../../base/processes.ts'
import {
  createGenerateSessionProgress,
  type GenerateSessionProgress,
  type ProgressQuestion,
  type SessionProgressNeeds,
} from './generateSessionProgress.ts'
import { createPacedTasks } from './pacedTasks.ts'
import { type SessionKey, sessionKey } from './sessionKey.ts'
import { endedWell, type TurnOutcome } from './turnOutcome.ts'

/** Long enough for a few short messages in a row to cost one call. */
const SESSION_PROGRESS_DEBOUNCE_MS = 30_000

export function isSessionProgressEligibleTerminal(
  turn: TurnOutcome & { assistantSummary: string | null | undefined },
): boolean {
  return !turn.aborted && !!turn.assistantSummary?.trim() && endedWell(turn)
}

export interface ProgressUpdate {
  progressSentence: string
  /** In ISO form. */
  progressUpdatedAt: string
  /** A proposal: whoever stores it decides whether the present title may go. */
  title: string | null
}

export interface ProgressRequest extends SessionKey, ProgressQuestion {
  assistantSummary: string | null | undefined
  currentTitleSource?: string | null | undefined
  /** False ends it there; nobody is told then. */
  persist(update: ProgressUpdate): Promise<false | { titleApplied: boolean }>
  onUpdated?(update: ProgressUpdate & { titleApplied: boolean }): void
}

export interface SessionProgressGenerator {
  generateSessionProgress: GenerateSessionProgress
  /**
   * Finds a sentence in the background, for the last of several turns that end shortly after one another. True
   * when it has begun, false when it comes later or not at all. Nothing that goes wrong reaches the caller.
   */
  scheduleSessionProgressGeneration(request: ProgressRequest): boolean
}

export function createSessionProgressGenerator(
  env: Pick<Environment, 'closing' | 'log' | 'variables'>,
  needs: SessionProgressNeeds,
  { debounceMs = SESSION_PROGRESS_DEBOUNCE_MS }: { debounceMs?: number } = {},
): SessionProgressGenerator {
  const generateSessionProgress = createGenerateSessionProgress(env, needs)
  const tasks = createPacedTasks(debounceMs)
  env.closing.add('the progress sentences that wait', tasks.end)

  async function updateProgress(request: ProgressRequest): Promise<void> {
    const { projectName, sessionId, currentTitleSource, logger = env.log } = request
    try {
      const found = await generateSessionProgress(request)
      const { progressSentence, title, reason, latencyMs, usage } = found
      const facts = { projectName, sessionId, latencyMs }
      // The sentence before stays: an old one tells more than none.
      if (!progressSentence) return logger.info('[SessionProgress] 本轮跳过', { ...facts, reason })
      const update = { progressSentence, progressUpdatedAt: new Date().toISOString(), title }
      const stored = await request.persist(update)
      if (!stored) return
      const { titleApplied } = stored
      logger.info('[SessionProgress] 已更新', {
        ...facts,
        titleApplied,
        currentTitleSource,
        inputTokens: usage?.input_tokens,
        outputTokens: usage?.output_tokens,
      })
      request.onUpdated?.({ ...update, titleApplied })
    } catch (error) {
      const facts = { projectName, sessionId, error: messageOf(error) }
      logger.warn('[SessionProgress] 生成失败', facts)
    }
  }

  return {
    generateSessionProgress,
    scheduleSessionProgressGeneration(request) {
      if (!request.projectName || !request.sessionId || !request.assistantSummary?.trim()) return false
      if (isDisabled(request.env) || isDisabled(env.variables)) return false
      return tasks.run(sessionKey(request), () => updateProgress(request))
    },
  }
}

/** An operator may switch the sentences off, and so may a provider's own settings. */
function isDisabled(variables: Variables | null | undefined): boolean {
  const value = variables?.SESSION_PROGRESS_DISABLED?.trim().toLowerCase() ?? ''
  return !['', '0', 'false', 'no', 'off'].includes(value)
}
