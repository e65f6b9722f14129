import {
  prependInjectedPromptContext,
  userWordsOf,
} from '../../../../contracts/conversation/injectedPromptContext.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { lastCharacters } from '../../../base/text/clipText.ts'
import type { FailedTurn, Sessions } from '../../../workspaces/sessions/index.ts'
import { keptUnder, type OpenRun } from './openRun.ts'

export interface UnheardWordsNeeds {
  sessions: Pick<Sessions, 'findUnheardTurns' | 'moveFailedTurns' | 'noteHeardTurns'>
}

/**
 * What a person has said and the agent never got, because the turn was stopped or failed too early. It is told with
 * their next message. Nothing here fails: no turn waits for it.
 */
export interface UnheardWords {
  findUnheard(run: OpenRun): Promise<readonly FailedTurn[]>
  noteHeard(run: OpenRun, turns: readonly FailedTurn[]): Promise<void>
  /** The agent has given the conversation a name, or has begun it anew under another one. */
  followSession(run: OpenRun, from: string, sessionId: string): Promise<void>
}

export function createUnheardWords(log: Log, { sessions }: UnheardWordsNeeds): UnheardWords {
  const complain = (error: unknown) =>
    log.warn('[AgentDiag] Words that the agent never got were left aside:', messageOf(error))

  return {
    async findUnheard(run) {
      const { projectName, userId } = run
      if (!projectName || !isOfPerson(run)) return []
      return (await sessions.findUnheardTurns(projectName, keptUnder(run), userId).catch(complain)) ?? []
    },

    async noteHeard(run, turns) {
      const { projectName, userId } = run
      if (!projectName || turns.length === 0) return
      const runIds = turns.map(({ runId }) => runId)
      await sessions.noteHeardTurns(projectName, keptUnder(run), runIds, userId).catch(complain)
    },

    async followSession({ projectName, userId, request }, from, sessionId) {
      // What was said before the user cleared the conversation stays behind.
      if (!projectName || /^\/clear(?:\s|$)/.test(request.userMessage.trim())) return
      await sessions.moveFailedTurns(projectName, from, sessionId, userId).catch(complain)
    },
  }
}

/** Whatever works by itself is told anew what it has to do. */
export const isOfPerson = ({ runtime30, request }: OpenRun) =>
  runtime30.channel === 'interactive' && !request.isFromProgram

/** Commands about the conversation itself mean nothing to the agent. */
const isForProgram = (words: string) => /^\/(?:clear|compact)(?:\s|$)/.test(words.trim())

const HEADER =
  '［用户先前在这里说过下面的话，但当时被停止或出了错，没有送到你这里。供你理解上下文；要做什么，以用户接下来说的为准］\n'
/** Words that no model can take in must not come back with every message. */
const MOST_CHARS = 50_000

export const saysAgain =
  (said: string) =>
  ({ userMessage }: FailedTurn) =>
    userWordsOf(userMessage) === userWordsOf(said)

/** Whoever tries again sends the words anew, and needs them only once. */
export function prependUnheard(prompt: string, said: string, turns: readonly FailedTurn[]): string {
  const isSaidAgain = saysAgain(said)
  const words = turns.flatMap((turn) => (isSaidAgain(turn) ? [] : userWordsOf(turn.userMessage)))
  const told = [...new Set(words)].filter((each) => !isForProgram(each)).join('\n\n')
  return told ? prependInjectedPromptContext(prompt, HEADER + lastCharacters(told, MOST_CHARS)) : prompt
}
