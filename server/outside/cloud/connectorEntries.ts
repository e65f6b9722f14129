import { isJsonObject, listOf } from '../../base/data/jsonValues.ts'

/** An entry of the organisation's connector lists, as the cloud delivers it. */
type Entry = Record<string, unknown>

/** Parts the delivered connectors into tool servers and the others, each key once. */
export function splitConnectorsByKind(entitlements: Entry): {
  mcpPresets: Entry[]
  connectorPresets: Entry[]
} {
  const connectors = entriesOf(entitlements.connectors)
  const mcp = entitlements.mcp_presets ?? entitlements.mcpPresets ?? entitlements.mcp
  const presets = entriesOf(entitlements.connector_presets ?? entitlements.connectorPresets)
  return {
    mcpPresets: uniqueByKey([...connectors.filter(isToolServer), ...entriesOf(mcp)]),
    connectorPresets: uniqueByKey([...connectors, ...presets].filter((entry) => !isToolServer(entry))),
  }
}

/** A mailbox password is never stored with the organisation's configuration. */
export function stripEmailConnectorSecrets(entry: Entry): Entry {
  if (!isMailEntry(entry)) return entry
  const stripped: Entry = { ...without(entry, 'password', 'secret', 'token'), secrets: {} }
  for (const name of ['auth', 'config']) {
    if (isJsonObject(entry[name])) stripped[name] = without(entry[name], 'password')
  }
  return stripped
}

export function isMailEntry(entry: Entry): boolean {
  const { kind, type, connectorType, connectorFamily, definitionId, definition } = entry
  const channel = isJsonObject(definition) ? definition.channel : undefined
  const names = [kind, type, connectorType, connectorFamily, definitionId, channel]
  return names.some((name) => /email|imap|smtp/i.test(String(name ?? '')))
}

const isToolServer = (entry: Entry) => /^mcp/i.test(String(entry.kind ?? ''))

function uniqueByKey(entries: readonly Entry[]): Entry[] {
  const seen = new Set<unknown>()
  return entries.filter((entry) => {
    const key = entry.key || entry.id || entry.presetId
    if (!key) return true
    if (seen.has(key)) return false
    seen.add(key)
    return true
  })
}

const without = (entry: Entry, ...names: string[]) =>
  Object.fromEntries(Object.entries(entry).filter(([name]) => !names.includes(name)))
const entriesOf = (value: unknown) => listOf(value).filter(isJsonObject)
