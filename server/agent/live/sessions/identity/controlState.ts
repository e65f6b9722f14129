/*
 * Reduces a run's options to what can still change while its process runs; applyReconcile looks up
 * the mounted servers in such a state and merges in what each successful action brings.
 */
import type { McpServerConfig, Options, PermissionMode, Settings } from '../../../runs/agentSdk.ts'
import { changeableSettings } from '../../../runs/options/native/startSettings.ts'
import { stableHash } from './stableHash.ts'

export type McpFace = Readonly<Record<string, McpServerConfig>>

/** What can be changed in a running process. */
export interface LiveSessionControlState {
  readonly permissionMode: PermissionMode | null
  readonly model: string | null
  readonly flagSettings: Settings | null
  readonly flagSettingsHash: string
  readonly mcpServers: McpFace
}

export function buildLiveSessionControlState(
  options: Pick<Options, 'permissionMode' | 'model' | 'settings' | 'mcpServers'>,
): LiveSessionControlState {
  const flagSettings = changeableSettings(options.settings)
  // The server record is a shallow copy: names added to the options later don't show here, and
  // without servers it is {}, never null.
  return {
    permissionMode: options.permissionMode ?? null,
    model: options.model ?? null,
    flagSettings,
    flagSettingsHash: stableHash(flagSettings),
    mcpServers: { ...options.mcpServers },
  }
}
