import { randomUUID } from 'node:crypto'
import type { ChatSocket, Frame } from './chatSocket.ts'

/** A card that waits for its user. */
export interface Card {
  id: string
  kind: 'permission' | 'question' | 'elicitation'
  toolUseId: string
  // biome-ignore lint/suspicious/noExplicitAny: each kind of card asks in its own way
  request: any
}

/** One message of the user and everything that came of it. */
export interface Turn {
  id: string
  /** The frames of this turn so far. */
  frames(): Frame[]
  /** What the agent has said so far. */
  reply(): string
  /** The next card that the turn waits behind. */
  card(): Promise<Card>
  /** The frame with which the turn has ended, whichever way. */
  ended: Promise<Frame>
}

/** A conversation as a page holds it. */
export interface Conversation {
  /** Null until the agent has begun the first turn. */
  sessionId: string | null
  /** By this name the page speaks of the conversation as long as the agent hasn't named it. */
  readonly clientSessionId: string
  say(words: string, options?: object): Turn
  answer(card: Card, content: object): Promise<Frame>
  steer(words: string, uuid?: string): Promise<Frame>
  stop(scope?: 'all' | 'reply'): void
}

/** An hour, for who talks to it by hand. */
const PATIENCE_MS = 3_600_000

export function openConversation(
  socket: ChatSocket,
  projectName: string,
  sessionId: string | null = null,
  clientSessionId = `new-session-${randomUUID()}`,
): Conversation {
  const conversation: Conversation = {
    sessionId,
    clientSessionId,

    say(command, given = {}) {
      const id = randomUUID()
      const seen = new Set<string>()
      const isOfTurn = (frame: Frame) => frame.clientRequestId === id
      const frames = () => socket.frames.filter(isOfTurn)
      const capabilities = { streamText: true, taskProgress: true, decisionProjection: true }
      const options = {
        projectName,
        clientSessionId,
        capabilities,
        ...given,
        ...(conversation.sessionId && { sessionId: conversation.sessionId, resume: true }),
      }
      const ended = Promise.race([
        socket.next('claude-complete', isOfTurn, PATIENCE_MS),
        socket.next('session-aborted', isOfTurn, PATIENCE_MS),
        // A refused message begins no run, and nothing follows.
        socket.next('claude-error', (frame) => isOfTurn(frame) && !frame.runId, PATIENCE_MS),
      ])
      void socket.next('session-created', isOfTurn, PATIENCE_MS).then((frame) => {
        conversation.sessionId = frame.sessionId
      })
      socket.send({ type: 'claude-command', command, clientRequestId: id, options })
      return {
        id,
        frames,
        ended,
        reply: () =>
          frames()
            .filter((frame) => frame.type === 'claude-response' && frame.data.type === 'assistant')
            .flatMap((frame) => frame.data.message.content)
            .flatMap((block) => (block.type === 'text' ? [block.text] : []))
            .join('\n'),
        async card() {
          const isNew = ({ id }: Card) => !seen.has(id)
          const hasNew = (frame: Frame) => isOfTurn(frame) && frame.data.waits.some(isNew)
          const snapshot = await socket.next('progress-snapshot', hasNew, PATIENCE_MS)
          const card: Card = snapshot.data.waits.find(isNew)
          seen.add(card.id)
          return card
        },
      }
    },

    answer({ id: decisionId, toolUseId }, content) {
      const submissionId = randomUUID()
      const { sessionId } = conversation
      const options = { projectName }
      socket.send({ type: 'tool-result', sessionId, decisionId, toolUseId, submissionId, content, options })
      const isMine = (frame: Frame) => frame.submissionId === submissionId
      return Promise.race(
        ['tool-result-accepted', 'tool-result-error'].map((type) => socket.next(type, isMine)),
      )
    },

    steer(text, uuid = randomUUID()) {
      socket.send({ type: 'steer-session', sessionId: conversation.sessionId ?? clientSessionId, text, uuid })
      return socket.next('steer-session-result', (frame) => frame.uuid === uuid)
    },

    stop(scope = 'all') {
      socket.send({ type: 'abort-session', sessionId: conversation.sessionId ?? clientSessionId, scope })
    },
  }
  return conversation
}
