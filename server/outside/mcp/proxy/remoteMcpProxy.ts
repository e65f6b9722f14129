/*
 * Reads its configuration from the environment, then serves the agent's tool and task requests by
 * handing them to a remote server. A request goes through withRemoteClient, which chooses between
 * the configured headers and a cloud token, and on to connectAndRun, which connects, runs one
 * operation and closes. Tool calls have their arguments prepared on that same connection first.
 * The tool definitions are the one thing kept from the remote between requests.
 */
import { enableCompileCache } from 'node:module'
import type { Client, FetchLike } from '@modelcontextprotocol/client'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { askServer, connectRemote, createBoundedFetch, listAll } from '../connection.ts'
import type { StoredServer } from '../serverEntry.ts'
import { normalizeToolResultEnvelope } from '../toolResults.ts'
import { type AgentRequest, serveAgent } from './agentSide.ts'
import { type CloudAuth, runWithCloudToken } from './cloudToken.ts'
import { inlineLocalFileArgumentsForRemoteMcp } from './localFiles.ts'
import {
  normalizeListTasksResult,
  normalizeTaskPayload,
  normalizeToolDefinition,
  shouldEnableTaskProxy,
} from './tasks.ts'

/**
 * A program of its own, which the agent program starts in place of a remote tool server: it sends local files along,
 * and gets a new token of the organisation for each connection. Its output is the agent's; what it has to say else
 * goes to the error stream, and never names a token or a header.
 */

enableCompileCache()

type Fields = Record<string, unknown>

/** Pictures and documents come in one answer. */
const MOST_BYTES = 256 * 1024 * 1024
const DEFAULT_TIMEOUT_MS = 300_000

const {
  REMOTE_MCP_CONFIG_B64 = '',
  REMOTE_MCP_TIMEOUT_MS,
  REMOTE_MCP_INLINE_WORKSPACE_ROOT = '',
} = process.env
const decoded = parseJson(Buffer.from(REMOTE_MCP_CONFIG_B64, 'base64url').toString('utf8'))
/**
 * Anything but an object counts as empty. The proxy then still starts and greets the agent, and
 * the missing url is told with the first request for the remote.
 */
const config: StoredServer = isJsonObject(decoded) ? decoded : {}
/**
 * Unset, zero or not a number all give the default of 300000 ms.
 */
const timeoutMs = Number(REMOTE_MCP_TIMEOUT_MS) || DEFAULT_TIMEOUT_MS
const boundedFetch = createBoundedFetch(MOST_BYTES)
const hasTasks = shouldEnableTaskProxy(config)

/** What the remote says of its tools; asked for once, when the first of them is called. */
let definitions: Promise<Map<unknown, Fields>> | undefined

type Operation<T> = (client: Client) => Promise<T>

/** One connection for each request: nothing of one is left to the next. */
function withRemoteClient<T>(operation: Operation<T>, label: string, signal: AbortSignal): Promise<T> {
  const auth = config.auth as CloudAuth | undefined
  if (auth?.mode !== 'cloud-token') {
    return connectAndRun(config, operation, label, signal, { fetch: boundedFetch })
  }
  // The configured headers are left out on purpose of the token: the attempt brings its own
  // Authorization, and nothing static goes to the hub beside it.
  const bare = { name: config.name, url: config.url, type: 'http' }
  // The callback may run twice, once for each token, and connects anew each time.
  return runWithCloudToken(auth, label, boundedFetch, (options) =>
    connectAndRun(bare, operation, label, signal, options),
  )
}

async function connectAndRun<T>(
  server: StoredServer,
  operation: Operation<T>,
  label: string,
  signal: AbortSignal,
  options: { headers?: Record<string, string>; fetch: FetchLike },
): Promise<T> {
  if (!server.url) throw new Error('Remote MCP proxy requires url')
  const { Client } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: 'kavro-remote-mcp-proxy', version: '1.0.0' })
  const { transport, close } = await connectRemote(server, options)
  // Applied to connecting and to the operation separately, so a request may take up to twice
  // timeoutMs in all.
  const limited = <R>(step: Promise<R>, name: string) =>
    withTimeout(step, timeoutMs, { message: `${name} timed out after ${timeoutMs}ms` })
  try {
    // The client's own limit is twice as long, so the one of limited strikes first and its
    // message, with the label, reaches the agent: 300000 ms against 600000 by default.
    await limited(client.connect(transport, { timeout: timeoutMs * 2, signal }), `${label}:connect`)
    return await limited(operation(client), label)
  } finally {
    // Also reached after a timeout or an abort, so a failed request doesn't leave its connection
    // open.
    await close()
  }
}

/** Some requests only a few servers know. */
async function withOptionalRemoteClient<T>(
  operation: Operation<T>,
  label: string,
  signal: AbortSignal,
  fallback: T,
): Promise<T> {
  try {
    return await withRemoteClient(operation, label, signal)
  } catch (error) {
    // Goes by the words, as servers differ in how they say that they don't know a method. Other
    // failures, such as a timeout, still reach the agent.
    if (/method not found|-32601|not support/i.test(messageOf(error))) return fallback
    throw error
  }
}

async function getRemoteToolDefinition(client: Client, name: unknown): Promise<Fields> {
  try {
    // The promise is stored, not its result, so calls that come at the same time share one request
    // for the list.
    definitions ??= listAll(client, 'tools', { timeout: timeoutMs }).then(
      (tools) => new Map(tools.filter(isJsonObject).map((tool) => [tool.name, tool])),
    )
    return (await definitions).get(name) ?? {}
  } catch (error) {
    // Forgotten so that the next call asks again. This call goes on with an empty definition,
    // under which file contents land in the field that named the file.
    definitions = undefined
    console.error('failed to load remote tool schema before argument inlining', name, messageOf(error))
    return {}
  }
}

async function prepareRemoteToolArguments(
  client: Client,
  { name, arguments: args }: Fields,
): Promise<unknown> {
  // Arguments that aren't an object can't name a file by field, so they pass unchanged, and
  // missing ones become an empty object.
  if (!isJsonObject(args)) return args ?? {}
  const definition = await getRemoteToolDefinition(client, name)
  const inlined = await inlineLocalFileArgumentsForRemoteMcp(
    args,
    definition,
    REMOTE_MCP_INLINE_WORKSPACE_ROOT,
  )
  for (const { kind, ...details } of inlined.changes) {
    // The details hold field names, type and size, not the contents. They go to stderr because
    // stdout carries the protocol.
    console.error(`inlined local file ${kind} for remote tool`, name, JSON.stringify(details))
  }
  return inlined.input
}

function listTools({ signal }: AgentRequest): Promise<Fields> {
  return withRemoteClient(
    async (client) => {
      const tools = await listAll(client, 'tools', { timeout: timeoutMs * 2 })
      const offered = (client.getServerCapabilities() ?? {}) as Fields
      return { tools: hasTasks ? tools.map((tool) => normalizeToolDefinition(tool, offered, config)) : tools }
    },
    'listTools',
    signal,
  )
}

function callTool({ params, signal, tellProgress }: AgentRequest): Promise<Fields> {
  return withRemoteClient(
    async (client) => {
      // The name and other params stay as they are, and just the arguments are replaced. This
      // happens inside the operation, so loading the schema and reading files count towards its
      // time limit.
      const prepared = { ...params, arguments: await prepareRemoteToolArguments(client, params) }
      // Stays undefined when the agent sent no progress token, and then the option is left out
      // below.
      const onprogress = tellProgress && ((progress: object) => tellProgress({ ...progress }))
      const options = { timeout: timeoutMs * 2, signal, ...(onprogress && { onprogress }) }
      const result = await askServer(client, 'tools/call', prepared, options)
      // A server may answer with a task instead of a finished result. It has no tool output yet,
      // so the envelope step is passed over.
      if (isJsonObject(result.task)) return { ...result, task: normalizeTaskPayload(result.task) }
      return normalizeToolResultEnvelope(result)
    },
    `callTool:${params.name}`,
    signal,
  )
}

/** Passes a request on as it is. */
function ask({ method, params, signal }: AgentRequest) {
  const options = { timeout: timeoutMs * 2, signal }
  // A tuple in the order of withRemoteClient's parameters, to be spread into the call: the
  // operation, the label used in timeout messages, and the signal.
  return [(client: Client) => askServer(client, method, params, options), method, signal] as const
}

const TASKS = { list: {}, cancel: {}, requests: { tools: { call: {} } } }

// The capabilities name tasks just when the switch below serves them. Undefined from this function
// makes serveAgent answer that the method isn't found.
serveAgent({ tools: {}, ...(hasTasks && { tasks: TASKS }) }, (request) => {
  const { method } = request
  if (method === 'tools/list') return listTools(request)
  if (method === 'tools/call') return callTool(request)
  if (!hasTasks) return undefined
  switch (method) {
    case 'tasks/get':
    case 'tasks/cancel':
      return withRemoteClient(...ask(request)).then((answer) => normalizeTaskPayload(answer) as Fields)
    case 'tasks/result':
      return withRemoteClient(...ask(request))
    case 'tasks/list':
      // A server that doesn't know this request counts as one without tasks, so the agent gets an
      // empty list rather than an error.
      return withOptionalRemoteClient<Fields>(...ask(request), { tasks: [] }).then(
        (answer) => normalizeListTasksResult(answer) as Fields,
      )
    default:
      return undefined
  }
})
