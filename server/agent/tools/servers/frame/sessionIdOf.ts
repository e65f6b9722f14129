import type { ToolServerRun } from '../../../runs/index.ts'

/**
 * The name that the present conversation keeps. In its first turn the agent program gives it one only after the
 * tools were made, and until then it goes by another.
 */
export const sessionIdOf = ({ providerConversationRef, conversationId }: ToolServerRun['turnRef']): string =>
  providerConversationRef ?? conversationId ?? ''
