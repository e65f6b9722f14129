import type { SDKMessage } from '../../../runs/agentSdk.ts'

const TURN_ACTIVITY_TYPES: readonly string[] = [
  'assistant',
  'user',
  'stream_event',
  'tool_progress',
  'tool_use_summary',
]
const TURN_ACTIVITY_SYSTEM_SUBTYPES: readonly string[] = [
  'init',
  'thinking_tokens',
  'api_retry',
  'compact_boundary',
]

/** Whether a frame shows that the agent program is in the middle of a turn. */
export function isTurnActivity(message: SDKMessage): boolean {
  if (message.type === 'user' && 'isReplay' in message && message.isReplay) return false
  if (message.type === 'system') return TURN_ACTIVITY_SYSTEM_SUBTYPES.includes(message.subtype)
  return TURN_ACTIVITY_TYPES.includes(message.type)
}

/** Sub-agents and running tools go on speaking while the program itself is in no turn. */
export const isOfSubtask = (message: SDKMessage): boolean =>
  'parent_tool_use_id' in message && Boolean(message.parent_tool_use_id)
