import type { CreateConversationSession } from './conversationSession.ts'
import type { OpenVikingServices } from './memoryServices.ts'
import type { CommitAnswer, SessionMessage } from './openVikingClient.ts'
import { isOpenVikingNotFoundError } from './openVikingErrors.ts'

export interface ArchivedMessages extends CommitAnswer {
  sessionRef: string
  count: number
}

interface Archive {
  messages: readonly SessionMessage[]
  /** The session of the memory service that the conversation has already; the service may have lost it. */
  known: string | null
  /** Called as soon as there is one: whatever fails after that, the next turn goes on there. */
  keepSession?(sessionRef: string): void
  signal?: AbortSignal
}

/** Sends messages in order and has the service look through them. Null when it gives no session for them. */
export async function archiveMessages(
  { client }: Pick<OpenVikingServices, 'client'>,
  createSession: CreateConversationSession,
  { messages, known, keepSession, signal }: Archive,
): Promise<ArchivedMessages | null> {
  async function sendTo(sessionRef: string): Promise<ArchivedMessages> {
    for (const message of messages) await client.addMessage(sessionRef, message, { signal })
    const commit = await client.commitSession(sessionRef, { signal })
    return { ...commit, sessionRef, count: messages.length }
  }

  if (known) {
    try {
      return await sendTo(known)
    } catch (error) {
      if (!isOpenVikingNotFoundError(error)) throw error
    }
  }
  const sessionRef = await createSession(client, signal)
  if (!sessionRef) return null
  keepSession?.(sessionRef)
  return sendTo(sessionRef)
}

/** The turn as it was, without any note for the service: it wants the conversation itself. */
export function messagesOfTurn(turn: {
  userMessage: string
  assistantMessage: string
  runCompletedAt: string
}): SessionMessage[] {
  const said = [
    { role: 'user', text: turn.userMessage.trim() },
    { role: 'assistant', text: turn.assistantMessage.trim() },
  ] as const
  return said
    .filter(({ text }) => text !== '')
    .map(({ role, text }) => ({ role, parts: [{ type: 'text', text }], created_at: turn.runCompletedAt }))
}
