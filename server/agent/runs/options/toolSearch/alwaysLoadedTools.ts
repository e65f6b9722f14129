import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { McpServerConfig } from '../../agentSdk.ts'

export const ALWAYS_LOAD_META_KEY = 'anthropic/alwaysLoad'

type RegisteredTools = Record<string, { _meta?: Record<string, unknown> }>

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
