import type { McpServerConfig } from '../../../live/agentSdk.ts'

/** A tool server outside this process, as a person, an organisation or a plugin has configured it. */
export interface ConfiguredMcpServer {
  type?: string
  /** Older name of the type. */
  transport?: string
  command?: string
  args?: readonly string[]
  env?: Readonly<Record<string, string>>
  url?: string
  headers?: Readonly<Record<string, string>>
  /** Comes from the organisation, which decides whether a run gets it. */
  cloudManaged?: boolean
  /** Was added in the workspace, not for all of them. */
  isOfWorkspace?: boolean
  [field: string]: unknown
}

/** What only the host reads. The agent program would take any change of it for another server and reconnect. */
const HOST_ONLY_FIELDS: ReadonlySet<string> = new Set([
  ...['useProxy', 'bypassProxy', 'autoProxy', 'autoProxyLocalFiles', 'enableMcpAutoAuth'],
  ...['enableTasks', 'tasks', 'taskTools', 'capabilities'],
  ...['cloudManaged', 'managedBy', 'installationId', 'kavro', 'injectedBy', 'isOfWorkspace'],
])

export function stripRuntimeOnlyMcpFields<Server extends object>(server: Server): Server {
  return Object.fromEntries(
    Object.entries(server).filter(([field]) => !HOST_ONLY_FIELDS.has(field)),
  ) as Server
}

export function transportOf({ type, transport, url }: ConfiguredMcpServer): string {
  return (type || transport || (url ? 'http' : 'stdio')).toLowerCase()
}

/** The server as the agent program gets it, which leaves out in silence whatever it can't make sense of. */
export function toAgentEntry(server: ConfiguredMcpServer): McpServerConfig {
  const { url, command } = server
  if (!url && !command) throw new Error('It has neither a command nor an address')
  const entry = stripRuntimeOnlyMcpFields(server)
  return (url ? { ...entry, type: transportOf(server) } : entry) as McpServerConfig
}
