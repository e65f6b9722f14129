/*
 * Gives others a narrow way to store one memory, together with a name for whoever it is stored
 * for. Calling the inner function picks the services of the present key, and both the name and the
 * later writes stay with those. A write ends as saved, as skipped with a reason, or with an error.
 */
import { archiveMessages } from './archiveMessages.ts'
import type { CreateConversationSession } from './conversationSession.ts'
import { isMemoryOn, type MemoryServices } from './memoryServices.ts'
import { isOpenVikingAuthError } from './openVikingErrors.ts'
import { type MemoryText, memoryMessage } from './writeMemory.ts'

/** For whoever tells the memory service that something of the organisation is there to be found. */
export function createDiscoveryMemory(
  { getOpenVikingServices }: Pick<MemoryServices, 'getOpenVikingServices'>,
  createSession: CreateConversationSession,
) {
  return () => {
    const services = getOpenVikingServices()
    const { baseUrl, owner } = services.config
    const skip = (reason: string) => ({ saved: false, skipped: true, reason })
    return {
      /** To whom it is told, so that nobody is told twice. */
      memoryIdentity: `${baseUrl} ${owner}`,
      memoryService: {
        isEnabled: () => isMemoryOn(services),
        async createOrUpdateMemory(memory: MemoryText) {
          // Asked again here, since the key may have been refused after isEnabled was read.
          if (!isMemoryOn(services)) return skip('disabled')
          try {
            const messages = [memoryMessage(memory)]
            const archived = await archiveMessages(services, createSession, { messages, known: null })
            return archived ? { saved: true, ...archived } : skip('missing-session-ref')
          } catch (error) {
            // A refused key counts as skipped; other failures reach the caller.
            if (isOpenVikingAuthError(error)) return skip('auth-revoked')
            throw error
          }
        },
      },
    }
  }
}
