import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type {
  McpSdkServerConfigWithInstance,
  McpServerConfig,
  Options,
  PermissionMode,
  Query,
  Settings,
} from '../agentSdk.ts'

export type McpFace = Readonly<Record<string, McpServerConfig>>

/** What can be changed in a running process. */
export interface LiveSessionControlState {
  readonly permissionMode: PermissionMode | null
  readonly model: string | null
  readonly flagSettings: Settings | null
  readonly flagSettingsHash: string
  readonly mcpServers: McpFace
  /** When a skill has last come to the workspace or gone: the program only looks at folders that were there. */
  readonly skillsChangedAt: number
}

export function buildLiveSessionControlState(
  options: Pick<Options, 'permissionMode' | 'model' | 'settings' | 'mcpServers' | 'cwd'>,
): LiveSessionControlState {
  const flagSettings = changeableSettings(options.settings)
  return {
    permissionMode: options.permissionMode ?? null,
    model: options.model ?? null,
    flagSettings,
    flagSettingsHash: stableHash(flagSettings),
    mcpServers: { ...options.mcpServers },
    skillsChangedAt: skillsChangedAt(options.cwd),
  }
}

function skillsChangedAt(workspacePath = ''): number {
  const folder = join(workspacePath, '.claude', 'skills')
  return workspacePath === '' ? 0 : (statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0)
}

type ControlMethod = 'setPermissionMode' | 'setModel' | 'applyFlagSettings' | 'setMcpServers' | 'reloadSkills'

/** One control operation, and what the process has after it. */
export type ReconcileAction =
  | {
      [Method in ControlMethod]: {
        method: Method
        argument: Parameters<Query[Method]>[0]
        brings: Partial<LiveSessionControlState>
      }
    }[ControlMethod]
  | { method: 'offerTools'; argument: MoreTools[]; brings: Record<string, never> }

/** A tool server of the host's own. It stays with its process, and can offer more of its tools there. */
export interface OwnToolServer extends McpSdkServerConfigWithInstance {
  offered: ReadonlySet<string>
  offerMore(tools: Iterable<string>): void
}

interface MoreTools {
  server: OwnToolServer
  tools: string[]
}

export type ReconcilePlan =
  { ok: true; reason: null; actions: ReconcileAction[] } | { ok: false; reason: string; actions: [] }

/** Servers whose handlers ask the user through the bridges of the run that has built them. */
export const BRIDGE_BOUND_INPROCESS_MCP_SERVERS: ReadonlySet<string> = new Set(['interaction'])

/** What has to be changed in a process for a turn, or why it can't be. What isn't wanted explicitly stays. */
export function planReconcile(
  current: LiveSessionControlState,
  desired: Partial<LiveSessionControlState>,
): ReconcilePlan {
  const { permissionMode, model, flagSettings, flagSettingsHash, mcpServers, skillsChangedAt } = desired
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
  if (skillsChangedAt !== undefined && skillsChangedAt !== current.skillsChangedAt) {
    actions.push({ method: 'reloadSkills', argument: undefined, brings: { skillsChangedAt } })
  }
  const moreTools = findMoreTools(current.mcpServers, mcpServers)
  if (moreTools.length > 0) actions.push({ method: 'offerTools', argument: moreTools, brings: {} })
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

/** What this turn is to have of servers that are there already. None is taken away, as with the servers themselves. */
function findMoreTools(mounted: McpFace, wanted: McpFace = {}): MoreTools[] {
  return Object.entries(mounted).flatMap(([name, server]) => {
    const other = wanted[name]
    if (!isOwn(server) || !isOwn(other)) return []
    const tools = [...other.offered].filter((tool) => !server.offered.has(tool))
    return tools.length > 0 ? [{ server, tools }] : []
  })
}

const isOwn = (server: McpServerConfig | undefined): server is OwnToolServer =>
  server !== undefined && 'offerMore' in server

export interface McpChange {
  added: string[]
  removed: string[]
  /** By the name of the server. */
  errors: Record<string, string>
}

export interface AppliedReconcile {
  ok: boolean
  /** Why the process may not serve the turn. */
  reason: string | null
  error?: unknown
  /** Servers that hold the turn reference of the run that has built them. */
  addedInProcess: string[]
  /** Milliseconds of each control operation that was called. */
  durations: Partial<Record<ReconcileAction['method'], number>>
  mcp: McpChange
}

export type ControlOperations = Partial<Pick<Query, ControlMethod | 'mcpServerStatus'>>

interface Controls {
  current(): LiveSessionControlState
  change(next: Partial<LiveSessionControlState>): void
  answerLimitMs: number
}

const MCP_ERROR_MESSAGE_MAX = 300
/** The program waits until new servers are connected, for a minute; one that has just started goes on without them. */
const MOUNT_LIMIT_MS = 5_000

/** Fits a process to its next turn, and finds out whether it still answers at all. */
export async function applyReconcile(
  sdkQuery: ControlOperations,
  plan: ReconcilePlan,
  controls: Controls,
): Promise<AppliedReconcile> {
  const applied: AppliedReconcile = {
    ok: plan.ok,
    reason: plan.reason,
    addedInProcess: [],
    durations: {},
    mcp: normalizeSetMcpServersResult(null),
  }
  if (!plan.ok) return applied
  try {
    // Words for a process that hangs would wait there until somebody loses patience.
    if (sdkQuery.mcpServerStatus) await withTimeout(sdkQuery.mcpServerStatus(), controls.answerLimitMs)
  } catch (error) {
    return { ...applied, ok: false, reason: 'agent_silent', error }
  }
  for (const action of plan.actions) {
    const { method, brings } = action
    const mounted = controls.current().mcpServers
    const startedAt = performance.now()
    try {
      const answer = await perform(sdkQuery, action, controls.answerLimitMs)
      if (method === 'setMcpServers') {
        applied.mcp = normalizeSetMcpServersResult(answer)
        applied.addedInProcess = Object.entries(brings.mcpServers ?? {})
          .filter(([name, entry]) => !mounted[name] && isInProcessMcpServer(entry))
          .map(([name]) => name)
      }
    } catch (error) {
      return { ...applied, ok: false, reason: `${method}_failed`, error }
    } finally {
      applied.durations[method] = Math.round(performance.now() - startedAt)
    }
    controls.change(brings)
  }
  return applied
}

/** Only observed: servers that can't be reached make no turn fail. */
export function normalizeSetMcpServersResult(answer: unknown): McpChange {
  const { added, removed, errors } = isRecord(answer) ? answer : {}
  const names = (value: unknown) => (Array.isArray(value) ? value.map(String).sort() : [])
  const messages = isJsonObject(errors) ? Object.entries(errors) : []
  return {
    added: names(added),
    removed: names(removed),
    errors: Object.fromEntries(
      messages.map(([name, message]) => [name, String(message).slice(0, MCP_ERROR_MESSAGE_MAX)]),
    ),
  }
}

async function perform(
  sdkQuery: ControlOperations,
  { method, argument }: ReconcileAction,
  answerLimitMs: number,
): Promise<unknown> {
  if (method === 'offerTools') {
    for (const { server, tools } of argument) server.offerMore(tools)
    return null
  }
  const operation = sdkQuery[method] as ((argument: unknown) => Promise<unknown>) | undefined
  if (!operation) throw new Error(`The agent offers no ${method}`)
  const limitMs = method === 'setMcpServers' ? MOUNT_LIMIT_MS : answerLimitMs
  return withTimeout(operation.call(sdkQuery, argument), limitMs, { message: `${method}: no answer` })
}

/** What can't be put into words equals nothing, itself included: whoever compares takes the careful way. */
export function stableHash(value: unknown): string {
  return createHash('sha256').update(serialize(value), 'utf8').digest('hex').slice(0, 16)
}

function serialize(value: unknown): string {
  try {
    return JSON.stringify(value ?? null) ?? 'null'
  } catch {
    return `unserializable:${Math.random()}`
  }
}

export const START_SETTINGS = {
  // Hooks are programs, and skills and helpers of a folder that somebody sent bring some along. Those of the host run
  // all the same.
  disableAllHooks: true,
  // While planning, too, the host judges each call, not a further model that few providers have.
  useAutoModeDuringPlan: false,
  // Otherwise its vendor is asked about every site first, and where it can't be reached no page is fetched at all.
  skipWebFetchPreflight: true,
  // The program would delete conversations after a month, as soon as a routine runs.
  cleanupPeriodDays: 36_500,
  // Where no wall stands between them, the agent of one workspace could tell that of another what to do.
  crossSessionInbound: 'refuse',
} satisfies Settings

/** What of them a process can still be told when it runs; null for nothing. */
export function changeableSettings(settings: Options['settings']): Settings | null {
  if (typeof settings !== 'object') return null
  const changeable = Object.entries(settings).filter(([name]) => !(name in START_SETTINGS))
  return changeable.length > 0 ? Object.fromEntries(changeable) : null
}
