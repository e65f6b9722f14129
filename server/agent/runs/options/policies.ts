import { resolve } from 'node:path'
import { DECISION_TIMEOUT_MAX } from '../../../../contracts/decisions/decisionTimeouts.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { PermissionMode } from '../../live/agentSdk.ts'
import type { RunMcpTimeouts } from '../../live/index.ts'
import {
  type ApprovalOptions,
  normalizeToolOverrides,
  type ToolRule,
} from '../../permissions/approval/approvalOptions.ts'
import { normalizeApprovalPreset } from '../../permissions/approval/approvalPresets.ts'
import { fieldsOf } from '../request/fieldsOf.ts'
import { normalizeInteractionPolicy, type ToolPolicy } from '../request/runRequest.ts'
import type { InteractionSettings, ToolSettings } from '../types.ts'

/** How the agent's questions are handled in a run. */
export function buildInteractionSettings(
  { interactionPolicy }: { interactionPolicy?: unknown },
  variables: Variables,
): InteractionSettings {
  const { timeoutMs } = fieldsOf(interactionPolicy)
  return {
    ...normalizeInteractionPolicy(interactionPolicy, false, variables),
    timeoutMs: typeof timeoutMs === 'number' ? timeoutMs : null,
  }
}

/** One that hangs must give up long before the silence of the agent ends a turn that waits for it. */
const CONNECT_TIMEOUT_MS = 60_000
const TOOL_TIMEOUT_MS = 300_000
/** Any question has ended by then, and its tool still has time to say so. */
const MANUAL_INTERACTION_TIMEOUT_MS = DECISION_TIMEOUT_MAX + 5 * 60_000
/** A timer that is set to more than this fires at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/** A question to the user travels as a call of a tool, which must not time out before its answer. */
export function resolveRunMcpTimeoutEnv(
  { askUserQuestion }: Pick<InteractionSettings, 'askUserQuestion'>,
  variables: Variables,
): RunMcpTimeouts {
  const connecting = wholeMilliseconds(variables.MCP_TIMEOUT) ?? CONNECT_TIMEOUT_MS
  const answering = wholeMilliseconds(variables.MCP_TOOL_TIMEOUT) ?? TOOL_TIMEOUT_MS
  const asText = (milliseconds: number) => String(Math.min(milliseconds, LONGEST_TIMER_MS))
  return {
    mcpTimeoutMs: asText(connecting),
    mcpToolTimeoutMs: asText(
      askUserQuestion === 'manual' ? Math.max(answering, MANUAL_INTERACTION_TIMEOUT_MS) : answering,
    ),
  }
}

/** Null for anything but a positive whole number. */
export function wholeMilliseconds(value: string | undefined): number | null {
  const number = Number(value?.trim() || Number.NaN)
  return Number.isInteger(number) && number > 0 ? number : null
}

type Loose<Fields> = { [Name in keyof Fields]?: Fields[Name] | null | undefined }

/** What a run says about its tools, in all the places where it may stand. */
export interface ToolSettingsRequest extends Loose<ApprovalOptions> {
  permissionMode?: PermissionMode | null
  executionPolicy?: { permissionMode?: PermissionMode | null } | null
  toolPolicy?: (Loose<Omit<ToolPolicy, 'permissionMode'>> & { permissionMode?: PermissionMode | null }) | null
}

/** The approval settings as the engine gets them. */
export interface EngineSettings {
  permissionMode?: PermissionMode | null
  allowedTools?: readonly ToolRule[] | null
  disallowedTools?: readonly ToolRule[] | null
}

export function buildToolSettings(
  request: ToolSettingsRequest,
  engineOptions?: EngineSettings | null,
): ToolSettings {
  const { toolPolicy } = request
  const permissionMode =
    engineOptions?.permissionMode ?? request.executionPolicy?.permissionMode ?? request.permissionMode ?? null
  const toolOverrides = normalizeToolOverrides(
    request.toolOverrides ??
      toolPolicy?.toolOverrides ?? {
        allow: engineOptions?.allowedTools ?? toolPolicy?.allowedTools,
        deny: engineOptions?.disallowedTools ?? toolPolicy?.disallowedTools,
      },
  )
  return {
    permissionMode,
    approvalPreset: normalizeApprovalPreset(request.approvalPreset ?? toolPolicy?.approvalPreset),
    planMode: request.planMode === true || permissionMode === 'plan',
    toolOverrides,
    allowedTools: toolOverrides.allow,
    disallowedTools: toolOverrides.deny,
    skipPermissions: permissionMode
      ? permissionMode === 'bypassPermissions'
      : toolPolicy?.skipPermissions === true,
    enableMcpAutoAuth: toolPolicy?.enableMcpAutoAuth !== false,
  }
}

const DIRECTORY_LISTS = [
  'additionalDirectories',
  'allowedDirectories',
  'directories',
  'paths',
  'allowedPaths',
]

/** The directories beside the working directory that a run may use, each once, whatever form names them. */
export function normalizeAdditionalDirectories(fileAccess: unknown, workingDir: string): string[] {
  const own = resolve(workingDir)
  const directories = listsIn(fileAccess)
    .filter((entry) => typeof entry === 'string')
    .flatMap((entry) => (entry.trim() ? [resolve(own, entry)] : []))
    .filter((directory) => directory !== own)
  return [...new Set(directories)]
}

function listsIn(fileAccess: unknown): unknown[] {
  if (Array.isArray(fileAccess)) return fileAccess
  if (!isRecord(fileAccess)) return [fileAccess]
  return DIRECTORY_LISTS.flatMap((name) => {
    const list = fileAccess[name]
    return Array.isArray(list) ? list : []
  })
}

/** Longer than any command of the agent may take: whatever is silent for so long has hung. */
const TOOL_SILENCE_MS = 30 * 60_000

/** How long the agent may say nothing, and how long a running tool may. */
export function watchdogLimits(livenessTimeoutMs: number, variables: Variables) {
  const toolTimeoutMs = wholeMilliseconds(variables.MCP_TOOL_TIMEOUT) ?? 0
  const longest = Math.max(TOOL_SILENCE_MS, 3 * livenessTimeoutMs, toolTimeoutMs + livenessTimeoutMs)
  return { livenessTimeoutMs, toolSilenceTimeoutMs: Math.min(longest, LONGEST_TIMER_MS) }
}
