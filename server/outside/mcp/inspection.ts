import type { Client } from '@modelcontextprotocol/client'
import type { Live } from '../../agent/live/index.ts'
import { withTimeout } from '../../base/async/withTimeout.ts'
import { isJsonObject, parseJson, recordOf, textOf } from '../../base/data/jsonValues.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { redact, redactUrlSecrets } from '../../base/text/redaction.ts'
import {
  type Connection,
  connectRemote,
  createBoundedFetch,
  createConnection,
  describeFailure,
  listAll,
} from './connection.ts'
import type { EffectiveServers } from './effectiveServers.ts'
import { createProgramTransport } from './programTransport.ts'
import { credentialsOf, type McpServer, toTexts } from './serverEntry.ts'
import { isNameTooLong } from './serverNames.ts'

export interface InspectionNeeds {
  live: Pick<Live, 'plainVariables' | 'startToolServer' | 'untilGone'>
}

export interface InspectionResult {
  success: true
  tools: unknown[]
  resources: unknown[]
  prompts: unknown[]
  details: string[]
}

/** `folder` is where a program is started. */
export type InspectedServer = McpServer & { folder?: string | null }

/** With the secrets that it is given. */
type ReadyServer = InspectedServer & Record<'env' | 'headers', Record<string, string>>

/** Looks whether a server works, and what it offers. Fails with words that say what to change. */
export type InspectMcpServer = (server: InspectedServer, timeoutMs: number) => Promise<InspectionResult>

const LISTS = ['tools', 'resources', 'prompts'] as const
const MOST_BYTES = 32 * 1024 * 1024

export function createInspection(
  needs: InspectionNeeds,
  { resolveMcpServerSecrets }: Pick<EffectiveServers, 'resolveMcpServerSecrets'>,
): InspectMcpServer {
  /** Secrets take the place of their placeholders here, and nowhere earlier. */
  const withSecrets = (server: InspectedServer): ReadyServer =>
    resolveMcpServerSecrets(server.name, {
      ...server,
      env: toTexts(server.env),
      headers: toTexts(server.headers),
    })

  async function createTransport(server: ReadyServer): Promise<Connection & { whyEnded?(): string }> {
    const { type, command, args, folder, url, env: variables, headers } = server
    if (type !== 'stdio') {
      if (!url) throw new Error('URL is required for HTTP/SSE MCP server')
      return connectRemote({ type, url, headers }, { fetch: createBoundedFetch(MOST_BYTES) })
    }
    if (!command) throw new Error('Command is required for stdio MCP server')
    const program = {
      command,
      args,
      variables: { ...needs.live.plainVariables(), ...variables },
      ...(folder && { cwd: folder }),
    }
    const transport = createProgramTransport(needs.live, program)
    return { ...createConnection(transport), whyEnded: transport.whyEnded }
  }

  /** Runs something with a connected server, and closes the connection whatever comes of it. */
  async function withServer<T>(
    server: ReadyServer,
    timeoutMs: number,
    work: (client: Client, limited: <R>(step: Promise<R>) => Promise<R>) => Promise<T>,
  ): Promise<T> {
    const { Client } = await import('@modelcontextprotocol/client')
    const { transport, close, whyEnded } = await createTransport(server)
    const client = new Client({ name: 'kavro-mcp-inspector', version: '1.0.0' })
    const limited = <R>(step: Promise<R>) =>
      withTimeout(step, timeoutMs, { message: `MCP operation timed out after ${timeoutMs}ms` })
    try {
      await limited(client.connect(transport, { timeout: timeoutMs * 2 }))
      return await work(client, limited)
    } catch (error) {
      const reason = whyEnded?.()
      throw reason ? new Error(reason, { cause: error }) : error
    } finally {
      await close()
    }
  }

  const inspect = (server: ReadyServer, timeoutMs: number) =>
    withServer(server, timeoutMs, async (client, limited): Promise<InspectionResult> => {
      const offered = client.getServerCapabilities() ?? {}
      const found = await Promise.all(
        LISTS.map(async (what) => {
          if (!offered[what]) return { what, items: [], detail: `${what}=0` }
          try {
            const items = await limited(listAll(client, what, { timeout: timeoutMs * 2 }))
            return { what, items, detail: `${what}=${items.length}` }
          } catch (error) {
            return { what, items: [], detail: `${what}_error=${messageOf(error) || 'unknown'}` }
          }
        }),
      )
      const [tools, resources, prompts] = found.map(({ items }) => items) as [unknown[], unknown[], unknown[]]
      const tooLong = tools
        .map((tool) => textOf(recordOf(tool).name))
        .filter((tool) => isNameTooLong(server.name, tool))
      const details = [
        `transport=${server.type}`,
        ...found.map(({ detail }) => detail),
        ...(tooLong.length > 0
          ? [`The agent can't use ${tooLong.join(', ')} until the server has a shorter name.`]
          : []),
      ]
      return { success: true, tools, resources, prompts, details }
    })

  async function speaks(type: string, server: ReadyServer, timeoutMs: number): Promise<boolean> {
    return withServer({ ...server, type }, timeoutMs, async () => true).catch(() => false)
  }

  return async (given, timeoutMs) => {
    const server = withSecrets(given)
    const credentials = credentialsOf(server)
    // What a server says is logged, and kept with the result.
    const hide = (words: string) =>
      credentials.reduce((rest, credential) => rest.replaceAll(credential, 'REDACTED'), words)
    try {
      const { details, ...found } = await inspect(server, timeoutMs)
      return { ...found, details: details.map(hide) }
    } catch (error) {
      const other = { http: 'sse', sse: 'http' }[server.type]
      const message = hide(String(redact(describeFailure(error)))) || 'Unknown MCP error'
      const isRefused = isAuthenticationFailure(message)
      const speaksOther = !!other && !!server.url && !isRefused && (await speaks(other, server, timeoutMs))
      const words = isRefused
        ? authenticationGuidance(message, server)
        : transportGuidance(message, server, speaksOther)
      throw new AppError('MCP_SERVER_UNUSABLE', words, { statusCode: 400, cause: error })
    }
  }
}

const isAuthenticationFailure = (message: string) =>
  /authentication failed|unauthorized|forbidden| 401| 403/i.test(message)

const isConnectionClosed = (message: string) =>
  /connection closed|timed out|fetch failed|socket hang up|unexpected content type/i.test(message)

function transportGuidance(message: string, { type, url }: McpServer, speaksOther: boolean): string {
  const place = redactUrlSecrets(url) || 'this server'
  const closed = 'Connection closed during MCP initialization.'
  if (type === 'http') {
    if (speaksOther) {
      return `The configured URL appears to be an SSE MCP endpoint. Switch transport type from "http" to "sse" for ${place}.`
    }
    if (!isConnectionClosed(message)) return message
    return url.toLowerCase().includes('/sse')
      ? `${closed} The URL also looks like an SSE endpoint; try transport type "sse".`
      : `${closed} For "http", the URL must be a Streamable HTTP MCP endpoint, not a generic REST API.`
  }
  if (type === 'sse') {
    if (speaksOther) {
      return `The configured URL appears to be a Streamable HTTP MCP endpoint. Switch transport type from "sse" to "http" for ${place}.`
    }
    if (!isConnectionClosed(message)) return message
    return `${closed} If this server uses Streamable HTTP MCP, change transport type from "sse" to "http".`
  }
  return message
}

function authenticationGuidance(message: string, { url, headers }: McpServer): string {
  const place = redactUrlSecrets(url) || 'this server'
  const failed = 'Authentication failed while initializing MCP connection.'
  const authorization = textOf(headers.Authorization) || textOf(headers.authorization)
  const expireAt = extractBearerMetadata(authorization)?.expireAt
  if (typeof expireAt === 'number' && Math.abs(expireAt) <= 8.64e15) {
    const time = new Date(expireAt).toISOString()
    const status =
      expireAt <= Date.now()
        ? `The saved Bearer token appears expired at ${time}.`
        : `The saved Bearer token expires at ${time}.`
    return `${failed} ${status} Refresh the token in the MCP headers and retry. Remote response: ${message}`
  }
  return authorization
    ? `${failed} Verify the configured Authorization/header values for ${place} and retry. Remote response: ${message}`
    : `${failed} No Authorization header is configured for ${place}. Add the required credentials and retry. Remote response: ${message}`
}

/** What a token tells of itself, as a whole or in its middle part; null for one that keeps it to itself. */
function extractBearerMetadata(authorization: string): Record<string, unknown> | null {
  const token = /^Bearer\s+(\S+)$/i.exec(authorization)?.[1]
  if (!token) return null
  for (const part of [token, token.split('.')[1] ?? '']) {
    const text = Buffer.from(part, 'base64url').toString('utf8')
    const metadata = parseJson(text.slice(text.indexOf('{')))
    if (isJsonObject(metadata)) return metadata
  }
  return null
}
