import { randomUUID } from 'node:crypto'
import type { SentMessages } from '../../../agent/progress/index.ts'
import type { StreamedText } from '../../../agent/runs/index.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import type { ChatSocket } from '../endpoint.ts'
import { sendWsPayload, type WsMessage } from '../wsPayload.ts'
import type { Command } from './pageMessages.ts'
import type { TurnResult } from './startTurn.ts'

export interface PageTurnsNeeds {
  progress: SentMessages
}

/**
 * The turns that pages have asked for. Connections break: a page that doesn't know whether its message arrived sends
 * it again, and one that comes back during a turn has missed a part of it.
 */
export interface PageTurns {
  /**
   * Runs a message, or answers what has come of it when it was sent before. Gives the run a function that has to be
   * told whatever the turn sends to its pages.
   */
  runOnce(
    socket: ChatSocket,
    message: Pick<Command, 'command' | 'clientRequestId'>,
    run: (keep: (sent: WsMessage) => void) => Promise<TurnResult | null>,
  ): Promise<TurnResult | null>
  /** Tells a page that has just connected what the user's running turns have said. */
  catchUp(socket: ChatSocket): void
}

interface Outcome {
  /** With which the turn has ended for its pages. */
  message: WsMessage | null
  result: TurnResult | null
}

export function createPageTurns({ log }: Pick<Environment, 'log'>, needs: PageTurnsNeeds): PageTurns {
  const running = new Map<string, { userId: number; story: TurnStory; result: Promise<TurnResult | null> }>()

  /** A message is worth more than the certainty that it comes once. */
  function attempt<T>(act: () => T): T | null {
    try {
      return act()
    } catch (error) {
      log.warn('Messages that are sent again may run again:', messageOf(error))
      return null
    }
  }

  function repeat(socket: ChatSocket, key: string, outcome: Outcome | null): TurnResult | null {
    if (outcome) {
      if (outcome.message) sendWsPayload(socket, outcome.message)
      return outcome.result
    }
    // Nobody can tell how far the agent had come. Whoever sends it once more has read this.
    attempt(() => needs.progress.forgetSentMessage(key))
    throw new AppError('SERVER_STOPPED', '服务在处理这条消息时停止了。请重新发送，或继续对话。', {
      statusCode: 503,
    })
  }

  async function follow(
    key: string,
    story: TurnStory,
    turn: Promise<TurnResult | null>,
  ): Promise<TurnResult | null> {
    const note = (result: TurnResult | null) =>
      attempt(() => needs.progress.noteMessageOutcome(key, { message: story.end(), result }))
    try {
      const result = await turn
      note(result)
      return result
    } catch (error) {
      if (hasReachedAgent(error)) note(null)
      else attempt(() => needs.progress.forgetSentMessage(key))
      throw error
    } finally {
      running.delete(key)
    }
  }

  return {
    runOnce(socket, { command, clientRequestId }, run) {
      const { userId } = socket.user
      // Other words under the same name are another message.
      const key = contentHash([userId, clientRequestId ?? randomUUID(), command])
      const known = running.get(key)
      if (known) {
        const end = known.story.end()
        if (end) sendWsPayload(socket, end)
        return known.result
      }
      const before = clientRequestId ? attempt(() => needs.progress.findSentMessage<Outcome>(key)) : null
      if (before) return Promise.try(() => repeat(socket, key, before.outcome))
      if (clientRequestId) attempt(() => needs.progress.noteSentMessage(key))
      const story = createTurnStory()
      const result = follow(key, story, run(story.keep))
      running.set(key, { userId, story, result })
      return result
    },

    catchUp(socket) {
      for (const { userId, story } of running.values()) {
        if (userId !== socket.user.userId) continue
        for (const message of story.soFar()) sendWsPayload(socket, message)
      }
    },
  }
}

const hasReachedAgent = (error: unknown): boolean =>
  (error as { hasReachedAgent?: unknown } | null)?.hasReachedAgent === true

/** Of what the agent has said, so much is kept for pages that come back. Whatever is older stands in the history. */
const KEPT_CHARS = 1024 * 1024
/** Passing output has no name by which a page could tell that it has it already. */
const NOT_REPEATED: readonly unknown[] = ['claude-output', 'claude-error']
const ENDS: readonly unknown[] = ['claude-complete', 'session-aborted', 'work-supplement-recorded']

/** What a turn has told its pages. */
interface TurnStory {
  keep(sent: WsMessage): void
  /** For a page that knows nothing of it, or only a part: each message can be taken a second time. */
  soFar(): WsMessage[]
  /** The message with which it has ended; null before. */
  end(): WsMessage | null
}

function createTurnStory(): TurnStory {
  let end: WsMessage | null = null
  const said: { message: WsMessage; chars: number }[] = []
  let saidChars = 0
  /** Texts that are being written, by their block. */
  const open = new Map<string, WsMessage & { data: StreamedText }>()
  /** Of everything else the last of its kind says what is the case. */
  const latest = new Map<unknown, WsMessage>()

  function keepText(sent: WsMessage, { blockKey, text, replaces }: StreamedText): void {
    const before = replaces ? '' : (open.get(blockKey)?.data.text ?? '')
    if (before + text === '') open.delete(blockKey)
    else open.set(blockKey, { ...sent, data: { blockKey, text: before + text, replaces: true } })
  }

  function keepSaid(message: WsMessage): void {
    const { blockKeys = [] } = message.data as { blockKeys?: string[] }
    for (const key of blockKeys) open.delete(key)
    const chars = JSON.stringify(message).length
    said.push({ message, chars })
    for (saidChars += chars; saidChars > KEPT_CHARS; ) saidChars -= said.shift()!.chars
  }

  return {
    keep(sent) {
      const { type } = sent
      if (end) return
      if (ENDS.includes(type)) end = sent
      else if (type === 'claude-response-delta') keepText(sent, sent.data as StreamedText)
      else if (type === 'claude-response') keepSaid(sent)
      else if (!NOT_REPEATED.includes(type)) latest.set(type, sent)
    },
    soFar() {
      const { session = [], other = [] } = Object.groupBy(latest.values(), ({ type }) =>
        String(type).startsWith('session-') ? 'session' : 'other',
      )
      // First whose words they are, at last what goes on now.
      return end ? [] : [...session, ...said.map(({ message }) => message), ...open.values(), ...other]
    },
    end: () => end,
  }
}
