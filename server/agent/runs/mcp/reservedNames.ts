import { listSystemTools } from '../../tools/registry/systemToolRegistry.ts'
import { SYSTEM_MCP_SERVER_NAMES } from '../../tools/servers/frame/systemServerNames.ts'

/** Tool servers that the system brings along as programs of their own. */
export const PRESET_MCP_SERVER_NAMES: ReadonlySet<string> = new Set(
  listSystemTools()
    .filter((tool) => tool.toolNameRule)
    .map((tool) => tool.server),
)

/** A configured server of such a name would be called, and trusted, in the place of ours. */
export const RESERVED_SYSTEM_MCP_SERVER_NAMES = SYSTEM_MCP_SERVER_NAMES
