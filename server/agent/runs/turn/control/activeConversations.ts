/*
 * Lists the active runs, one entry for each, with the ids and the project of its conversation.
 * Nothing is kept between calls.
 */
import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'
import type { ActiveConversation } from '../../request/engine/engineAdapter.ts'
import type { ActiveRuns } from '../activeRuns.ts'

/** Reads memory only and at once, so that whoever asks can act before anything changes. */
export function createListActiveConversations(
  activeRuns: ActiveRuns,
  { getConversationProject }: Pick<ConversationRegistry, 'getConversationProject'>,
): () => ActiveConversation[] {
  return () =>
    activeRuns.list().map(({ handle, latestProviderConversationRef }) => {
      const aliases = [...handle.aliases]
      // The project may be registered under any of the ids, so the first that has one wins.
      const project = aliases.map(getConversationProject).find(Boolean)
      // Without a provider reference, aliases a and b give b; without aliases, null.
      return {
        aliases,
        sessionId: latestProviderConversationRef ?? aliases.at(-1) ?? null,
        projectName: project?.projectName ?? null,
        projectPath: project?.projectPath ?? null,
      }
    })
}
