import { readFile } from 'node:fs/promises'
import type { Environment } from '../../../../base/environment.ts'
import type { AgentSdk, SessionStore, SessionStoreEntry } from '../../agentSdk.ts'
import type { AgentEngineAdapter } from '../../request/engine/engineAdapter.ts'
import { findAgentTranscript } from '../agentTranscript.ts'

/** Has the SDK read a conversation from the agent home of its user; by itself it would look into the server's own. */
export function createGetMessages(
  env: Pick<Environment, 'paths'>,
  { loadAgentSdk }: { loadAgentSdk(): Promise<AgentSdk> },
): AgentEngineAdapter['getMessages'] {
  return async (conversationId, { userId } = {}) => {
    const { getSessionMessages } = await loadAgentSdk()
    const path = await findAgentTranscript(env, String(userId || 'default'), conversationId)
    if (!getSessionMessages || !path) return []
    const store: SessionStore = {
      append: async () => {},
      load: async () => (await readFile(path, 'utf8')).split('\n').flatMap(parseLine),
    }
    return getSessionMessages(conversationId, { sessionStore: store })
  }
}

/** The last line may be half written. */
function parseLine(line: string): SessionStoreEntry[] {
  try {
    return line ? [JSON.parse(line) as SessionStoreEntry] : []
  } catch {
    return []
  }
}
