import { randomUUID } from 'node:crypto'
import type { SDKUserMessage } from '../../../runs/agentSdk.ts'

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
