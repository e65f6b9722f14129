import { randomUUID } from 'node:crypto'
import type { SDKUserMessage } from '../agentSdk.ts'
import { inputEnded, inputFull, inputTaken } from './errors.ts'

const DEFAULT_MAX_PENDING = 256

/**
 * What goes into an agent's process for as long as it lives. It is bounded, because a consumer that has
 * stalled would let it grow until the server dies; and it has one consumer, because two would each get a
 * random part.
 */
export interface PushQueue<Message> extends AsyncIterable<Message> {
  readonly pendingCount: number
  readonly ended: boolean
  push(message: Message): void
  /** What was pushed before is still consumed. */
  end(): void
}

export function createPushQueue<Message>({
  maxPending = 0,
}: {
  maxPending?: number
} = {}): PushQueue<Message> {
  const limit = Math.max(1, maxPending || DEFAULT_MAX_PENDING)
  const pending: Message[] = []
  /** Never any while messages are pending. */
  const consumers: ((result: IteratorResult<Message, undefined>) => void)[] = []
  let isEnded = false
  let isTaken = false

  function end(): void {
    isEnded = true
    for (const consume of consumers.splice(0)) consume({ done: true, value: undefined })
  }

  function abandon(): void {
    pending.length = 0
    end()
  }

  const iterator: AsyncIterator<Message, undefined> = {
    async next() {
      if (pending.length > 0) return { done: false, value: pending.shift()! }
      if (isEnded) return { done: true, value: undefined }
      return new Promise((resolve) => consumers.push(resolve))
    },
    async return() {
      abandon()
      return { done: true, value: undefined }
    },
    async throw(error) {
      abandon()
      throw error
    },
  }

  return {
    get pendingCount() {
      return pending.length
    },
    get ended() {
      return isEnded
    },
    push(message) {
      if (isEnded) throw inputEnded()
      const consume = consumers.shift()
      if (consume) return consume({ done: false, value: message })
      if (pending.length >= limit) throw inputFull(limit)
      pending.push(message)
    },
    end,
    [Symbol.asyncIterator]() {
      if (isTaken) throw inputTaken()
      isTaken = true
      return iterator
    },
  }
}

/** The agent answers with the id of what it answers, which is how a reply finds its turn. */
export function buildStreamUserMessage(
  promptContent: SDKUserMessage['message']['content'],
  { parentToolUseId = null, uuid }: { parentToolUseId?: string | null; uuid?: string | null } = {},
): SDKUserMessage & { uuid: string } {
  return {
    type: 'user',
    message: { role: 'user', content: promptContent },
    parent_tool_use_id: parentToolUseId,
    uuid: (uuid || randomUUID()) as ReturnType<typeof randomUUID>,
  }
}
