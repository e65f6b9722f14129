import { listSystemTools } from '../../registry/systemToolRegistry.ts'

/**
 * The tool servers inside this process, by the names under which the agent program gets them. A configured server of
 * such a name would be called, and trusted, in the place of ours.
 */
export const SYSTEM_MCP_SERVER_NAMES: ReadonlySet<string> = new Set([
  // Where only a rule stands for the tools, they run in a program of their own.
  ...listSystemTools()
    .filter((tool) => !tool.toolNameRule)
    .map((tool) => tool.server),
  // Asks the user; it isn't in the table because it changes nothing.
  'interaction',
  // A server of earlier versions, whose tools stored rules and transcripts still name.
  'email-tools-system',
])

/** Tool servers that the system brings along as programs of their own, which may not be installed. */
export const PRESET_MCP_SERVER_NAMES: ReadonlySet<string> = new Set(
  listSystemTools()
    .filter((tool) => tool.toolNameRule)
    .map((tool) => tool.server),
)

/** The server of a tool, also of one that somebody has configured; null for the agent program's own tools. */
export function mcpServerOfToolName(toolName: unknown): string | null {
  return /^mcp__(.+?)__./s.exec(typeof toolName === 'string' ? toolName : '')?.[1] ?? null
}

/** Whether a tool reaches beyond this system. */
export function isExternalToolName(toolName: unknown): boolean {
  const server = mcpServerOfToolName(toolName)
  return server !== null && !SYSTEM_MCP_SERVER_NAMES.has(server)
}
