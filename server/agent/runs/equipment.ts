/*
 * Assembles what `buildClaudeOptions` needs in a fixed chain: tool servers go into the MCP
 * servers, these go into the hooks, and all of it goes into the options. Each step spreads the
 * earlier results over the frame, so the order of the calls can't be changed.
 */
import type { Environment } from '../../base/environment.ts'
import { createToolServers, type ToolServersNeeds } from '../tools/servers/index.ts'
import type { Decisions } from './decisions/index.ts'
import { createHooks, type ToolHooksNeeds } from './hooks/index.ts'
import type { RunFrame } from './index.ts'
import { createMcpServers, type McpServersNeeds } from './mcp/index.ts'
import { interactionServer } from './mcp/toolServers/interactionServer.ts'
import { createOptions, type OptionsNeeds } from './options/index.ts'
import { createSpawnHooks, type SpawnHookNeeds } from './process/spawnHook.ts'
import type { BuildClaudeOptions } from './types.ts'

export type EquipmentNeeds = SpawnHookNeeds &
  McpServersNeeds &
  ToolServersNeeds &
  ToolHooksNeeds &
  OptionsNeeds

/** What turns work with: options, hooks and tool servers. Nobody needs any of it before there is a turn. */
export function createEquipment(
  env: Environment,
  needs: EquipmentNeeds,
  frame: RunFrame & Decisions,
): { buildClaudeOptions: BuildClaudeOptions } {
  // In these spreads the later one wins: a server from `createToolServers` would replace an
  // interaction server of the same name.
  const toolServers = { ...interactionServer, ...createToolServers(env, needs) }
  const servers = createMcpServers(env, needs, frame, toolServers)
  const hooks = createHooks(env, needs, { ...frame, ...servers })
  return createOptions(env, needs, {
    ...frame,
    ...servers,
    ...hooks,
    createSpawnHook: createSpawnHooks(needs),
  })
}
