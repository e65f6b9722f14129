import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { OpenVikingClient } from './openVikingClient.ts'
import { OpenVikingError } from './openVikingErrors.ts'

/** What routines learn comes from their own sessions. */
const CONVERSATION_MEMORY_POLICY = { memory_types: ['profile', 'preferences', 'entities', 'events'] }

/** Begins a session of the memory service for a conversation. Null when the service doesn't name it. */
export type CreateConversationSession = (
  client: Pick<OpenVikingClient, 'createSession'>,
  signal?: AbortSignal,
) => Promise<string | null>

export function createConversationSessions(log: Log): CreateConversationSession {
  /** A service that knows no such policy refuses the whole request; then it does without for good. */
  let isPolicyRefused = false

  async function createSession(
    client: Pick<OpenVikingClient, 'createSession'>,
    signal?: AbortSignal,
  ): Promise<string | null> {
    if (isPolicyRefused) return client.createSession({}, { signal })
    try {
      return await client.createSession({ memory_policy: CONVERSATION_MEMORY_POLICY }, { signal })
    } catch (error) {
      if (!(error instanceof OpenVikingError && [400, 422].includes(error.status ?? 0))) throw error
      isPolicyRefused = true
      log.warn('[OpenViking] 对话会话的 memory_policy 被拒收,本进程改为不带策略建会话:', {
        status: error.status,
        message: messageOf(error),
      })
      return client.createSession({}, { signal })
    }
  }

  return async (client, signal) => {
    const ref = await createSession(client, signal)
    if (!ref) log.warn('[OpenViking] createSession 未返回 session_id,归档链路本次降级')
    return ref
  }
}
