const SYSTEM_SERVERS = [
  ...(['workspace', 'workspace-files', 'artifact', 'document', 'git', 'runtime', 'snapshot'] as const),
  ...(['database', 'records', 'ledger', 'employee-memory', 'mail', 'connector-activation'] as const),
  ...(['routine-admin', 'academy', 'delegated-work'] as const),
  ...(['workspace-admin', 'employee-admin', 'skill-admin', 'knowledge', 'system-monitor'] as const),
  ...(['mivo-work', 'mivo-takeover', 'mivo-proactive', 'mivo-instructions'] as const),
] as const

export type SystemServerName = (typeof SYSTEM_SERVERS)[number]

/**
 * The tool servers inside this process, by the names under which the agent program gets them. A configured server of
 * such a name would be called, and trusted, in the place of ours.
 */
export const SYSTEM_MCP_SERVER_NAMES: ReadonlySet<string> = new Set([
  ...SYSTEM_SERVERS,
  // Asks the user; it has no place among the tools with rights because it changes nothing.
  'interaction',
  // A server of earlier versions, whose tools stored rules and transcripts still name.
  'email-tools-system',
])

/** The server of a tool, also of one that somebody has configured; null for the agent program's own tools. */
export function mcpServerOfToolName(toolName: unknown): string | null {
  return /^mcp__(.+?)__./s.exec(typeof toolName === 'string' ? toolName : '')?.[1] ?? null
}

/** Whether a tool reaches beyond this system. */
export function isExternalToolName(toolName: unknown): boolean {
  const server = mcpServerOfToolName(toolName)
  return server !== null && !SYSTEM_MCP_SERVER_NAMES.has(server)
}
