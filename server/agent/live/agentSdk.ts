/**
 * The only door to the agent SDK: its types for everybody here, its functions for whoever awaits them.
 * The package is large, so it is loaded when the first run wants it, and then once.
 */
export type * from '@anthropic-ai/claude-agent-sdk'

export type AgentSdk = typeof import('@anthropic-ai/claude-agent-sdk')

export const loadAgentSdk = (): Promise<AgentSdk> => import('@anthropic-ai/claude-agent-sdk')
