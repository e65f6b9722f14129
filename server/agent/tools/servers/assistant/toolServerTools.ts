/*
 * Builds two tools over the registry of tool servers: one lists those of a workspace, the other
 * adds, changes or removes one. Both first turn the given key into a workspace through
 * findWorkspace, and the path found there picks the entries. The changing tool merges its input
 * with the present entry, refuses a result without a command or address, and writes once
 * takeApproval accepts the input; until then it answers a preview. Environment values and headers
 * appear in answers by name alone.
 */
import { z } from 'zod'
import { AppError } from '../../../../base/errors.ts'
import type { Mcp } from '../../../../outside/mcp/index.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import type { createAdministration } from './administration.ts'

export interface ToolServerToolsNeeds {
  mcp: Pick<
    Mcp,
    | 'getRegisteredMcpServer'
    | 'listRegisteredMcpServers'
    | 'removeRegisteredMcpServer'
    | 'upsertRegisteredMcpServer'
    | 'withoutSecrets'
  >
}

type Registered = Awaited<ReturnType<Mcp['listRegisteredMcpServers']>>[number]

const workspaceId = z.string().describe('The key of a workspace')
const texts = z.record(z.string(), z.string())

/** The tool servers of single workspaces. What people have typed in for them is shown to nobody again. */
export function createToolServerTools(
  { mcp }: ToolServerToolsNeeds,
  { declare, takeApproval, preview, findWorkspace, done }: ReturnType<typeof createAdministration>,
  { actor }: Pick<ToolServerRun, 'actor'>,
) {
  const { userId } = actor

  /** Of what it is given only the names. */
  function show({ name, type, command, args, url, env, headers, confirmed }: Registered) {
    // Arguments and addresses can carry credentials within them, so the answer takes both from
    // this result and not from the entry itself.
    const told = mcp.withoutSecrets({ args, url })
    return {
      name,
      type,
      ...(command && { command }),
      args: told.args,
      ...(url && { url: told.url }),
      envNames: Object.keys(env),
      headerNames: Object.keys(headers),
      confirmed,
    }
  }

  return [
    declare(
      'list_workspace_mcp',
      'List the tool servers that were added in a workspace, without what they were given to prove themselves.',
      { workspaceId },
      async ({ workspaceId: given }) => {
        const { name: key, fullPath } = await findWorkspace(given)
        const all = await mcp.listRegisteredMcpServers({ userId })
        // The registry was asked by user alone, so entries of other scopes and other workspaces
        // drop out here. The match is by full path, not by the key that was given.
        const servers = all.filter(
          ({ scope, workspacePath }) => scope === 'project' && workspacePath === fullPath,
        )
        const metadata = { workspaceId: key, count: servers.length }
        const data = { workspaceId: key, servers: servers.map(show) }
        return done('list_workspace_mcp', `Mivo listed tool servers of ${key}`, metadata, data)
      },
      { annotations: READ_ONLY },
    ),

    declare(
      'configure_workspace_mcp',
      'Add a tool server to a workspace, change one or remove it. What isn’t said stays as it is, and so do the credentials that it has. Shows first what would happen; the user approves.',
      {
        workspaceId,
        name: z.string().min(1),
        remove: z.boolean().optional(),
        type: z.enum(['stdio', 'http', 'sse']).optional(),
        command: z.string().optional().describe('The program; for stdio'),
        args: z.array(z.string()).optional(),
        url: z.string().optional().describe('The address; for http and sse'),
        env: texts.optional().describe('What the program is given; an empty text takes a value away'),
        headers: texts.optional().describe('What each request carries; an empty text takes a value away'),
      },
      async (input) => {
        const { name, remove = false, type, command, args, url, env = {}, headers = {} } = input
        const { name: key, fullPath: workspacePath } = await findWorkspace(input.workspaceId)
        // The lookup, the removal, the write and the reading back share this address, so all of
        // them concern the same entry.
        const place = { userId, scope: 'project' as const, workspacePath }
        const present = await mcp.getRegisteredMcpServer(name, place)
        // Only a removal needs an entry to exist; otherwise its absence means that one is added.
        // This comes before the approval, so nobody is asked to agree to removing nothing.
        if (remove && !present) {
          throw new AppError('MCP_SERVER_NOT_FOUND', `「${name}」不在这个工作空间的工具服务里`, {
            statusCode: 404,
          })
        }
        // Each field takes the input, then the present entry, then a default. An empty list counts
        // as given, so args: [] clears the arguments. The address decides the type only for a new
        // entry: with just a url that becomes http, while a present stdio entry stays stdio, and
        // sse has to be named.
        const next = {
          type: type ?? present?.type ?? (url ? 'http' : 'stdio'),
          command: command ?? present?.command ?? '',
          args: args ?? present?.args ?? [],
          url: url ?? present?.url ?? '',
          env: withValues(present?.env, env),
          headers: withValues(present?.headers, headers),
        }
        // The check looks at the merged values: an update with only args passes if the entry
        // already has its command, while turning a stdio entry without an address into http fails
        // for want of a url.
        if (!remove && !(next.type === 'stdio' ? next.command : next.url)) {
          const missing = next.type === 'stdio' ? 'command' : 'url'
          throw new AppError('MCP_SERVER_INCOMPLETE', `${next.type} 工具服务缺少 ${missing}`, {
            statusCode: 400,
          })
        }
        const names = { envNames: Object.keys(next.env), headerNames: Object.keys(next.headers) }
        const change = remove ? 'remove' : present ? 'update' : 'add'
        if (!takeApproval('configure_workspace_mcp', input)) {
          // The values of env and headers are taken off here and their names put back below. There
          // the masked args and url must be spread after start, or the raw ones would win.
          const { env: _, headers: __, ...start } = next
          return preview({
            action: 'configure_workspace_mcp',
            change,
            workspaceId: key,
            name,
            before: present && show(present),
            after: remove
              ? null
              : { ...start, ...mcp.withoutSecrets({ args: next.args, url: next.url }), ...names },
          })
        }
        // An update writes the whole merged entry and not just the changed fields, which is why
        // next had to be filled from the present one.
        if (remove) await mcp.removeRegisteredMcpServer(name, place)
        else await mcp.upsertRegisteredMcpServer({ ...next, ...place, name })
        // Read back so that the answer shows what the registry now holds, including confirmed,
        // which next doesn't carry.
        const left = remove ? null : await mcp.getRegisteredMcpServer(name, place)
        const metadata = { workspaceId: key, name, change, ...names }
        const summary = `Mivo configured tool server ${name} of ${key}`
        const data = { workspaceId: key, change, server: left && show(left) }
        return done('configure_workspace_mcp', summary, metadata, data)
      },
    ),
  ]
}

/**
 * Lays the given values over the present ones, then drops the empty ones. With A=1 and B=2
 * present, giving an empty A and C=3 leaves B=2 and C=3. A missing entry counts as having no
 * values.
 */
function withValues(present: Record<string, unknown> = {}, given: Record<string, string>) {
  return Object.fromEntries(Object.entries({ ...present, ...given }).filter(([, value]) => value !== ''))
}
