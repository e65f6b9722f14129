import { prependInjectedPromptContext } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { StandingFacts } from '../answers/attachedFacts.ts'
import { ALL_WITHDRAWN, renderToldBlock, type ToldRow } from './standingInstructionRules.ts'
import type { StandingInstructions } from './standingInstructions.ts'

export interface StandingContextNeeds {
  companion: {
    /** What the user was told of lately, by whatever way; null while nobody knows. */
    recentReported(ownerUserId: string): readonly ToldRow[] | null
  }
}

/** Days begin and end by the clock of the installation's users, wherever the server stands. */
export const TIME_ZONE = 'Asia/Shanghai'

/** Which texts a conversation has been given: null for a block that it never got. */
interface InjectionMark {
  instructions: string | null
  told: string | null
}

export interface StandingContext {
  /** What goes with every word of the assistant to this user; null for what can't be read. */
  readOzaStandingBlocks(ownerUserId: string): StandingFacts
  /**
   * The prompt with what has changed of these since the conversation last got them. It counts as given once the model has
   * the prompt. Never fails.
   */
  prepareOzaStandingTurn(
    prompt: string,
    turn: { eligible: boolean; conversationId: string; ownerUserId: string },
    marks: { getMark(id: string): object | null; setMark(id: string, mark: object): void },
  ): Promise<{ prompt: string; onPromptDelivered(aliases: Iterable<string>): boolean }>
}

export function createStandingContext(
  log: Log,
  needs: StandingContextNeeds,
  instructions: Pick<StandingInstructions, 'readBlock'>,
): StandingContext {
  function read(what: string, block: () => string | null): string | null {
    try {
      return block()
    } catch (error) {
      log.warn(`[StandingContext] The assistant goes without ${what}:`, messageOf(error))
      return null
    }
  }

  const readOzaStandingBlocks = (ownerUserId: string): StandingFacts => ({
    instructions: read('its instructions', () => instructions.readBlock(ownerUserId).text),
    told: read('what the user was told', () => {
      const rows = needs.companion.recentReported(ownerUserId)
      return rows && renderToldBlock(rows, { timeZone: TIME_ZONE })
    }),
  })

  return {
    readOzaStandingBlocks,

    async prepareOzaStandingTurn(prompt, { eligible, conversationId, ownerUserId }, { getMark, setMark }) {
      if (!eligible) return { prompt, onPromptDelivered: () => false }
      const mark = getMark(conversationId) as InjectionMark | null
      const { text, nextMark } = decideStandingInjection(mark, readOzaStandingBlocks(ownerUserId))
      let isDelivered = false
      return {
        prompt: prependInjectedPromptContext(prompt, text),
        onPromptDelivered(aliases) {
          if (isDelivered) return false
          isDelivered = true
          // A branch that was made meanwhile has the old mark.
          if (nextMark) for (const id of new Set([conversationId, ...aliases])) setMark(id, nextMark)
          return true
        },
      }
    },
  }
}

/** Only what the conversation doesn't know yet: prompts stay short, and what stands before them stays the same. */
export function decideStandingInjection(
  mark: InjectionMark | null,
  { instructions, told }: StandingFacts,
): { text: string; nextMark: InjectionMark | null } {
  const given: InjectionMark = mark ?? { instructions: null, told: null }
  const parts: string[] = []
  if (instructions !== null && instructions !== given.instructions) {
    parts.push(instructions || (given.instructions ? ALL_WITHDRAWN : ''))
  }
  if (told !== null && told !== given.told) parts.push(told)
  const isUnknown = instructions === null && told === null
  return {
    text: parts.filter(Boolean).join('\n\n'),
    nextMark: isUnknown
      ? mark
      : { instructions: instructions ?? given.instructions, told: told ?? given.told },
  }
}
