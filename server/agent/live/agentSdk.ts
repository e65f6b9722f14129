import { createRequire } from 'node:module'

/**
 * The only door to the agent SDK: its types for everybody here, its functions for whoever awaits them.
 * The package is large, so it is loaded when the first run wants it, and then once.
 */
export type * from '@anthropic-ai/claude-agent-sdk'

export type AgentSdk = typeof import('@anthropic-ai/claude-agent-sdk')

export const loadAgentSdk = (): Promise<AgentSdk> => import('@anthropic-ai/claude-agent-sdk')

/**
 * The agent program that comes with the SDK, where only one can be meant. To choose between those of two C libraries,
 * the SDK has Node.js write a report about the whole process at every start, and meanwhile the server serves nobody.
 */
export function findAgentProgram(): string | undefined {
  if (process.platform !== 'linux') return undefined
  const { resolve } = createRequire(import.meta.url)
  const programs = ['', '-musl'].flatMap((library) => {
    try {
      return [resolve(`@anthropic-ai/claude-agent-sdk-linux-${process.arch}${library}/claude`)]
    } catch {
      return []
    }
  })
  return programs.length === 1 ? programs[0] : undefined
}
