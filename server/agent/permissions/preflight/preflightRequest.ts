import { resolve } from 'node:path'
import type { Variables } from '../../../base/processes.ts'
import { type ApprovalOptions, normalizeApprovalOptions } from '../approval/approvalOptions.ts'
import {
  type ActorScope,
  createDefaultActorScope,
  createPermissionCapability,
  detectEnvironment,
  type PermissionCapability,
} from '../approval/permissionRecords.ts'
import { firstText, toToolInput } from '../approval/toolInput.ts'

/** What the preflight has to know of a run, whoever asked for it. */
export interface PreflightContext extends ApprovalOptions {
  source: string
  workspaceId: string | null
  workspacePath: string
  taskId: string | null
  runId: string | null
  conversationId: string | null
  environment: string
  engine: string
  userMessage: string
  requestedCapabilities: PermissionCapability[]
  actorScope: ActorScope
  metadata: { legacyPermissionMode: unknown; hasLegacyToolsSettings: boolean }
}

export function normalizePreflightRequest(variables: Variables, payload: unknown): PreflightContext {
  const request = toToolInput(payload)
  const textOf = (...names: string[]) => firstText(request, names) || null
  const workspaceId = textOf('workspaceId', 'projectName')
  const workspacePath = resolve(textOf('cwd', 'projectPath', 'workspacePath') ?? '.')
  const { requestedCapabilities, actorScope, permissionMode = null, toolsSettings } = request
  return {
    source: textOf('preflightSource', 'source') ?? 'manual-run',
    workspaceId,
    workspacePath,
    taskId: textOf('taskId'),
    runId: textOf('runId', 'clientRequestId'),
    conversationId: textOf('conversationId', 'providerConversationRef', 'sessionId'),
    environment: textOf('environment') ?? detectEnvironment(variables),
    engine: textOf('engine') ?? 'claude',
    userMessage: textOf('userMessage', 'command') ?? '',
    requestedCapabilities: capabilitiesOf(requestedCapabilities),
    ...normalizeApprovalOptions(request),
    actorScope:
      (actorScope as ActorScope | null | undefined) ??
      createDefaultActorScope({ workspaceId, workspacePath }),
    metadata: { legacyPermissionMode: permissionMode, hasLegacyToolsSettings: Boolean(toolsSettings) },
  }
}

function capabilitiesOf(value: unknown): PermissionCapability[] {
  return (Array.isArray(value) ? value : []).map(toToolInput).flatMap((requested) => {
    const { capability, target } = requested
    if (typeof capability !== 'string') return []
    return [createPermissionCapability({ ...requested, capability, target: String(target ?? '') })]
  })
}
