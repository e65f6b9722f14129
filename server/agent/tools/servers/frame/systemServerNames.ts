import { listSystemTools } from '../../registry/systemToolRegistry.ts'

/** Tool servers that the system brings along as programs of their own, which may not be installed. */
export const PRESET_MCP_SERVER_NAMES: ReadonlySet<string> = new Set(
  listSystemTools()
    .filter((tool) => tool.toolNameRule)
    .map((tool) => tool.server),
)
