import type { RegisteredTool } from '@modelcontextprotocol/sdk/server/mcp.js'
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { McpServerConfig } from '../../live/agentSdk.ts'

/** A connector with more tools than this is worth a search. */
export const MCP_TOOL_DEFER_DEFAULT_THRESHOLD = 8

/** Which enterprise connectors there are for a run, as far as it matters here. */
export interface DeferringConnectors {
  available: readonly { key?: string | null; activation?: string | null; active?: boolean | null }[]
}

export type DeferReason =
  | 'platform_in_process'
  | 'not_cloud_managed'
  | 'activation_always'
  | 'not_activated'
  | 'tool_count_unknown'
  | 'on_demand_above_threshold'
  | 'on_demand_below_threshold'

export interface DeferDecision {
  defer: boolean
  reason: DeferReason
  toolCount: number | null
}

/** Which tool servers the model searches instead of reading all their schemas in its first prompt. */
export interface McpToolDeferPlan {
  enabled: boolean
  /** Whether the plan was applied, so that the agent program has to offer its search. */
  toolSearchEnabled: boolean
  threshold: number
  deferred: string[]
  alwaysLoad: string[]
  decisions: Record<string, DeferDecision>
  skipReason: 'disabled' | 'no_candidate' | 'in_process_always_load_unavailable' | null
}

type Servers = Record<string, McpServerConfig>
type ConnectorIndex = ReadonlyMap<string, { activation: string; active: boolean }>

export interface DeferOptions {
  connectorActivation?: DeferringConnectors | null | undefined
  /** The count from the last test of a server's connection; none is ever opened for it. */
  toolCountLookup(name: string): number | null | undefined
  env: Variables
}

/**
 * Decides and, when at least one server really is worth it, marks the others as always loaded: with the search
 * on, the agent program defers every tool that isn't exempted, and waits at its start for exempted servers.
 */
export function applyMcpToolDeferPlan(servers: Servers, options: DeferOptions): McpToolDeferPlan {
  const { connectorActivation, toolCountLookup, env } = options
  const plan: McpToolDeferPlan = {
    enabled: isMcpToolDeferEnabled(env),
    toolSearchEnabled: false,
    threshold: resolveMcpToolDeferThreshold(env),
    deferred: [],
    alwaysLoad: [],
    decisions: {},
    skipReason: null,
  }
  if (!plan.enabled) return { ...plan, skipReason: 'disabled' }

  const connectors = buildConnectorMetaIndex(connectorActivation)
  const entries = Object.entries(servers).filter(([, entry]) => isRecord(entry))
  for (const [name, entry] of entries) {
    plan.decisions[name] = classifyServer(name, entry, connectors, toolCountLookup, plan.threshold)
  }
  const isDeferred = ([name]: [string, McpServerConfig]) => plan.decisions[name]?.defer === true
  const exempted = entries.filter((entry) => !isDeferred(entry))
  if (exempted.length === entries.length) return { ...plan, skipReason: 'no_candidate' }
  // The platform's own tools are there in the first turn, whatever that costs.
  if (exempted.some(([, entry]) => isInProcess(entry) && !registeredToolsOf(entry))) {
    return { ...plan, skipReason: 'in_process_always_load_unavailable' }
  }

  for (const [, entry] of exempted) {
    if (isInProcess(entry)) markInProcessServerAlwaysLoad(entry)
    else Object.assign(entry, { alwaysLoad: true })
  }
  return {
    ...plan,
    toolSearchEnabled: true,
    deferred: entries.filter(isDeferred).map(([name]) => name),
    alwaysLoad: exempted.map(([name]) => name),
  }
}

/** The search has no option of its own. Where nobody asks for it, the agent sees its tools at once. */
export function applyToolSearchEnv<Env extends Variables>(
  agentEnv: Env,
  plan: Pick<McpToolDeferPlan, 'toolSearchEnabled'>,
): Env {
  return agentEnv.ENABLE_TOOL_SEARCH?.trim()
    ? agentEnv
    : Object.assign(agentEnv, { ENABLE_TOOL_SEARCH: String(plan.toolSearchEnabled) })
}

export function isMcpToolDeferEnabled({ KAVRO_MCP_TOOL_DEFER = '' }: Variables): boolean {
  return ['1', 'true', 'on', 'yes', 'enabled'].includes(KAVRO_MCP_TOOL_DEFER.trim().toLowerCase())
}

export function resolveMcpToolDeferThreshold({ KAVRO_MCP_DEFER_THRESHOLD = '' }: Variables): number {
  const threshold = Number.parseInt(KAVRO_MCP_DEFER_THRESHOLD, 10)
  return threshold >= 0 ? threshold : MCP_TOOL_DEFER_DEFAULT_THRESHOLD
}

/** By the name of the connector's server. A server that isn't here is none of the organisation's. */
export function buildConnectorMetaIndex(plan: DeferringConnectors | null | undefined): ConnectorIndex {
  const entries = (plan?.available ?? []).flatMap(({ key, activation, active }) => {
    const name = key?.trim()
    return name ? [[name, { activation: activation || 'always', active: active === true }] as const] : []
  })
  return new Map(entries)
}

function classifyServer(
  name: string,
  entry: McpServerConfig,
  connectors: ConnectorIndex,
  toolCountLookup: DeferOptions['toolCountLookup'],
  threshold: number,
): DeferDecision {
  const keep = (reason: DeferReason): DeferDecision => ({ defer: false, reason, toolCount: null })
  if (isInProcess(entry)) return keep('platform_in_process')
  const connector = connectors.get(name)
  if (!connector) return keep('not_cloud_managed')
  if (connector.activation === 'always') return keep('activation_always')
  if (!connector.active) return keep('not_activated')
  const toolCount = countTools(name, toolCountLookup)
  if (toolCount === null) return keep('tool_count_unknown')
  return toolCount > threshold
    ? { defer: true, reason: 'on_demand_above_threshold', toolCount }
    : { defer: false, reason: 'on_demand_below_threshold', toolCount }
}

/** A count that can't be read is unknown: the server then stays as it would be without all this. */
function countTools(name: string, lookup: DeferOptions['toolCountLookup']): number | null {
  try {
    const count = lookup(name)
    return Number.isFinite(count) ? (count as number) : null
  } catch {
    return null
  }
}

const isInProcess = (entry: McpServerConfig) => entry.type === 'sdk'

const ALWAYS_LOAD_META_KEY = 'anthropic/alwaysLoad'

type RegisteredTools = Record<string, Pick<RegisteredTool, '_meta' | 'disable' | 'enable'>>

/**
 * Keeps the tools of a server of this process in every first prompt. Of such a server the agent program gets
 * only the name, so the mark has to be in the list of tools that the server answers. False, with nothing
 * changed, when the server has no such list.
 */
export function markInProcessServerAlwaysLoad(entry: McpServerConfig | null | undefined): boolean {
  const tools = registeredToolsOf(entry)
  if (!tools) return false
  for (const tool of Object.values(tools)) tool._meta = { ...tool._meta, [ALWAYS_LOAD_META_KEY]: true }
  return true
}

/** The protocol library offers no way to change a registered tool's metadata but its own table. */
export function registeredToolsOf(entry: McpServerConfig | null | undefined): RegisteredTools | null {
  const instance: unknown = entry && 'instance' in entry ? entry.instance : null
  const tools = isRecord(instance) ? instance._registeredTools : null
  return isRecord(tools) ? (tools as RegisteredTools) : null
}
