import { isRecord } from '../../../../../contracts/isRecord.ts'
import { isJsonObject } from '../../../../base/jsonValues.ts'
import { withTimeout } from '../../../../base/withTimeout.ts'
import type { Query } from '../../../runs/agentSdk.ts'
import type { LiveSessionControlState } from './controlState.ts'
import { isInProcessMcpServer, type ReconcileAction, type ReconcilePlan } from './planReconcile.ts'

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

export type ControlOperations = Partial<Pick<Query, ReconcileAction['method'] | 'mcpServerStatus'>>

interface Controls {
  current(): LiveSessionControlState
  change(next: Partial<LiveSessionControlState>): void
  answerLimitMs: number
}

const MCP_ERROR_MESSAGE_MAX = 300
/** The program waits until new servers are connected. */
const MOUNT_LIMIT_MS = 60_000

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
  const operation = sdkQuery[method] as ((argument: unknown) => Promise<unknown>) | undefined
  if (!operation) throw new Error(`The agent offers no ${method}`)
  const limitMs = method === 'setMcpServers' ? MOUNT_LIMIT_MS : answerLimitMs
  return withTimeout(operation.call(sdkQuery, argument), limitMs, { message: `${method}: no answer` })
}
