/*
 * Measures on both sides the time from the first words to the first text of the reply, with one
 * set of talks for all turns. Each side waits for its reply to finish after the clock has stopped,
 * so that the rest of it does not run into the next measurement.
 */
import type { Measured } from '../figure.ts'
import { takeTurns } from '../takeTurns.ts'
import type { ToolPrograms } from './bareAgent.ts'
import { openTalks, type Talks } from './talks.ts'

const TURNS = 9
const WORDS = 'Good morning'

/** The first text of a new conversation, through the server and through the bare agent. */
export async function compareFirstTexts(
  prepare: (talks: Talks) => Promise<void>,
  programs: ToolPrograms = {},
): Promise<Measured> {
  const talks = await openTalks(programs)
  try {
    return await takeTurns(TURNS, {
      async ours() {
        // Before the clock starts: what the caller prepares is not part of the time.
        await prepare(talks)
        const conversation = talks.openConversation()
        const startedAt = performance.now()
        const turn = conversation.say(WORDS)
        await talks.firstTextOf(turn)
        const time = performance.now() - startedAt
        await talks.settle(turn)
        return time
      },
      async bare() {
        const startedAt = performance.now()
        await talks.bare.lookForChanges()
        const conversation = await talks.bare.converse(WORDS)
        const time = performance.now() - startedAt
        await conversation.replied()
        conversation.end()
        return time
      },
    })
  } finally {
    await talks.end()
  }
}
