import { canonicalJson } from '../../../../base/canonicalJson.ts'
import type { McpServerConfig, Query } from '../../../runs/agentSdk.ts'
import type { LiveSessionControlState, McpFace } from './controlState.ts'

type ControlMethod = 'setPermissionMode' | 'setModel' | 'applyFlagSettings' | 'setMcpServers'

/** One control operation, and what the process has after it. */
export type ReconcileAction = {
  [Method in ControlMethod]: {
    method: Method
    argument: Parameters<Query[Method]>[0]
    brings: Partial<LiveSessionControlState>
  }
}[ControlMethod]

export type ReconcilePlan =
  { ok: true; reason: null; actions: ReconcileAction[] } | { ok: false; reason: string; actions: [] }

/** Servers whose handlers ask the user through the bridges of the run that has built them. */
export const BRIDGE_BOUND_INPROCESS_MCP_SERVERS: ReadonlySet<string> = new Set(['interaction'])

/** What has to be changed in a process for a turn, or why it can't be. What isn't wanted explicitly stays. */
export function planReconcile(
  current: LiveSessionControlState,
  desired: Partial<LiveSessionControlState>,
): ReconcilePlan {
  const { permissionMode, model, flagSettings, flagSettingsHash, mcpServers } = desired
  const reason = mcpServers ? refuseFace(current.mcpServers, mcpServers) : null
  if (reason !== null) return { ok: false, reason, actions: [] }

  const actions: ReconcileAction[] = []
  if (
    permissionMode !== undefined &&
    (permissionMode ?? 'default') !== (current.permissionMode ?? 'default')
  ) {
    actions.push({
      method: 'setPermissionMode',
      argument: permissionMode ?? 'default',
      brings: { permissionMode },
    })
  }
  if (model !== undefined && model !== current.model) {
    actions.push({ method: 'setModel', argument: model ?? undefined, brings: { model } })
  }
  if (flagSettings !== undefined && flagSettingsHash !== current.flagSettingsHash) {
    // The program merges them into those it has: what is no longer set has to be taken back.
    const dropped = Object.keys(current.flagSettings ?? {}).map((name) => [name, null])
    actions.push({
      method: 'applyFlagSettings',
      argument: { ...Object.fromEntries(dropped), ...flagSettings },
      brings: { flagSettings, ...(flagSettingsHash !== undefined && { flagSettingsHash }) },
    })
  }
  const face = mcpServers && extendFace(current.mcpServers, mcpServers)
  if (face) actions.push({ method: 'setMcpServers', argument: face, brings: { mcpServers: face } })
  return { ok: true, reason: null, actions }
}

/** Its instance lives in this server and was built for one run. */
export const isInProcessMcpServer = (entry: McpServerConfig | undefined): boolean => entry?.type === 'sdk'

/** Nobody knows whether a handler of a mounted server still runs, so none is ever taken away. */
function refuseFace(mounted: McpFace, wanted: McpFace): string | null {
  const isInProcess = (name: string) => isInProcessMcpServer(mounted[name])
  const lost = Object.keys(mounted).filter(
    (name) => !wanted[name] || isInProcess(name) !== isInProcessMcpServer(wanted[name]),
  )
  const shrunk = lost.find(isInProcess)
  if (shrunk !== undefined) return `inprocess_mcp_face_shrunk:${shrunk}`
  if (lost.length > 0) return `mcp_ratchet_break:${lost.sort().join(',')}`
  const unreachable = Object.keys(wanted).find(
    (name) => !mounted[name] && BRIDGE_BOUND_INPROCESS_MCP_SERVERS.has(name),
  )
  return unreachable === undefined ? null : `inprocess_mcp_bridge_bound_added:${unreachable}`
}

/**
 * The whole set, because the program replaces it: mounted instances as they are, the others as they are wanted
 * now, so that a renewed access reaches its server. None when nothing has changed.
 */
function extendFace(mounted: McpFace, wanted: McpFace): Record<string, McpServerConfig> | null {
  const changed = Object.entries(wanted).filter(
    ([name, entry]) =>
      !mounted[name] ||
      (!isInProcessMcpServer(entry) && canonicalJson(entry) !== canonicalJson(mounted[name])),
  )
  return changed.length > 0 ? { ...mounted, ...Object.fromEntries(changed) } : null
}
