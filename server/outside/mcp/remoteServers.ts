/*
 * Sorts remote servers by the work they do, decides from that whether calls go through the proxy,
 * and turns a published definition into a configuration. The tags come from what a server declares
 * or, failing that, from its words, and they matter to the proxy when no flag has settled the
 * question. The builder checks transport, address, headers and credentials in turn and throws at
 * the first breach, so a caller gets a complete configuration or none. It stores nothing: the
 * secret is handed back beside the template, which holds a mere reference to it.
 */
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { normalizeMcpCapabilityTags, parseBooleanFlag, type StoredServer } from './serverEntry.ts'

/** The servers that somebody reaches over a network: what kind of work they do, and whether our proxy stands between. */

const READS_PICTURES = /\b(ocr|vision|image[-_\s]?(ocr|analysis)|document[-_\s]?vision)\b/

/** What is declared holds; only without a word are the name and the description looked at. */
export function getMcpServerCapabilityTags(server: StoredServer, serverName = ''): string[] {
  const { capabilities, name, id, url, description, label } = server
  // The pattern knows small letters alone, hence the lowering. It needs word boundaries:
  // 'image_ocr' matches as a whole phrase, 'myocr' doesn't.
  const words = [serverName, name, id, url, description, label].filter(Boolean).join(' ').toLowerCase()
  // A declared list that turns out empty still holds, since only null or undefined leads to the
  // guess. The guess gives 'ocr' even where the word found was 'vision'.
  return normalizeMcpCapabilityTags(capabilities) ?? (READS_PICTURES.test(words) ? ['ocr'] : [])
}

export function mcpServerHasCapability(server: object, serverName: string, capability: string): boolean {
  return getMcpServerCapabilityTags(server as StoredServer, serverName).includes(
    capability.trim().toLowerCase(),
  )
}

/** Directly, unless somebody wants the proxy, or the server gets files that only the proxy can send along. */
export function shouldUseRemoteMcpProxy(
  server: StoredServer,
  isProxyEnabled: boolean,
  name: string,
): boolean {
  // The order of these checks is the precedence: a bypass beats useProxy, and useProxy beats
  // whatever the tags say.
  if (!isProxyEnabled || parseBooleanFlag(server.bypassProxy, false)) return false
  if (parseBooleanFlag(server.useProxy, false)) return true
  const getsFiles = ['ocr', 'vision'].some((tag) => mcpServerHasCapability(server, name, tag))
  // Either flag stops just the automatic choice; a server with useProxy has been answered before
  // this.
  return getsFiles && server.autoProxy !== false && server.autoProxyLocalFiles !== false
}

interface RemoteServerConfig {
  transport: 'http' | 'sse'
  url: string
  authScheme: 'bearer' | 'none'
  /** Under which the caller keeps the secret; null when there is none. */
  secretRef: string | null
  /** The whole header. It belongs into the store of secrets, and nowhere else. */
  secretValue: string
  /**
   * Can be kept as ordinary configuration, because its Authorization header names the reference
   * and not the secret. Command and args are empty, as a remote server has no program to start.
   */
  template: {
    name: string
    type: 'http' | 'sse'
    scope: 'user'
    config: { command: ''; args: []; env: object; url: string; headers: Record<string, string> }
  }
}

const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]+$/
/**
 * Matches whole names in any case, so 'COOKIE' is refused and 'X-Cookie' isn't. With authorization
 * reserved, the builder's own header can't end up beside a second one in other letters.
 */
const RESERVED_HEADERS = /^(authorization|proxy-authorization|host|content-length|transfer-encoding|cookie)$/i
/**
 * The first key with a non-empty text wins, so the order is a rule: token goes before api_key.
 */
const BEARER_KEYS = [
  ...['token', 'TOKEN', 'bearer_token', 'BEARER_TOKEN', 'access_token', 'ACCESS_TOKEN'],
  ...['api_key', 'API_KEY', 'apiKey', 'authorization', 'AUTHORIZATION', 'Authorization'],
]
const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]', '::1']

/** Turns a server that the organisation has published into one that can be configured here. */
export function buildRemoteMcpServerConfig(
  variables: Variables,
  serverId: string,
  definition: Record<string, unknown>,
  { secrets, secretRef }: { secrets?: unknown; secretRef?: string } = {},
): RemoteServerConfig {
  if (!textOf(serverId)) throw new Error('远程 MCP 缺少稳定 key')
  // Returns the error instead of throwing it, so that the throw stands at the call and TypeScript
  // sees that the code ends there.
  const refuse = (words: string, rest = '') => new Error(`${words}（${serverId}）${rest}`)
  // Fields under mcp win over outer ones of the same name. The merge is shallow: headers given
  // there replace the outer headers as a whole.
  const given = { ...definition, ...(isJsonObject(definition.mcp) && definition.mcp) }

  const kind = given.transport || given.type
  const transport = String(kind || 'http').toLowerCase()
  if (transport !== 'http' && transport !== 'sse') {
    throw refuse('远程 MCP transport 必须是 http 或 sse', `：${kind}`)
  }
  // Both checks are functions further down that read given and refuse, so they can't be called
  // before those two are set.
  const url = checkUrl()
  const headers = checkHeaders(given.headers)

  const bearer = isJsonObject(secrets)
    ? BEARER_KEYS.map((key) => textOf(secrets[key])).find(Boolean)
    : undefined
  const declared = given.auth_scheme || given.authScheme
  // Without a declaration the secrets decide: a usable key means bearer, none means open access. A
  // declared none holds even when a key is there.
  const authScheme = declared ? String(declared).toLowerCase() : bearer ? 'bearer' : 'none'
  if (authScheme !== 'bearer' && authScheme !== 'none') {
    throw refuse('远程 MCP auth_scheme 不在白名单内', `：${declared}`)
  }
  if (authScheme === 'bearer') {
    // Bearer needs both the key and a place to keep it; with one of them missing, the header would
    // point to nothing.
    if (!bearer) throw refuse('远程 MCP 声明 auth_scheme=bearer 但 entitlements 未下发凭据')
    if (!textOf(secretRef)) throw refuse('远程 MCP 凭据缺少 secretRef')
    // The escaped dollar sign puts a literal placeholder into the header. The headers object was
    // newly made by checkHeaders, so the definition isn't changed.
    headers.Authorization = `\${kavro-secret:${textOf(secretRef)}}`
  }
  const hasSecret = authScheme === 'bearer'
  return {
    transport,
    url,
    authScheme,
    secretRef: hasSecret ? textOf(secretRef) : null,
    secretValue: hasSecret ? (/^bearer\s/i.test(bearer!) ? bearer! : `Bearer ${bearer}`) : '',
    template: {
      name: serverId,
      type: transport,
      scope: 'user',
      config: { command: '', args: [], env: {}, url, headers },
    },
  }

  function checkUrl(): string {
    const value = textOf(given.url)
    if (!value) throw refuse('远程 MCP 缺少 url')
    if (!URL.canParse(value)) throw refuse('远程 MCP url 不是合法 URL', `：${value}`)
    const address = new URL(value)
    if (address.username || address.password) throw refuse('远程 MCP url 不允许内嵌凭据')
    // Nothing but the word true, in any case, counts as permission; '1' doesn't.
    const mayBePlain = textOf(variables.KAVRO_ALLOW_INSECURE_REMOTE_MCP).toLowerCase() === 'true'
    const isPlainHere = address.protocol === 'http:' && THIS_MACHINE.includes(address.hostname)
    if (address.protocol === 'https:' || (isPlainHere && mayBePlain)) return address.href
    // Names protocol and host alone, which keeps the path and query out of the message.
    throw refuse('远程 MCP url 必须是 https', `：${address.protocol}//${address.host}`)
  }

  function checkHeaders(input: unknown): Record<string, string> {
    if (input === undefined || input === null) return {}
    if (!isJsonObject(input)) throw refuse('远程 MCP headers 必须是对象')
    const checked = Object.entries(input).map(([givenName, value]) => {
      // Trimmed before the checks, so that ' Cookie ' is recognised as reserved. Names that become
      // equal by this collapse into one, and the last value stays.
      const name = givenName.trim()
      if (!HEADER_NAME.test(name)) throw refuse('远程 MCP header 名不合法', `：${givenName}`)
      if (RESERVED_HEADERS.test(name)) {
        throw refuse(`远程 MCP 不允许由 definition 指定 ${name} 头`, '；凭据请走 secrets')
      }
      // Arrays are objects here, too, and are refused; numbers and booleans pass and become text.
      if (value === null || typeof value === 'object')
        throw refuse('远程 MCP header 值必须是标量', `：${name}`)
      // A line break would end the header and let the rest of the value pass for another one.
      if (/[\r\n]/.test(String(value))) throw refuse('远程 MCP header 值不允许换行', `：${name}`)
      return [name, String(value)]
    })
    return Object.fromEntries(checked)
  }
}
