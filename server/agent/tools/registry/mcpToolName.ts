/** The name under which the model calls a tool of a server. */
export function mcpToolName(server: string, tool: string): string {
  return `mcp__${server}__${tool}`
}

/** The parts of such a name; null for any other text. */
export function parseMcpToolName(name: unknown): { server: string; tool: string } | null {
  const match = /^mcp__([^_-]+(?:-[^_-]+)*)__(.+)$/s.exec(typeof name === 'string' ? name : '')
  return match ? { server: match[1]!, tool: match[2]! } : null
}
