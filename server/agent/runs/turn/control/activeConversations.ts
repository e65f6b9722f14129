import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'
import type { ActiveConversation } from '../../request/engine/engineAdapter.ts'
import type { ActiveRuns } from '../activeRuns.ts'

/** Reads memory only and at once, so that whoever asks can act before anything changes. */
export function createListActiveConversations(
  activeRuns: ActiveRuns,
  registry: Pick<ConversationRegistry, 'getConversationProject' | 'getProviderConversationRef'>,
): () => ActiveConversation[] {
  return () =>
    activeRuns.list().map(({ handle }) => {
      const aliases = [...handle.aliases]
      const known = aliases.map((id) => registry.getProviderConversationRef(id)?.providerConversationRef)
      const project = aliases.map((id) => registry.getConversationProject(id)).find(Boolean)
      return {
        aliases,
        sessionId: known.find(Boolean) ?? aliases.at(-1) ?? null,
        projectName: project?.projectName ?? null,
        projectPath: project?.projectPath ?? null,
      }
    })
}
