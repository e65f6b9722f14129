import { fileURLToPath } from 'node:url'
import type { FastifyPluginAsync } from 'fastify'
import { functionAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { type ConfigFilesNeeds, createConfigFiles, withoutSecrets } from './configFiles.ts'
import {
  createEffectiveServers,
  type EffectiveServers,
  type EffectiveServersNeeds,
} from './effectiveServers.ts'
import { createMcpHealth, type McpHealth } from './health.ts'
import type { InspectionNeeds } from './inspection.ts'
import { createManagedPresets, type ManagedPresets, type PresetsNeeds } from './presets/index.ts'
import { createRegistry, type Registry, type RegistryNeeds } from './registry.ts'
import {
  buildRemoteMcpServerConfig,
  mcpServerHasCapability,
  shouldUseRemoteMcpProxy,
} from './remoteServers.ts'
import { createMcpRoutes, type McpRoutesNeeds } from './routes.ts'
import { normalizeMcpToolOutputForSdk } from './toolResults.ts'

export type { HealthSnapshot } from './health.ts'

export type McpNeeds = ConfigFilesNeeds &
  EffectiveServersNeeds &
  InspectionNeeds &
  McpRoutesNeeds &
  PresetsNeeds &
  RegistryNeeds

/**
 * Tool servers from outside: programs and services that people, plugins and the organisation have added. They stand
 * in the agent's own configuration files; runs mount them, and `proxy/` stands between where a remote server can't
 * do without.
 */
export interface Mcp
  extends EffectiveServers,
    Registry,
    Pick<McpHealth, 'findHealthSnapshot' | 'listMcpHealthSnapshotsSync'>,
    Omit<ManagedPresets, 'presetRoutes'> {
  /** For a start, before the first agent runs: what people have had for long needs no new yes. */
  adoptUserServers(): Promise<void>
  /** Enciphers what people have typed in for their servers, where it still stands as it is. */
  sealSecrets(): Promise<void>
  mcpServerHasCapability: typeof mcpServerHasCapability
  shouldUseRemoteMcpProxy: typeof shouldUseRemoteMcpProxy
  /** The program through which the agent reaches a remote server. */
  getRemoteMcpProxyPath(): string
  normalizeMcpToolOutputForSdk: typeof normalizeMcpToolOutputForSdk
  withoutSecrets: typeof withoutSecrets
  /** Turns a remote server that the organisation has published into one that can be configured; fails when it isn't safe. */
  buildRemoteMcpServerConfig(
    serverId: string,
    definition: Record<string, unknown>,
    extras?: { secrets?: unknown; secretRef?: string },
  ): ReturnType<typeof buildRemoteMcpServerConfig>
  routes: FastifyPluginAsync
}

export function createMcp(env: Environment, needs: McpNeeds): Mcp {
  const files = createConfigFiles(env, needs)
  env.departures.workspace.add(({ folder }) => files.forgetWorkspaceServers(folder))
  env.departures.owner.add(files.forgetSecrets)
  const health = createMcpHealth(env)
  const registry = createRegistry(needs, files, health)
  const effective = createEffectiveServers(env, needs, files)
  const inspectMcpServer = functionAtFirstUse(async () =>
    (await import('./inspection.ts')).createInspection(needs, effective),
  )
  const { presetRoutes, ...presets } = createManagedPresets(env, needs)
  const mcpRoutes = createMcpRoutes(env, needs, { ...registry, ...health, files, inspectMcpServer })

  return {
    ...registry,
    ...effective,
    ...presets,
    adoptUserServers: files.adoptUserServers,
    sealSecrets: files.sealSecrets,
    findHealthSnapshot: health.findHealthSnapshot,
    listMcpHealthSnapshotsSync: health.listMcpHealthSnapshotsSync,
    mcpServerHasCapability,
    shouldUseRemoteMcpProxy,
    getRemoteMcpProxyPath: () => fileURLToPath(new URL('./proxy/remoteMcpProxy.ts', import.meta.url)),
    normalizeMcpToolOutputForSdk,
    withoutSecrets,
    buildRemoteMcpServerConfig: (serverId, definition, extras) =>
      buildRemoteMcpServerConfig(env.variables, serverId, definition, extras),

    async routes(app) {
      await app.register(mcpRoutes)
      await app.register(presetRoutes)
    },
  }
}
