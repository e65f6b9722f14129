import { join } from 'node:path'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Mcp } from '../mcp/index.ts'
import { normalizeServer, type RegisteredServer, toTexts } from '../mcp/serverEntry.ts'
import { MANIFEST_PATH, readJsonFile } from './pluginFolder.ts'

export interface InjectedServersNeeds {
  mcp: Pick<Mcp, 'listRegisteredMcpServers' | 'removeRegisteredMcpServer' | 'upsertRegisteredMcpServer'>
}

/** Where a plugin's servers go: to everybody, or to one workspace. */
export interface ServersPlace {
  scope: 'user' | 'project'
  userId?: string
  workspacePath?: string
}

/** A server that a plugin has brought, as its manifest remembers it. */
interface InjectedServer {
  name: string
  originalName: string
  scope: string
  type: string
}

export interface McpCleanup {
  removed: { name: string; scope: string }[]
  failed: { name: string; scope: string; error: string }[]
}

const LONGEST_NAME = 80

export type InjectedServers = ReturnType<typeof createInjectedServers>

/** The tool servers of plugins. They stand among those of people, and bear the name of their plugin. */
export function createInjectedServers({ log }: Pick<Environment, 'log'>, needs: InjectedServersNeeds) {
  const { mcp } = needs

  const ownerOf = ({ injectedBy }: RegisteredServer) =>
    injectedBy?.type === 'plugin' ? String(injectedBy.name) : null

  async function listOf(pluginName: string): Promise<RegisteredServer[]> {
    return (await mcp.listRegisteredMcpServers({})).filter((server) => ownerOf(server) === pluginName)
  }

  const placeOf = ({ scope, workspacePath }: RegisteredServer) => ({
    scope,
    ...(workspacePath && { workspacePath }),
  })

  /** Those that bear its name, whatever its manifest says. */
  async function removeServersOf(pluginName: string): Promise<McpCleanup> {
    const cleanup: McpCleanup = { removed: [], failed: [] }
    for (const server of await listOf(pluginName)) {
      const { name, scope } = server
      try {
        await mcp.removeRegisteredMcpServer(name, placeOf(server))
        cleanup.removed.push({ name, scope })
      } catch (error) {
        cleanup.failed.push({ name, scope, error: messageOf(error) })
      }
    }
    return cleanup
  }

  /** From `.mcp.json`, then from the manifest; the first of a name counts. */
  async function collectDefinitions(folder: string): Promise<Map<string, Record<string, unknown>>> {
    const found = new Map<string, Record<string, unknown>>()
    for (const [file, words] of [
      ['.mcp.json', '.mcp.json'],
      [MANIFEST_PATH, 'plugin.json mcpServers'],
    ] as const) {
      const content = await readJsonFile(join(folder, file)).catch((error) => {
        log.warn(`[PluginInstaller] Failed to parse ${words}:`, messageOf(error))
        return null
      })
      const isList = file === '.mcp.json' && !isJsonObject(content?.mcpServers)
      const servers = isList ? content : content?.mcpServers
      for (const [name, definition] of Object.entries(isJsonObject(servers) ? servers : {})) {
        if (name && isJsonObject(definition) && !found.has(name)) found.set(name, definition)
      }
    }
    return found
  }

  return {
    removeServersOf,

    /** The plugins that have servers here. */
    async listOwners(): Promise<string[]> {
      const owners = (await mcp.listRegisteredMcpServers({})).map(ownerOf)
      return [...new Set(owners.filter((owner) => owner !== null))]
    },

    /**
     * Replaces the servers of a plugin by those that its folder defines. `root` is where the folder will lie. When one
     * of them can't be had, those from before are back, and it fails; `undo` does the same later.
     */
    async injectServers(
      pluginName: string,
      { folder, root, place }: { folder: string; root: string; place: ServersPlace },
    ): Promise<{ injected: InjectedServer[]; undo(): Promise<void> }> {
      // Whoever writes that it has brought a server gets no yes for it by an update that fails.
      const before = (await listOf(pluginName)).filter(({ confirmed }) => confirmed)
      const definitions = await collectDefinitions(folder)
      const undo = async () => {
        await removeServersOf(pluginName)
        for (const server of before) await mcp.upsertRegisteredMcpServer({ ...server, ...placeOf(server) })
      }
      const injected: InjectedServer[] = []
      try {
        await removeServersOf(pluginName)
        const taken = new Set((await mcp.listRegisteredMcpServers({})).map(({ name }) => name))
        for (const [originalName, definition] of definitions) {
          const server = toServer(definition, root)
          if (!server) {
            log.warn(`[PluginInstaller] Skip invalid MCP config "${originalName}" in plugin ${pluginName}`)
            continue
          }
          const name = findFreeName(pluginName, originalName, taken)
          taken.add(name)
          const injectedBy = { type: 'plugin', name: pluginName, capabilityName: originalName }
          await mcp.upsertRegisteredMcpServer({ ...server, name, ...place, injectedBy })
          injected.push({ name, originalName, scope: place.scope, type: server.type })
        }
      } catch (error) {
        await undo()
        throw error
      }
      return { injected, undo }
    },
  }
}

/** Null for one that nobody could start or reach. */
function toServer(definition: Record<string, unknown>, root: string) {
  const { type, command, args, env, url, headers } = normalizeServer(
    replacePluginRoot(definition, root) as Record<string, unknown>,
  )
  const isWhole = type === 'stdio' ? command : type !== 'http' && type !== 'sse' ? true : url
  return isWhole ? { type, command, args, env: toTexts(env), url, headers: toTexts(headers) } : null
}

function replacePluginRoot(value: unknown, root: string): unknown {
  if (typeof value === 'string') return value.replaceAll(['$', '{CLAUDE_PLUGIN_ROOT}'].join(''), root)
  if (Array.isArray(value)) return value.map((item) => replacePluginRoot(item, root))
  if (!isJsonObject(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, replacePluginRoot(item, root)]),
  )
}

/** Different names can come out the same when the agent has to be able to say them. */
function findFreeName(plugin: string, server: string, taken: ReadonlySet<string>): string {
  const name = `plugin-${plainPart(plugin)}-${plainPart(server) || 'server'}`.slice(0, LONGEST_NAME)
  if (!taken.has(name)) return name
  for (let number = 2; ; number++) {
    const numbered = `${name.slice(0, LONGEST_NAME - String(number).length - 1)}-${number}`
    if (!taken.has(numbered)) return numbered
  }
}

const plainPart = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
