/*
 * Settles which approval settings hold for a run when several places state them. The engine's
 * options go before what the request says, and the request's tool policy mostly fills gaps. The
 * result carries both the normalized overrides and their two lists, so these agree.
 */
import {
  type ApprovalOptions,
  normalizeToolOverrides,
  type ToolRule,
} from '../../../permissions/approval/approvalOptions.ts'
import { normalizeApprovalPreset } from '../../../permissions/approval/approvalPresets.ts'
import type { PermissionMode } from '../../agentSdk.ts'
import type { ToolPolicy } from '../../request/toolPolicy.ts'
import type { ToolSettings } from '../../types.ts'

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
  // The first mode that is neither null nor undefined wins: with 'default' from the engine and
  // 'plan' in the request, the run gets 'default'.
  const permissionMode =
    engineOptions?.permissionMode ?? request.executionPolicy?.permissionMode ?? request.permissionMode ?? null
  // Overrides are taken whole from one place, never merged. Only without them are allow and deny
  // put together, each by itself; an empty engine list counts as given and hides the policy's.
  const toolOverrides = normalizeToolOverrides(
    request.toolOverrides ??
      toolPolicy?.toolOverrides ?? {
        allow: engineOptions?.allowedTools ?? toolPolicy?.allowedTools,
        deny: engineOptions?.disallowedTools ?? toolPolicy?.disallowedTools,
      },
  )
  // A settled mode overrules the policy's skipPermissions, so 'plan' with true there still yields
  // false.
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
