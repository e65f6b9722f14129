/*
 * Serves the HTTP routes under /api/mcp that list, add, remove, look up and test tool servers.
 * Adding a server and testing an unsaved one read its description from the request body through
 * readServerConfig, while routes with a name in the path read the place from the query through
 * placeOf. Both test routes meet in test, which inspects the server, then records a health
 * snapshot and an audit event before answering. Errors caught in a handler go through failing,
 * which logs them and shapes the answer. Nothing is kept here between requests; what lasts goes to
 * the parts and needs passed in.
 */
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import type { Locks } from '../cloud/index.ts'
import type { Plugins } from '../plugins/index.ts'
import type { ConfigFiles, ServerPlace } from './configFiles.ts'
import type { HealthSnapshot, McpHealth } from './health.ts'
import type { InspectedServer, InspectionResult, InspectMcpServer } from './inspection.ts'
import type { Registry } from './registry.ts'
import { normalizeMcpScope, normalizeServer, type RegisteredServer } from './serverEntry.ts'

export interface McpRoutesNeeds {
  cloud: Pick<Locks, 'requireMutableEntry'>
  connectors: { appendAuditEvent(event: Record<string, unknown>): Promise<unknown> }
  plugins: Pick<Plugins, 'forgetServer'>
}

/**
 * The registry and health methods are called directly on this object. From the files only
 * findTarget is needed, to find the folder for testing a server that has not been saved.
 */
interface Parts extends Registry, McpHealth {
  files: Pick<ConfigFiles, 'findTarget'>
  inspectMcpServer: InspectMcpServer
}

const PATH = '/api/mcp'
/**
 * In milliseconds; see clampTimeout for when each one applies.
 */
const TIMEOUT_MS = { usual: 8000, shortest: 100, longest: 60_000 }

type ServerRequest = FastifyRequest<{ Params: { name: string } }>

/** How people add, remove and try tool servers. */
export function createMcpRoutes(
  { log }: Environment,
  needs: McpRoutesNeeds,
  parts: Parts,
): FastifyPluginAsync {
  /** Never changes what a test has found. */
  async function recordTestOutcome(
    server: InspectedServer,
    outcome: Partial<InspectionResult> & { details: string[] },
    latencyMs: number | null = null,
  ): Promise<HealthSnapshot | null> {
    const { name, type: transport } = server
    // A server without a folder counts as the user's, whatever scope it names. With a folder,
    // "project" and "local" both become "project".
    const scope = server.scope === 'user' || !server.folder ? 'user' : 'project'
    // The catch blocks of the routes pass only details, so an outcome without success is a
    // failure.
    const { details, success = false } = outcome
    // Null means that no list of tools came back, which differs from 0, a server that answered
    // with an empty list.
    const toolCount = outcome.tools?.length ?? null
    const result = { name, scope, workspacePath: server.folder ?? '', transport, success, details } as const
    const snapshot = await parts.recordMcpTestResult({ ...result, latencyMs, toolCount }).catch((error) => {
      log.warn('[MCP] health 快照写入失败(不影响测试结论):', messageOf(error))
      return null
    })
    // Without a snapshot the audit event still needs a status, so it is derived from the outcome
    // alone.
    const status = snapshot?.status ?? (success ? 'healthy' : 'failed')
    const event = {
      action: 'mcp.tested',
      connectorType: 'mcp',
      connectorFamily: 'mcp',
      connectorInstanceId: `mcp:${name}`,
      ok: success,
      latencyMs: snapshot?.latencyMs ?? latencyMs,
      metadata: { name, scope, transport, status, toolCount },
    }
    // Awaited, so the entry is written or its failure logged before the answer goes out, but a
    // rejection never reaches the caller.
    await needs.connectors.appendAuditEvent(event).catch((error) => {
      log.warn('[MCP] 审计写入失败(不影响测试结论):', messageOf(error))
    })
    return snapshot
  }

  async function test(server: InspectedServer, timeoutMs: number, message: string) {
    const startedAt = performance.now()
    const inspected = await parts.inspectMcpServer(server, timeoutMs)
    // The time covers the whole inspection, rounded to full milliseconds. An inspection that
    // throws skips this line; the route's catch then records the outcome with a null latency.
    const health = await recordTestOutcome(server, inspected, Math.round(performance.now() - startedAt))
    const { success, details } = inspected
    // When the snapshot could not be stored, latency and status are null in the answer, although
    // the audit event still carries the measured time.
    const { latencyMs = null, status = null } = health ?? {}
    return { success, health, testResult: { success, message, details, latencyMs, status } }
  }

  /** Answers a failure with the status of its route, or with its own. */
  function failing(
    reply: FastifyReply,
    error: unknown,
    { words, status, ...rest }: { words: string; status: number | 'own'; [field: string]: unknown },
  ) {
    // The words go only to the log. What the client sees is what the route passes in the remaining
    // fields.
    log.error(`[MCP] ${words}:`, messageOf(error))
    // An AppError brings its status along, such as 400 from validateServerConfig. Any other error
    // counts as 400 where the route asks for "own".
    const own = error instanceof AppError ? error.statusCode : 400
    return reply.code(status === 'own' ? own : status).send({ success: false, ...rest })
  }

  /** Nothing is started before somebody has read what it is. */
  function assertConfirmed({ name, confirmed }: RegisteredServer): void {
    // Has to run after findServer and before the inspection. The route for unsaved servers has no
    // stored entry, and so no such flag to look at.
    if (confirmed) return
    const words = `Nobody has confirmed the tool server "${name}" yet. Look at what it starts, and add it if you want it.`
    throw new AppError('MCP_SERVER_UNCONFIRMED', words, { statusCode: 409 })
  }

  const findServer = (request: ServerRequest) =>
    parts.getRegisteredMcpServer(request.params.name, placeOf(request))

  return async (app) => {
    // Runs before the handler of the routes that change entries, add and remove. Listing, looking
    // up and testing go without it.
    const entryLock = { preHandler: needs.cloud.requireMutableEntry }

    app.get(`${PATH}/cli/list`, async (request, reply) => {
      try {
        const servers = await parts.listRegisteredMcpServers({ userId: userOf(request) })
        // Sorts by scope, then workspace, then name: "project:shop:git" comes before "user::git",
        // so workspace servers stand ahead of the user's.
        const keyOf = ({ scope, workspaceName, name }: RegisteredServer) =>
          `${scope}:${workspaceName ?? ''}:${name}`
        return { success: true, servers: servers.sort((a, b) => keyOf(a).localeCompare(keyOf(b))) }
      } catch (error) {
        const words = 'Failed to list MCP servers'
        return failing(reply, error, {
          words,
          status: 500,
          error: words,
          details: messageOf(error),
          servers: [],
        })
      }
    })

    app.post(`${PATH}/cli/add`, entryLock, async (request, reply) => {
      try {
        const { place, ...config } = readServerConfig(request)
        validateServerConfig(config)
        const server = await parts.upsertRegisteredMcpServer({ ...config, ...place })
        const { scope, workspaceId, workspaceName } = server
        const message = `MCP server "${server.name}" added successfully`
        return { success: true, message, server, scope, workspaceId, workspaceName }
      } catch (error) {
        const words = 'Failed to add MCP server'
        return failing(reply, error, { words, status: 'own', error: messageOf(error) || words })
      }
    })

    app.delete(`${PATH}/cli/remove/:name`, entryLock, async (request: ServerRequest, reply) => {
      const { name } = request.params
      try {
        // First: one that is gone and still missed would come back.
        await needs.plugins.forgetServer(name)
        // Reached only once the plugins have let go of the name. If that fails, the entry stays
        // where it is and the removal can be repeated.
        const removals = await parts.removeRegisteredMcpServer(name, placeOf(request))
        return { success: true, message: `MCP server "${name}" removed successfully`, removals }
      } catch (error) {
        const words = 'Failed to remove MCP server'
        return failing(reply, error, { words, status: 'own', error: messageOf(error) || words })
      }
    })

    app.get(`${PATH}/cli/get/:name`, async (request: ServerRequest, reply) => {
      try {
        const server = await findServer(request)
        return server ? { success: true, server } : reply.code(404).send(NOT_FOUND)
      } catch (error) {
        const words = 'Failed to get MCP server'
        return failing(reply, error, { words, status: 500, error: words, details: messageOf(error) })
      }
    })

    app.post(`${PATH}/servers/test`, async (request, reply) => {
      const { place, ...config } = readServerConfig(request)
      // Built before the try and before validation, so that the catch block has a name and
      // transport to record even when the description turns out to be invalid.
      let server: InspectedServer = normalizeServer({ ...config, scope: place.scope })
      try {
        // Also a server of the user can be tried in a workspace, where agents will start it.
        const whereabouts = place.workspacePath ? { ...place, scope: 'project' as const } : place
        // Only the folder is taken over; the scope of the entry stays. A user's server tried in a
        // workspace is therefore still recorded under "user", with that workspace's path.
        server = { ...server, folder: (await parts.files.findTarget(whereabouts)).workspacePath }
        validateServerConfig(config)
        const { timeoutMs, config: nested } = fieldsOf(request.body)
        // The top-level timeoutMs wins over config.timeout. A 0 there also wins, since only null
        // and undefined fall through, and then yields the usual timeout.
        const timeout = clampTimeout(timeoutMs ?? fieldsOf(nested).timeout)
        // The await keeps a rejected inspection inside this try; without it the catch below would
        // neither record nor answer it.
        return await test(server, timeout, 'MCP server connection succeeded')
      } catch (error) {
        const details = [messageOf(error)]
        // Health and audit entries go by name, so a nameless server leaves no record, only the
        // answer.
        if (server.name) await recordTestOutcome(server, { details })
        const testResult = { success: false, message: 'MCP server test failed', details }
        return failing(reply, error, { words: 'Test failed', status: 400, error: details[0], testResult })
      }
    })

    app.post(`${PATH}/servers/:name/test`, async (request: ServerRequest, reply) => {
      // Declared outside the try so that the catch can tell a failed lookup, where it is still
      // null and nothing is recorded, from a failure after the server was found.
      let server: RegisteredServer | null = null
      try {
        server = await findServer(request)
        if (!server) return reply.code(404).send(NOT_FOUND)
        assertConfirmed(server)
        const timeout = clampTimeout(fieldsOf(request.body).timeoutMs)
        return await test(toInspected(server), timeout, 'MCP server test completed successfully')
      } catch (error) {
        const details = [messageOf(error)]
        if (server) await recordTestOutcome(toInspected(server), { details })
        const testResult = { success: false, message: 'MCP server test failed', details }
        return failing(reply, error, { words: 'Test failed', status: 500, error: details[0], testResult })
      }
    })

    app.post(`${PATH}/servers/:name/tools`, async (request: ServerRequest, reply) => {
      try {
        const server = await findServer(request)
        if (!server) return reply.code(404).send(NOT_FOUND)
        assertConfirmed(server)
        const timeout = clampTimeout(fieldsOf(request.body).timeoutMs)
        // Leaves no health snapshot and no audit event, unlike the test routes. The outer success
        // says that the inspection ended without throwing; its own verdict is inside toolsResult.
        return { success: true, toolsResult: await parts.inspectMcpServer(toInspected(server), timeout) }
      } catch (error) {
        const toolsResult = { success: false, tools: [], resources: [], prompts: [] }
        const words = 'Listing the tools failed'
        return failing(reply, error, { words, status: 500, error: messageOf(error), toolsResult })
      }
    })
  }
}

const NOT_FOUND = { success: false, error: 'MCP server not found' }

const userOf = ({ user }: FastifyRequest) => String(user.id)
/**
 * Lets callers destructure a body or query that is missing or no object: they get undefined fields
 * instead of an exception.
 */
const fieldsOf = (value: unknown): Record<string, unknown> => (isJsonObject(value) ? value : {})

function placeOf(request: FastifyRequest): ServerPlace {
  const { scope, workspaceId, workspaceName, workspacePath } = fieldsOf(request.query)
  // The scope key is left out when the query names none, so the registry can tell "not said" from
  // "user". A scope that is given but unknown, such as "team", becomes "user".
  return {
    userId: userOf(request),
    ...(scope !== undefined && { scope: normalizeMcpScope(scope, 'user') }),
    workspaceId: textOf(workspaceId),
    workspaceName: textOf(workspaceName),
    workspacePath: textOf(workspacePath),
  }
}

/**
 * Inspection knows the workspace path as folder. It is null for a server without a workspace,
 * which recordTestOutcome then files under "user".
 */
const toInspected = ({ workspacePath, ...server }: RegisteredServer): InspectedServer => ({
  ...server,
  folder: workspacePath,
})

/**
 * A server as the page describes it, at the top or in `config`. Nothing else of a request is taken, so that nobody
 * can pass a server off as the organisation's or a plugin's.
 */
function readServerConfig(request: FastifyRequest) {
  const body = fieldsOf(request.body)
  const config = fieldsOf(body.config)
  // The nested config wins, and an empty text there falls back to the top level. Name, type and
  // the workspace fields are read the other way round or from the top only.
  const text = (name: string) => textOf(config[name]) || textOf(body[name])
  // The first value that is an array wins, even an empty one: args [] in config hides args at the
  // top. The same holds for objects in record.
  const list = (name: string) => [config[name], body[name]].find(Array.isArray)
  const record = (name: string) => [config[name], body[name]].find(isJsonObject) ?? {}
  // Leaves the key out when nothing was sent, while false and empty lists still get through.
  const given = (name: string, value: unknown) => (value === undefined ? {} : { [name]: value })
  // Also decides the transport when no type is given: with a URL it is "http", without one
  // "stdio".
  const url = text('url')
  return {
    name: textOf(body.name),
    type: String(body.type || config.type || config.transport || (url ? 'http' : 'stdio')).toLowerCase(),
    command: text('command'),
    args: list('args') ?? [],
    url,
    headers: record('headers'),
    env: record('env'),
    ...given('useProxy', config.useProxy ?? body.useProxy),
    ...given('enableTasks', config.enableTasks ?? body.enableTasks),
    ...given('taskTools', list('taskTools')),
    ...given('capabilities', list('capabilities')),
    place: {
      userId: userOf(request),
      scope: normalizeMcpScope(body.scope, 'user'),
      workspaceId: textOf(body.workspaceId) || textOf(config.workspaceId),
      workspaceName: textOf(body.workspaceName) || textOf(config.workspaceName),
      workspacePath: textOf(body.workspacePath) || textOf(config.workspacePath),
    } satisfies ServerPlace,
  }
}

function validateServerConfig({
  name,
  type,
  command,
  url,
}: Record<'name' | 'type' | 'command' | 'url', string>) {
  const isRemote = type === 'http' || type === 'sse'
  // Reports the first fault only, in the order name, transport, then address or command. A falsy
  // value means that all is well. For example, type "http" with the URL "tools/mcp" fails
  // URL.canParse, as it has no scheme.
  const fault = !name
    ? 'Server name is required'
    : !isRemote && type !== 'stdio'
      ? 'MCP transport type must be one of stdio, http, or sse'
      : isRemote
        ? url
          ? !URL.canParse(url) && 'The URL of the server is not valid'
          : 'URL is required for HTTP/SSE server'
        : !command && 'Command is required for stdio server'
  if (fault) throw new AppError('MCP_SERVER_INVALID', fault, { statusCode: 400 })
}

function clampTimeout(given: unknown): number {
  const { usual, shortest, longest } = TIMEOUT_MS
  const wanted = Number(given)
  // Missing, 0, empty or non-numeric input gives 8000. Other numbers are pulled into the range,
  // also when sent as text: "50" becomes 100, -5 becomes 100 and 90000 becomes 60000.
  return given && Number.isFinite(wanted) ? Math.min(Math.max(wanted, shortest), longest) : usual
}
