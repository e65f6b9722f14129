import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { ProactiveRun, ToolDenial } from '../../permissions/index.ts'

/** An execution session of a delegated work, which alone may hand in the work's outcome. */
export interface WorkRun {
  workId: string
  /** Also the client request id of the run's request. */
  runId: string
  workspaceId: string
  projectName: string
  contractHash: string
  ownerUserId: string | number
  localEpoch: string
  attemptNo?: number
  revoked: boolean
}

/** A session in which the assistant takes over a job from a room. */
export interface TakeoverRun {
  takeoverId: string
  kind: string
  trigger: string
  /** The room. */
  scope: { conversationId: string; workspaceId: string; userId: string }
  inboundMessageId: string | null
  /** The user's words that this turn answers. */
  inboundText: string
  inboundFileRefs: readonly unknown[]
  localEpoch: string
  revoked?: boolean
}

export interface RunCapabilitiesNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch'>
}

/** Any record that stands for a run request; its client request id names the run. */
export interface CapableRequest {
  clientRequestId?: string | null | undefined
}

type Revoke = () => void

/**
 * The rights of runs that the host starts itself. They live in memory only: whoever starts such a run
 * registers it, grants it to the request and revokes it at the end. Every use asks here again.
 */
export interface RunCapabilities {
  /** The record stays its owner's: what the run's tools note in it, the owner sees. */
  registerProactiveRun(id: string, run: ProactiveRun): Revoke
  grantProactiveRequest<Request extends CapableRequest>(request: Request, run: ProactiveRun): Request
  /** The very record that was registered, with whatever else its owner keeps there. */
  getProactiveRun<Run extends ProactiveRun>(request: CapableRequest): Run | null
  /** A duty may never ask the user. */
  assertProactiveInteraction(policy: { askUserQuestion?: unknown } | null | undefined): void

  registerWorkRun(runId: string, run: Omit<WorkRun, 'runId' | 'revoked'>): Revoke
  grantWorkRunRequest<Request extends CapableRequest>(request: Request, runId: string): Request
  getWorkRunCapability(request: CapableRequest): WorkRun | null

  registerTakeoverRun(runId: string, run: TakeoverRun): Revoke
  grantTakeoverRequest<Request extends CapableRequest>(request: Request, runId: string): Request
  /** Also after it was revoked, so that the run is never taken for an ordinary one of the assistant. */
  getTakeoverRun(request: CapableRequest): TakeoverRun | null
  isTakeoverRunActive(run: TakeoverRun): boolean
  takeoverToolDenial(
    run: TakeoverRun | null | undefined,
    toolName: string,
    options?: { assertEpoch?: (epoch: string) => unknown },
  ): ToolDenial | null
}

/** No JSON can set or carry these members of a request, while copies made in this process keep them. */
const PROACTIVE = Symbol('proactive run')
const WORK = Symbol('work run')
const TAKEOVER = Symbol('takeover run')

interface Granted extends CapableRequest {
  [PROACTIVE]?: ProactiveRun
  [WORK]?: WorkRun
  [TAKEOVER]?: TakeoverRun
}

export function createRunCapabilities(needs: RunCapabilitiesNeeds): RunCapabilities {
  const proactiveRuns = new Map<string, ProactiveRun>()
  const workRuns = new Map<string, WorkRun>()
  const takeoverRuns = new Map<string, TakeoverRun>()

  return {
    registerProactiveRun(id, run) {
      proactiveRuns.set(id, run)
      return () => removeOwn(proactiveRuns, id, run)
    },
    grantProactiveRequest(request, run) {
      if (proactiveRuns.get(request.clientRequestId ?? '') !== run) throw unregisteredRun('PROACTIVE')
      return { ...request, [PROACTIVE]: run }
    },
    getProactiveRun<Run extends ProactiveRun>(request: Granted) {
      const run = request[PROACTIVE]
      return run && proactiveRuns.get(request.clientRequestId ?? '') === run ? (run as Run) : null
    },
    assertProactiveInteraction(policy) {
      if (policy?.askUserQuestion !== 'deny') {
        throw new AppError('PROACTIVE_REQUIRES_ASK_USER_DENY', 'PROACTIVE_REQUIRES_ASK_USER_DENY')
      }
    },

    registerWorkRun(runId, details) {
      if (!runId || !details.workId)
        throw new AppError('INVALID_WORK_RUN_CAPABILITY', 'INVALID_WORK_RUN_CAPABILITY')
      const run = { ...details, runId, revoked: false }
      workRuns.set(runId, run)
      return () => {
        run.revoked = true
        removeOwn(workRuns, runId, run)
      }
    },
    grantWorkRunRequest(request, runId) {
      const run = workRuns.get(runId)
      if (!run || request.clientRequestId !== runId) throw unregisteredRun('WORK')
      return { ...request, [WORK]: run }
    },
    getWorkRunCapability(request: Granted) {
      const run = request[WORK]
      return run && !run.revoked && workRuns.get(request.clientRequestId ?? '') === run ? run : null
    },

    registerTakeoverRun(runId, run) {
      takeoverRuns.set(runId, run)
      return () => {
        run.revoked = true
        removeOwn(takeoverRuns, runId, run)
      }
    },
    grantTakeoverRequest(request, runId) {
      const run = takeoverRuns.get(runId)
      if (!run || request.clientRequestId !== runId) throw unregisteredRun('TAKEOVER')
      return { ...request, [TAKEOVER]: run }
    },
    getTakeoverRun: (request: Granted) => request[TAKEOVER] ?? null,
    isTakeoverRunActive: (run) => !run.revoked,
    takeoverToolDenial: (run, toolName, { assertEpoch } = {}) =>
      takeoverToolDenial(run, toolName, assertEpoch ?? ((epoch) => needs.identity.assertCurrentEpoch(epoch))),
  }
}

/** A later run may have been registered under the same id. */
function removeOwn<Run>(runs: Map<string, Run>, id: string, run: Run): void {
  if (runs.get(id) === run) runs.delete(id)
}

const TAKEOVER_TOOL_PREFIX = 'mcp__mivo-takeover__'

/** Beside every tool of the takeover server. */
export const TAKEOVER_ALLOWED_TOOLS: ReadonlySet<string> = new Set([
  ...['Read', 'Glob', 'Grep', 'LS'],
  ...['mcp__mivo-work__get_work', 'mcp__mivo-work__list_work_targets', 'mcp__mivo-work__supply_work'],
])

/** Holds a room takeover to looking and to its own tools; null when nothing speaks against the call. */
export function takeoverToolDenial(
  run: TakeoverRun | null | undefined,
  toolName: string,
  assertEpoch: (epoch: string) => unknown,
): ToolDenial | null {
  if (!run) return null
  if (run.revoked) return denial('TAKEOVER_STOPPED', toolName)
  try {
    assertEpoch(run.localEpoch)
  } catch (error) {
    return denial(codeOf(error) ?? messageOf(error), toolName)
  }
  const isAllowed = TAKEOVER_ALLOWED_TOOLS.has(toolName) || toolName.startsWith(TAKEOVER_TOOL_PREFIX)
  return isAllowed ? null : denial('TAKEOVER_TOOL_NOT_ALLOWED', toolName)
}

const denial = (code: string, tool: string): ToolDenial => ({
  behavior: 'deny',
  message: JSON.stringify({ executed: false, code, tool }),
})

/** The host party that starts such a run has to register it first. */
const unregisteredRun = (kind: 'PROACTIVE' | 'WORK' | 'TAKEOVER') =>
  new AppError(`UNREGISTERED_${kind}_RUN`, `UNREGISTERED_${kind}_RUN`)
