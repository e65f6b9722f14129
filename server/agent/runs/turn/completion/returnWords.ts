import type { OpenRun } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import { isoOf, type KeepTurn } from './tellEnd.ts'

/**
 * Gives back what the user has added to a run and the agent, which has ended, will never answer. The page was told
 * that the words were taken, and the agent may have kept nothing of them. Never fails.
 */
export type ReturnWords = (run: OpenRun) => Promise<void>

const NOT_ANSWERED = '这句话没有得到处理，请重新发送。'

export function createReturnWords(keepTurn: KeepTurn, reports: RunReports): ReturnWords {
  return async (run) => {
    const { live, addedWords, latestProviderConversationRef: sessionId } = run
    for (const uuid of live.runtime?.unansweredWords() ?? []) {
      const words = addedWords.get(uuid)
      if (!words) continue
      const times = { startedAt: isoOf(words.saidAt), completedAt: isoOf(Date.now()) }
      await keepTurn(run, { runId: uuid, userMessage: words.text, error: NOT_ANSWERED, ...times })
      reports.safeEmitCompatibilityEvent(run, {
        ...{ type: 'steer-session-result', sessionId, uuid, ok: false },
        ...{ reason: 'agent_ended', error: NOT_ANSWERED },
      })
    }
  }
}
