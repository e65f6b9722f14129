/*
 * Puts together the tool servers of one run and decides which of them keep their tool schemas out
 * of the first prompt. The proxies are made once, and buildMcpServers mounts external servers
 * through the same ones that the returned object offers. A build mounts external servers, then the
 * host's own, merges both into one map and lays the defer plan over that map. The caller gets the
 * map together with the plan.
 */
import type { Environment } from '../../../base/environment.ts'
import { applyMcpToolDeferPlan } from '../options/mcpToolDefer.ts'
import type { McpServersOfRun, McpServersRun, OptionsParts } from '../options/parts.ts'
import type { RunCapabilities } from '../request/runCapabilities.ts'
import type { EmployeeContext } from '../types.ts'
import { type ExternalServersNeeds, mountExternalServers } from './external/mountExternalServers.ts'
import {
  createRemoteProxies,
  type EnterpriseConnectorMount,
  type RemoteProxies,
  type RemoteProxyNeeds,
} from './external/remoteProxy.ts'
import { createRuntimeHintStore, type RuntimeHintStore, type RuntimeHintsNeeds } from './runtimeHintStore.ts'
import { createCachedMcpToolCountLookup, type ToolCountsNeeds } from './toolCounts.ts'
import { mountToolServers } from './toolServers/mountToolServers.ts'
import type { HostToolServers } from './toolServers/toolServerRun.ts'
import {
  pruneAllowedToolsForUnavailableProjection,
  pruneConfirmationTokenGatedMcpTools,
} from './withheldTools.ts'

export type McpServersNeeds = ExternalServersNeeds & RemoteProxyNeeds & RuntimeHintsNeeds & ToolCountsNeeds

/** The tool servers of a run, and what follows from which of them it has. */
export interface McpServers
  extends RemoteProxies,
    RuntimeHintStore,
    Pick<OptionsParts, 'pruneAllowedToolsForUnavailableProjection' | 'pruneConfirmationTokenGatedMcpTools'> {
  buildMcpServers(
    run: McpServersRun & {
      enterpriseConnectorMounts: readonly EnterpriseConnectorMount[]
      employee?: EmployeeContext | null
    },
  ): Promise<McpServersOfRun>
}

export function createMcpServers(
  env: Environment,
  needs: McpServersNeeds,
  parts: Pick<RunCapabilities, 'getWorkRunCapability' | 'getTakeoverRun'>,
  toolServers: HostToolServers,
): McpServers {
  const { log, variables } = env
  const proxies = createRemoteProxies(env, needs)

  return {
    ...proxies,
    ...createRuntimeHintStore(env, needs),
    pruneAllowedToolsForUnavailableProjection,
    pruneConfirmationTokenGatedMcpTools,

    async buildMcpServers(run) {
      const { connectorActivation, request, workingDir } = run
      const external = await mountExternalServers(env, needs, proxies, run)
      // The host's own servers are spread last, so on an equal name they replace an external one.
      const servers = { ...external, ...(await mountToolServers(log, toolServers, parts, run)) }
      // The plan marks entries in this very map, for example with alwaysLoad, and the map is then
      // returned. It therefore has to come after both groups are merged, or the later ones would
      // go unmarked.
      const toolDeferPlan = applyMcpToolDeferPlan(servers, {
        connectorActivation,
        toolCountLookup: createCachedMcpToolCountLookup(env, needs, workingDir),
        env: variables,
      })
      const { threshold, deferred, alwaysLoad, skipReason } = toolDeferPlan
      const { conversationId } = request
      // A plan that defers something is logged as such, one that is enabled but defers nothing is
      // logged with its reason, and a disabled one leaves no line.
      if (deferred.length > 0) {
        const details = { conversationId, threshold, deferred, alwaysLoadCount: alwaysLoad.length }
        log.info('[McpToolDefer] 已激活连接器 schema 懒加载生效', details)
      } else if (toolDeferPlan.enabled) {
        log.info('[McpToolDefer] 未启用 tool search', { conversationId, threshold, skipReason })
      }
      return { servers, toolDeferPlan }
    },
  }
}
