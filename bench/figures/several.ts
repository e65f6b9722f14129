/*
 * Compares five turns spread over five conversations with five turns in a single one. Both sides
 * run on the same system, so the ratio shows what changing between conversations costs. All five
 * are opened and have answered once before the first turn.
 */
import type { Conversation } from '../../test/kit/conversation.ts'
import type { Figure } from '../figure.ts'
import { openTalks } from '../parts/talks.ts'
import { takeTurns } from '../takeTurns.ts'

const CONVERSATIONS = 5

export const several: Figure = {
  name: 'several',
  what: 'a turn in each of five conversations, beside five in one',
  unit: 'ms',
  goal: { atMost: 1.5 },

  async measure() {
    const talks = await openTalks()
    try {
      const conversations = Array.from({ length: CONVERSATIONS }, () => talks.openConversation())
      for (const conversation of conversations) await talks.settle(conversation.say('Good morning'))

      /** How long the user waits for the first text, all times together. */
      async function sayTo(order: Conversation[]): Promise<number> {
        let waited = 0
        for (const conversation of order) {
          const startedAt = performance.now()
          const turn = conversation.say('How are you?')
          await talks.firstTextOf(turn)
          waited += performance.now() - startedAt
          // The next message goes out only when this answer is finished, so no two turns overlap,
          // and this waiting is not counted.
          await talks.settle(turn)
        }
        return waited
      }
      return await takeTurns(3, {
        ours: () => sayTo(conversations),
        // Five times the first conversation, so both sides add up the same number of waits.
        bare: () => sayTo(conversations.map(() => conversations[0]!)),
      })
    } finally {
      await talks.end()
    }
  },
}
