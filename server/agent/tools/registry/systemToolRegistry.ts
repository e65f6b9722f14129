import { ASSISTANT_SERVERS } from './assistantServers.ts'
import { mcpToolName, parseMcpToolName } from './mcpToolName.ts'
import type { SystemToolEntry } from './systemToolEntry.ts'
import { ANY_TOOL, type ToolServer } from './toolRow.ts'
import { WORKSPACE_SERVERS } from './workspaceServers.ts'

/** Conditions that must all hold; an absent one lets everything through. */
interface SystemToolFilter {
  server?: string
  servers?: readonly string[]
  toolPack?: string
  toolPacks?: readonly string[]
  defaultExposure?: SystemToolEntry['defaultExposure']
  actor?: string
  taskIntent?: string
}

const TABLE: readonly SystemToolEntry[] = [...WORKSPACE_SERVERS, ...ASSISTANT_SERVERS].flatMap(entriesOf)
const BY_NAME = new Map(TABLE.map((entry) => [mcpToolName(entry.server, entry.name), entry]))

/** The matching tools in the table's order. Callers may change what they get. */
export function listSystemTools(filter: SystemToolFilter = {}): SystemToolEntry[] {
  return TABLE.filter((entry) => passes(entry, filter)).map((entry) => structuredClone(entry))
}

export function getSystemToolMetadata(server: string, name: string): SystemToolEntry | null {
  return copyOf(BY_NAME.get(mcpToolName(server, name)))
}

/** The entry of a tool by the name under which the model calls it. */
export function getSystemToolMetadataForMcpToolName(toolName: unknown): SystemToolEntry | null {
  const parsed = parseMcpToolName(toolName)
  if (!parsed) return null
  return copyOf(
    BY_NAME.get(mcpToolName(parsed.server, parsed.tool)) ?? BY_NAME.get(mcpToolName(parsed.server, ANY_TOOL)),
  )
}

/** What the user is told a tool does. Null has to become a general wording, never the tool's identifier. */
export function getSystemToolUserLabel(toolName: unknown): string | null {
  return getSystemToolMetadataForMcpToolName(toolName)?.userLabel ?? null
}

/** The names under which the model calls the matching tools; a pattern stands for a server whose list isn't ours. */
export function listSystemMcpToolNames(filter: SystemToolFilter = {}): string[] {
  return TABLE.filter((entry) => passes(entry, filter)).map(calledName)
}

/** The tools of which every execution is confirmed: the host has to hear of their calls under every preset. */
export function listConfirmationGatedMcpToolNames(): string[] {
  return TABLE.filter((entry) => entry.requiresConfirmation).map(calledName)
}

export const ALWAYS_ON_SYSTEM_MCP_TOOLS: readonly string[] = Object.freeze(
  listSystemMcpToolNames({ defaultExposure: 'always_on' }),
)

function entriesOf(block: ToolServer): SystemToolEntry[] {
  return Object.entries(block.tools).map(([name, row]) => ({
    server: block.server,
    name,
    ...(name === ANY_TOOL && { toolNameRule: mcpToolName(block.server, ANY_TOOL) }),
    toolPack: block.toolPack ?? block.server,
    defaultExposure: block.defaultExposure ?? 'task_scoped',
    allowedActors: block.allowedActors,
    ...row,
    audit: {
      ...row.audit,
      ...(row.audit.requiresConfirmationId && {
        operationFamily: block.operationFamily ?? block.server,
      }),
    },
  }))
}

function passes(entry: SystemToolEntry, filter: SystemToolFilter): boolean {
  return (
    (filter.server === undefined || entry.server === filter.server) &&
    (filter.servers === undefined || filter.servers.includes(entry.server)) &&
    (filter.toolPack === undefined || entry.toolPack === filter.toolPack) &&
    (filter.toolPacks === undefined || filter.toolPacks.includes(entry.toolPack)) &&
    (filter.defaultExposure === undefined || entry.defaultExposure === filter.defaultExposure) &&
    (filter.actor === undefined || entry.allowedActors.some((actor) => actor === filter.actor)) &&
    (filter.taskIntent === undefined ||
      !entry.taskIntents?.length ||
      entry.taskIntents.includes(filter.taskIntent))
  )
}

function calledName(entry: SystemToolEntry): string {
  return mcpToolName(entry.server, entry.name)
}

function copyOf(entry: SystemToolEntry | undefined): SystemToolEntry | null {
  return entry ? structuredClone(entry) : null
}
