import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Provenance } from '../../host/identity/index.ts'

/** "local" means the workspace where one is named, and the user otherwise. */
export type McpScope = 'user' | 'project' | 'local'

/** A tool server as a configuration file holds it, written by hand perhaps. */
export type StoredServer = Record<string, unknown>
export type Servers = Record<string, StoredServer>

/** Without a prototype, so that no server is called "constructor" before somebody adds one. */
export function pickServers(
  servers: Record<string, unknown>,
  isWanted: (name: string, entry: StoredServer) => boolean,
): Servers {
  const wanted = Object.entries(servers).filter((pair) => isWanted(pair[0], pair[1] as StoredServer))
  return Object.assign(Object.create(null), Object.fromEntries(wanted)) as Servers
}

/** The same with everything in its place. */
export interface McpServer {
  name: string
  scope: McpScope
  /** Delivered by the organisation, and locked here. */
  cloudManaged?: true
  managedBy?: string
  installationId?: string
  kavro?: Record<string, unknown>
  type: string
  command: string
  args: string[]
  env: Record<string, unknown>
  url: string
  headers: Record<string, unknown>
  injectedBy?: Record<string, unknown>
  useProxy?: boolean
  enableTasks?: boolean
  taskTools?: string[]
  /** What kind of work it does: "ocr", for instance. */
  capabilities?: string[]
}

const ON = ['1', 'true', 'yes', 'y', 'on', 'enabled']
const OFF = ['0', 'false', 'no', 'n', 'off', 'disabled']

/** The fallback stands for nothing and for what is neither yes nor no. */
export function parseBooleanFlag(value: unknown, fallback = true): boolean {
  if (typeof value === 'boolean') return value
  const word = String(value ?? '')
    .trim()
    .toLowerCase()
  return ON.includes(word) || (!OFF.includes(word) && fallback)
}

export function normalizeMcpScope<Fallback>(value: unknown, fallback: Fallback): McpScope | Fallback {
  return value === 'user' || value === 'project' || value === 'local' ? value : fallback
}

export function isCloudManagedMcpEntry({ cloudManaged, managedBy }: StoredServer): boolean {
  return cloudManaged === true || textOf(managedBy) === 'kavro-cloud'
}

export function transportOf({ type, transport, url }: StoredServer): string {
  return String(type || transport || (url ? 'http' : 'stdio')).toLowerCase()
}

/** Null for what says nothing. */
export function normalizeMcpCapabilityTags(value: unknown): string[] | null {
  const given = Array.isArray(value) ? value : typeof value === 'string' ? value.split(',') : []
  const tags = given.map((tag) => String(tag).trim().toLowerCase()).filter(Boolean)
  return tags.length > 0 ? [...new Set(tags)] : null
}

export function normalizeServer(entry: StoredServer): McpServer {
  const { kavro, args, installationId, injectedBy, taskTools } = entry
  const capabilities = normalizeMcpCapabilityTags(entry.capabilities)
  return {
    ...(isCloudManagedMcpEntry(entry) && {
      cloudManaged: true,
      managedBy: textOf(entry.managedBy) || 'kavro-cloud',
    }),
    ...(installationId ? { installationId: String(installationId) } : {}),
    ...(isJsonObject(kavro) && { kavro: { ...kavro } }),
    name: textOf(entry.name),
    scope: normalizeMcpScope(entry.scope, 'user'),
    type: transportOf(entry),
    command: textOf(entry.command),
    args: Array.isArray(args) ? args.map(String) : args ? [String(args)] : [],
    env: isJsonObject(entry.env) ? { ...entry.env } : {},
    url: textOf(entry.url),
    headers: isJsonObject(entry.headers) ? { ...entry.headers } : {},
    ...(isJsonObject(injectedBy) && { injectedBy: { ...injectedBy } }),
    ...flag('useProxy'),
    ...flag('enableTasks'),
    ...(Array.isArray(taskTools) && { taskTools: taskTools.map(String) }),
    ...(capabilities && { capabilities }),
  }

  function flag(name: 'useProxy' | 'enableTasks') {
    const value = entry[name]
    return value === undefined || value === null ? {} : { [name]: parseBooleanFlag(value, false) }
  }
}

/** The form in which a file holds it, always in this order. */
export function toStoredServer(server: McpServer): StoredServer {
  const { cloudManaged, managedBy, installationId, kavro, injectedBy } = server
  const { type, command, args, env, url, headers, useProxy, enableTasks, taskTools, capabilities } = server
  const fields = {
    cloudManaged,
    managedBy,
    installationId,
    kavro,
    type,
    command: command || undefined,
    args,
    env: toTexts(env),
    url: url || undefined,
    headers: toTexts(headers),
    injectedBy,
    useProxy,
    enableTasks,
    taskTools,
    capabilities,
  }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

/** The agent program drops a server without a word when one of the values is a number. */
export function toTexts(values: Readonly<Record<string, unknown>>): Record<string, string> {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== null)
  return Object.fromEntries(
    given.map(([name, value]) => [name, typeof value === 'object' ? JSON.stringify(value) : String(value)]),
  )
}

const CREDENTIAL_HEADER = /^(proxy-)?authorization$|^x-auth|cookie|token|secret|password|api-?key|[-_]key$/i
/** Anything shorter is a switch, and stands in other words. */
const SHORTEST_CREDENTIAL = 6
const CREDENTIAL_VARIABLE =
  /TOKEN(?![A-Z])|SECRET|CREDENTIAL|PASSWORD|PASSWD|PASSPHRASE|API_?KEY|(^|_)(KEY|AUTH|PASS|PWD|COOKIE)$/i

/** What a server is given to prove itself with, and may repeat where others read it: the longest first. */
export function credentialsOf({ headers, env }: Record<'headers' | 'env', Record<string, string>>): string[] {
  const valuesOf = (values: Record<string, string>, names: RegExp) =>
    Object.entries(values).flatMap(([name, value]) => (names.test(name) ? [value] : []))
  return [...valuesOf(headers, CREDENTIAL_HEADER), ...valuesOf(env, CREDENTIAL_VARIABLE)]
    .flatMap((value) => [value, value.replace(/^\w+ +/, '')])
    .filter((value) => value.length >= SHORTEST_CREDENTIAL)
    .sort((a, b) => b.length - a.length)
}

/** Placeholders stay: they hold no secret. */
export function stripMcpEntryCredentials(entry: StoredServer): { entry: StoredServer; stripped: boolean } {
  const isPlaceholder = (value: unknown) => typeof value === 'string' && value.includes('${kavro-secret:')
  let stripped = false
  const without = (values: unknown, isCredential: (name: string) => boolean) => {
    if (!isJsonObject(values)) return values
    const kept = Object.entries(values).filter(([name, value]) => !isCredential(name) || isPlaceholder(value))
    stripped ||= kept.length < Object.keys(values).length
    return Object.fromEntries(kept)
  }
  const copy = { ...entry }
  if ('headers' in copy) {
    copy.headers = without(copy.headers, (name) => CREDENTIAL_HEADER.test(name))
  }
  if ('env' in copy) copy.env = without(copy.env, (name) => CREDENTIAL_VARIABLE.test(name))
  return { entry: copy, stripped }
}

/** A server with its place, as the settings page shows it. */
export interface RegisteredServer extends Omit<McpServer, 'scope'> {
  id: string
  scope: 'user' | 'project'
  workspaceId: string | null
  workspaceName: string | null
  workspacePath: string | null
  /** On whose behalf it is here; only in lists. */
  provenance?: Provenance | null
  /**
   * An agent, or whoever has made the folder, has written what nobody here confirmed, so it is never started; adding
   * the same server confirms it.
   */
  confirmed: boolean
  shadows?: string[]
  shadowedBy?: string | null
  config: Record<string, unknown>
}
