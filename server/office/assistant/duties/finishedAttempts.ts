/*
 * Settles the attempts of one epoch whose rows still say running. The returned function takes the
 * rows in turn, looks through the transcript for a closing text where the row allows one, and
 * completes the attempt with that text or marks it as failed. It has to be called while no attempt
 * of that epoch is under way, since a running row without a closing text is failed.
 */
import { isJsonObject, type JsonRecord, parseJson } from '../../../base/data/jsonValues.ts'
import { readJsonlLines } from '../../../base/transcript/readJsonlLines.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import { extractTextFromEngineMessage } from '../../routines/execution/runEventSink.ts'
import { type Attempt, completeAttempt } from './dutyRuns.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

export interface FinishedAttemptsNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch'>
  sessions: Pick<Sessions, 'getSessionTranscriptFiles'>
}

/**
 * Finds what the model had said when the last process was killed, before that could be written down: the agent's
 * transcript has it. Nothing is asked twice.
 */
export function createRecoverFinishedAttempts(
  needs: FinishedAttemptsNeeds,
  { prepare }: ProactiveDatabase,
): (localEpoch: string) => Promise<void> {
  async function findLastWord({ projectName, conversationId, userId, startedAt }: Attempt): Promise<string> {
    const files = await needs.sessions.getSessionTranscriptFiles(projectName!, conversationId!, userId)
    let last: JsonRecord | null = null
    for (const file of files) {
      for await (const lines of readJsonlLines(file)) {
        for (const line of lines) {
          // A kill cuts the last one.
          const entry = parseJson(line)
          if (!isJsonObject(entry) || entry.type !== 'assistant' || entry.isSidechain === true) continue
          // Both sides are compared as text, which is the order of time for ISO strings in UTC.
          // Without this bound, an answer from before the attempt began could count as its own.
          if (String(entry.timestamp) >= startedAt) last = entry
        }
      }
    }
    // One that has called a tool had more to say.
    const isEnd = isJsonObject(last?.message) && last.message.stop_reason === 'end_turn'
    return isEnd ? extractTextFromEngineMessage(last).trim() : ''
  }

  return async (localEpoch) => {
    const begun = prepare<Attempt>(
      `SELECT * FROM mivo_attempts WHERE localEpoch = ? AND status = 'running'`,
    ).all(localEpoch)
    for (const attempt of begun) {
      const { runId, conversationId, mode, inspected, decision, userId } = attempt
      // Outside the mode 'continue', an attempt with inspected = 1 but no decision isn't searched
      // for at all: its text stays empty and it fails.
      const mayBeOver = mode === 'continue' || (inspected === 1 && decision !== null)
      const text = mayBeOver && conversationId ? await findLastWord(attempt) : ''
      // Asserted after the files are read, as the epoch may change during the wait. A throw here
      // leaves this row and the later ones running.
      needs.identity.assertCurrentEpoch(localEpoch)
      if (text) {
        completeAttempt(prepare, { runId, decision, text, conversationId: conversationId!, userId: userId! })
      } else {
        prepare(`UPDATE mivo_attempts SET status = 'failed' WHERE runId = ?`).run(runId)
      }
    }
  }
}
