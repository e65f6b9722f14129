import { sanitizeSystemPathSegment } from '../../../base/appPaths.ts'
import { outsiderFileDenial } from '../../permissions/actors/outsiderFiles.ts'
import { type ToolDenial, untrustedToolDenial } from '../../permissions/actors/untrustedChannel.ts'
import type { Permissions, ProactiveRun } from '../../permissions/index.ts'
import { normalizeAdditionalDirectories } from '../options/policies.ts'
import type { RunCapabilities } from '../request/runCapabilities.ts'
import type { RunRequest } from '../request/runRequest.ts'

export interface ToolLimitsNeeds {
  permissions: Pick<Permissions, 'enforceLocalToolUse' | 'proactiveToolDenial'>
  work: {
    /** Why a delegated work may not make this call, which reaches for the material of another; null when it may. */
    workInboxToolDenial(
      run: ReturnType<RunCapabilities['getWorkRunCapability']>,
      toolInput: unknown,
    ): string | null
  }
}

export type RunRights = Pick<
  RunCapabilities,
  'getProactiveRun' | 'getTakeoverRun' | 'getWorkRunCapability' | 'takeoverToolDenial'
>

export interface LimitedCall {
  toolName: string
  input: unknown
  workingDir: string
  /** Where the agent's shell stands by now. */
  shellDirectory: string
  /** None while the process waits for its first turn. */
  request: RunRequest | null
}

export interface Refusal {
  /** Who refuses. */
  source: string
  /** Read by the model. */
  reason: string
  target?: string
}

const STOPPED_DUTY: ProactiveRun = { localEpoch: '', expired: true }

/**
 * What no approval preset lifts. The engine lets many calls through without asking the host, so this is asked
 * before every call; null when nothing speaks against it.
 */
export function findToolLimit(needs: ToolLimitsNeeds, rights: RunRights, call: LimitedCall): Refusal | null {
  const { toolName, input, workingDir, shellDirectory, request } = call
  const host = needs.permissions.enforceLocalToolUse({
    toolName,
    input,
    workingDir,
    shellDirectory,
    user: request ? sanitizeSystemPathSegment(String(request.userId || 'default')) : null,
    additionalDirectories: normalizeAdditionalDirectories(request?.executionPolicy.fileAccess, workingDir),
    runtimeChecks: request?.__runtime30?.preflight?.runtimeChecks ?? null,
  })
  if (host.decision === 'deny') return { ...host, reason: host.reason || blockedByHost(toolName) }
  if (!request) return null

  // A duty whose rights were taken back is no ordinary run.
  const isDuty = request.__runtime30?.channel === 'proactive'
  const duty = rights.getProactiveRun(request) ?? (isDuty ? STOPPED_DUTY : null)
  const { allowedTools } = request.toolPolicy
  const takeover = rights.getTakeoverRun(request)
  return (
    refusalOf('proactive-run', needs.permissions.proactiveToolDenial(duty, toolName)) ??
    refusalOf('takeover-run', rights.takeoverToolDenial(takeover, toolName)) ??
    refusalOf('untrusted-channel', untrustedToolDenial({ run: request, allowedTools, toolName, input })) ??
    refusalOf('untrusted-channel', outsiderFileDenial({ run: request, workingDir, toolName, input })) ??
    refusalOf('work-run', needs.work.workInboxToolDenial(rights.getWorkRunCapability(request), input))
  )
}

const blockedByHost = (toolName: string) => `Tool ${toolName} is blocked by host enforcement.`

function refusalOf(source: string, denial: ToolDenial | string | null): Refusal | null {
  if (!denial) return null
  return { source, reason: typeof denial === 'string' ? denial : denial.message }
}
