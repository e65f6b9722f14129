import { listSystemTools } from '../../tools/registry/systemToolRegistry.ts'

const TABLE = listSystemTools()

/** Tool servers that the system brings along as programs of their own. */
export const PRESET_MCP_SERVER_NAMES: ReadonlySet<string> = new Set(
  TABLE.filter((tool) => tool.toolNameRule).map((tool) => tool.server),
)

/**
 * The names of the host's own tool servers. A configured server of such a name would be called, and trusted, in
 * the place of ours.
 */
export const RESERVED_SYSTEM_MCP_SERVER_NAMES: ReadonlySet<string> = new Set([
  ...TABLE.map((tool) => tool.server).filter((server) => !PRESET_MCP_SERVER_NAMES.has(server)),
  // Asks the user; it isn't in the table because it changes nothing.
  'interaction',
  // A server of earlier versions, whose tools stored rules may still name.
  'email-tools-system',
])
