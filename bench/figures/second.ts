/*
 * Times the second message of a conversation until its first text arrives, beside a bare
 * conversation. Each turn opens a new conversation and lets the first message finish untimed, so
 * that what a first message costs stays out.
 */
import type { Figure } from '../figure.ts'
import { openTalks } from '../parts/talks.ts'
import { takeTurns, timeOf } from '../takeTurns.ts'

export const second: Figure = {
  name: 'second',
  what: 'first text of the second message',
  unit: 'ms',
  goal: { atMost: 1.5 },

  async measure() {
    const talks = await openTalks()
    try {
      return await takeTurns(9, {
        async ours() {
          const conversation = talks.openConversation()
          await talks.settle(conversation.say('Good morning'))
          // Measured by hand because the turn is needed again below: the clock stops at the first
          // text, while the rest of the answer is awaited untimed.
          const startedAt = performance.now()
          const turn = conversation.say('How are you?')
          await talks.firstTextOf(turn)
          const time = performance.now() - startedAt
          await talks.settle(turn)
          return time
        },
        async bare() {
          const conversation = await talks.bare.converse('Good morning')
          await conversation.replied()
          const time = await timeOf(async () => {
            // Counts in the bare time, as part of what comes before the message.
            await talks.bare.lookForChanges()
            await conversation.say('How are you?')
          })
          await conversation.replied()
          conversation.end()
          return time
        },
      })
    } finally {
      await talks.end()
    }
  },
}
