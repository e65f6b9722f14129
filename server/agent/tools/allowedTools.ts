import type { Environment } from '../../base/environment.ts'
import type { Permissions } from '../permissions/index.ts'
import type { WorkspaceCapabilitySnapshot } from './capabilities/workspaceCapabilitySnapshot.ts'
import type { RuntimeToolProjection, WordsFrom } from './projection/runtimeToolProjection.ts'
import { mcpToolName } from './registry/mcpToolName.ts'

export interface ChannelNeeds {
  permissions: Pick<Permissions, 'isUntrustedExternalChannel' | 'getUntrustedChannelName'>
}

/** Each adds tools to a run's own list of allowed tools. */
export interface AllowedTools {
  /** Those that the run's intents bring. */
  extendAllowedToolsForRuntimeProjection(
    allowedTools: unknown,
    projection: Pick<RuntimeToolProjection, 'allowedTools'>,
    run: WordsFrom,
  ): string[]
  /** Those of the databases that are bound to the workspace. */
  extendAllowedToolsForWorkspaceCapabilities(
    allowedTools: unknown,
    snapshot: Pick<WorkspaceCapabilitySnapshot, 'runtimeExposure'>,
    run: WordsFrom,
  ): string[]
}

export function createAllowedTools(env: Environment, needs: ChannelNeeds): AllowedTools {
  return {
    extendAllowedToolsForRuntimeProjection: (allowedTools, projection, run) =>
      extend(env, needs, allowedTools, run, {
        tools: projection.allowedTools,
        whenSkipped: '[RuntimeToolProjection] 外部不可信通道，跳过意图工具投影',
      }),

    extendAllowedToolsForWorkspaceCapabilities: (allowedTools, { runtimeExposure }, run) =>
      extend(env, needs, allowedTools, run, {
        tools: runtimeExposure.tools.database.map((tool) =>
          tool.startsWith('mcp__') ? tool : mcpToolName('database', tool),
        ),
        whenSkipped: '[WorkspaceCapability] 外部不可信通道，跳过能力工具扩展',
      }),
  }
}

/**
 * An empty list means that the run allows everything, and stays empty. On a channel that outsiders write to,
 * the run's own list is the last word: an injected mail must not make the agent query a database and send the
 * result away.
 */
function extend(
  env: Environment,
  needs: ChannelNeeds,
  allowedTools: unknown,
  run: WordsFrom,
  more: { tools: readonly string[]; whenSkipped: string },
): string[] {
  const own: string[] = Array.isArray(allowedTools) ? [...allowedTools] : []
  if (needs.permissions.isUntrustedExternalChannel(run)) {
    env.log.warn(more.whenSkipped, { channel: needs.permissions.getUntrustedChannelName(run) })
    return own
  }
  return own.length === 0 ? own : [...new Set([...own, ...more.tools])]
}
