import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'

export interface AgentRuntimeHome {
  /** Prepares the folder in which agents find their settings. Never fails. */
  initializeAgentRuntimeConfig(): Promise<void>
}

/** The agent program knows a key by its end. */
const KEY_MARK_LENGTH = 20

export function createAgentRuntimeHome({ paths, log, stateFiles, variables }: Environment): AgentRuntimeHome {
  return {
    async initializeAgentRuntimeConfig() {
      log.info('🔧 Initializing Agent SDK runtime home...')
      try {
        paths.ensureUserClaudeHomeStructure('default')
        const keyMark = variables.ANTHROPIC_API_KEY?.trim().slice(-KEY_MARK_LENGTH) || null
        const complete = (current: unknown) => completeConfig(current, keyMark)
        const options = { damaged: 'setAside', mode: 0o600, withAgent: true } as const
        await stateFiles.update(paths.getUserClaudeConfigPath('default'), complete, options)
        log.info(`✅ Agent SDK runtime home ready: ${paths.getUserClaudeHomeDir('default')}`)
      } catch (error) {
        log.error('❌ Failed to initialize Agent SDK runtime home:', messageOf(error))
      }
    },
  }
}

/** The members without which the program asks a person; nothing when all of them are there. */
function completeConfig(current: unknown, keyMark: string | null): object | undefined {
  const config = membersOf(current) ?? {}
  const mcpServers = membersOf(config.mcpServers)
  const responses = membersOf(config.customApiKeyResponses) ?? {}
  const approved: unknown[] = Array.isArray(responses.approved) ? responses.approved : []
  const isKnown = keyMark === null || approved.includes(keyMark)
  if (mcpServers && approved === responses.approved && isKnown) return undefined
  return {
    ...config,
    mcpServers: mcpServers ?? {},
    customApiKeyResponses: { ...responses, approved: isKnown ? approved : [...approved, keyMark] },
  }
}

/** Null for a list and for whatever has no members. */
const membersOf = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown> | null) : null
