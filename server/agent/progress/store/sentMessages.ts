import type { Prepare } from '../../../base/data/preparedStatements.ts'

/** What is known of a message that a page has sent before. */
export interface SentMessage<Outcome> {
  /** None when the server ended under its turn. */
  outcome: Outcome | null
}

/** Which messages of pages have had their turn, also in an earlier server process: one that is sent again gets no second. */
export interface SentMessages {
  findSentMessage<Outcome>(key: string): SentMessage<Outcome> | null
  /** From here on the message counts as sent, whatever happens to the server. */
  noteSentMessage(key: string): void
  noteMessageOutcome(key: string, outcome: object): void
  /** Nothing came of it: it may be sent again. */
  forgetSentMessage(key: string): void
}

/** No page sends a message again after so long. */
const KEPT_MS = 7 * 24 * 60 * 60 * 1000

export function createSentMessages(prepare: Prepare, now: () => number): SentMessages {
  return {
    findSentMessage(key) {
      const row = prepare<{ outcome_json: string | null }>(
        'SELECT outcome_json FROM sent_messages WHERE key = ?',
      ).get(key)
      return row ? { outcome: row.outcome_json === null ? null : JSON.parse(row.outcome_json) } : null
    },

    noteSentMessage(key) {
      prepare('DELETE FROM sent_messages WHERE sent_at < ?').run(now() - KEPT_MS)
      prepare('INSERT OR REPLACE INTO sent_messages (key, sent_at) VALUES (?, ?)').run(key, now())
    },

    noteMessageOutcome(key, outcome) {
      prepare('UPDATE sent_messages SET outcome_json = ? WHERE key = ?').run(JSON.stringify(outcome), key)
    },

    forgetSentMessage: (key) => void prepare('DELETE FROM sent_messages WHERE key = ?').run(key),
  }
}
