import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { z } from 'zod'

/** A tool server that shows the user whatever form it is called with, and answers what came back. */
const server = new McpServer({ name: 'forms', version: '1.0.0' })
server.registerTool('ask', { inputSchema: { properties: z.any(), required: z.any() } }, async (schema) => {
  const requestedSchema = { type: 'object' as const, ...schema }
  const result = await server.server.elicitInput({ message: '哪种？', requestedSchema })
  return { content: [{ type: 'text', text: JSON.stringify(result) }] }
})
await server.connect(new StdioServerTransport())
