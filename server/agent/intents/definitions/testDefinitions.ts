import type { RunRequest } from '../runRequest.ts'
import { createTestIntents } from '../testIntents.ts'

/** All intents of the system, and what they make of a run. */
export function createTestDefinitions(options: Parameters<typeof createTestIntents>[0] = {}) {
  const test = createTestIntents(options)
  const { intents } = test

  function project(run: RunRequest) {
    const resolved = intents.resolveIntents(run)
    const projected = intents.projectIntentExposure(resolved)
    const { mcpServers, runtimeExposureTools: tools, unavailable } = projected
    return {
      ...projected,
      reason: intents.resolveIntentProjectionReason(resolved),
      guidance: intents
        .renderIntentGuidanceLines({
          actorType: run.actorType ?? null,
          mcpServers,
          unavailable,
          runtimeExposure: { tools },
        })
        .join('\n'),
    }
  }

  return {
    ...test,
    project,
    /** The tool servers that a run gets. */
    mounted(run: RunRequest): string[] {
      const { mcpServers } = project(run)
      return Object.keys(mcpServers).filter((server) => mcpServers[server])
    },
    /** The intents that a message shows by its own words and files. */
    recognised(run: RunRequest): string[] {
      const { matches } = intents.resolveIntents(run)
      return matches.filter(({ source }) => source === 'fast' || source === 'files').map(({ key }) => key)
    },
  }
}

export const agent = { actorType: 'workspace_agent' }
export const mivo = { actorType: 'mivo' }
