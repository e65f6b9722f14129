import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { contentHash } from '../../base/data/canonicalJson.ts'
import { isJsonObject, listOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Mcp } from '../mcp/index.ts'
import { normalizeServer, type RegisteredServer, toTexts } from '../mcp/serverEntry.ts'
import { MANIFEST_PATH, type Plugin, readJsonFile } from './pluginFolder.ts'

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
  scope: ServersPlace['scope']
  type: string
  /** Of one workspace: its folder. */
  workspace?: string
}

export interface McpCleanup {
  removed: { name: string; scope: string }[]
  failed: { name: string; scope: string; error: string }[]
}

const LONGEST_NAME = 80

export type InjectedServers = ReturnType<typeof createInjectedServers>

/** The tool servers of plugins. They stand among those of people, and bear the name of their plugin. */
export function createInjectedServers(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: InjectedServersNeeds,
) {
  const { mcp } = needs

  const ownerOf = ({ injectedBy }: RegisteredServer) =>
    injectedBy?.type === 'plugin' ? String(injectedBy.name) : null

  async function listServersOf(pluginName: string): Promise<RegisteredServer[]> {
    return (await mcp.listRegisteredMcpServers({})).filter((server) => ownerOf(server) === pluginName)
  }

  const placeOf = ({ scope, workspacePath }: RegisteredServer) => ({
    scope,
    ...(workspacePath && { workspacePath }),
  })

  /** Those that bear its name, whatever its manifest says. */
  async function removeServersOf(pluginName: string): Promise<McpCleanup> {
    const cleanup: McpCleanup = { removed: [], failed: [] }
    for (const server of await listServersOf(pluginName)) {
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

  const enter = (
    pluginName: string,
    { name, originalName }: Pick<InjectedServer, 'name' | 'originalName'>,
    definition: Record<string, unknown>,
    server: NonNullable<ReturnType<typeof toServer>>,
    place: ServersPlace,
  ) => {
    const origin = { type: 'plugin', name: pluginName, capabilityName: originalName }
    const injectedBy = { ...origin, definition: contentHash(definition) }
    return mcp.upsertRegisteredMcpServer({ ...server, name, ...place, injectedBy })
  }

  /** Earlier releases wrote the way from the data folder, which doesn't follow a workspace that is renamed. */
  function isIn({ scope, workspace }: InjectedServer, server: RegisteredServer): boolean {
    const folder = workspace && resolve(paths.getAppHomeDir(), workspace)
    return (
      server.scope === scope &&
      (!folder || !existsSync(folder) || folder === resolve(server.workspacePath ?? ''))
    )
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
     * Enters the servers that a plugin's folder defines, in place of its former ones of the same names. `root` is where the
     * folder will lie. When one of them can't be had, those from before are back, and it fails; `undo` does the same later.
     */
    async injectServers(
      pluginName: string,
      { folder, root, place }: { folder: string; root: string; place: ServersPlace },
    ): Promise<{ injected: InjectedServer[]; undo(): Promise<void> }> {
      const present = await mcp.listRegisteredMcpServers({})
      const isOwn = (server: RegisteredServer) => ownerOf(server) === pluginName
      // Whoever writes that it has brought a server gets no yes for it by an update that fails.
      const before = present.filter((server) => isOwn(server) && server.confirmed)
      const taken = new Set(present.filter((server) => !isOwn(server)).map(({ name }) => name))
      const injected: InjectedServer[] = []
      const undo = async () => {
        for (const { name } of injected) {
          const known = before.find((server) => server.name === name)
          if (known) await mcp.upsertRegisteredMcpServer({ ...known, ...placeOf(known) })
          else await mcp.removeRegisteredMcpServer(name, place)
        }
      }
      try {
        for (const [originalName, definition] of await collectDefinitions(folder)) {
          const server = toServer(definition, root)
          if (!server) {
            log.warn(`[PluginInstaller] Skip invalid MCP config "${originalName}" in plugin ${pluginName}`)
            continue
          }
          const name = findFreeName(pluginName, originalName, taken)
          taken.add(name)
          const { scope, workspacePath } = place
          const workspace = workspacePath && { workspace: workspacePath }
          injected.push({ name, originalName, scope, type: server.type, ...workspace })
          await enter(pluginName, { name, originalName }, definition, server, place)
        }
      } catch (error) {
        await undo().catch((fault) => {
          log.warn(`[PluginInstaller] Tool servers of ${pluginName} are not as before:`, messageOf(fault))
        })
        throw error
      }
      return { injected, undo }
    },

    /**
     * Makes the servers of an installed plugin those that it has brought: an update that was cut off leaves it without
     * them, or with the next version's. What people have changed since stays.
     */
    async completeServers({ name: pluginName, path, manifest }: Plugin): Promise<void> {
      const brought = listOfInjected(manifest)
      const definitions = await collectDefinitions(path)
      const present = (await mcp.listRegisteredMcpServers({})).filter(({ confirmed }) => confirmed)
      for (const server of present.filter((each) => ownerOf(each) === pluginName)) {
        const isBrought = brought.some((each) => each.name === server.name && isIn(each, server))
        // An earlier release may not have written down what it brought.
        const isDefined = brought.length === 0 && definitions.has(String(server.injectedBy?.capabilityName))
        if (!isBrought && !isDefined) await mcp.removeRegisteredMcpServer(server.name, placeOf(server))
      }
      for (const injected of brought) {
        const { name, originalName, scope, workspace } = injected
        const definition = definitions.get(originalName)
        const server = definition && toServer(definition, path)
        const known = present.find((each) => each.name === name && isIn(injected, each))
        // Without a fingerprint, or without the plugin's name, it comes from an earlier release or from somebody here.
        const isStale =
          known !== undefined &&
          ownerOf(known) === pluginName &&
          ![undefined, contentHash(definition)].includes(known.injectedBy?.definition as string | undefined)
        // Where one of a workspace belongs, an earlier release didn't write down.
        if (!server || (known && !isStale) || (scope === 'project' && !workspace)) continue
        const place = workspace && { workspacePath: resolve(paths.getAppHomeDir(), workspace) }
        await enter(pluginName, injected, definition, server, { scope, ...place })
        log.info(`[PluginManager] Entered the tool server ${name} of ${pluginName} again`)
      }
    },
  }
}

export const listOfInjected = ({ injectedMcpServers }: Record<string, unknown>): InjectedServer[] =>
  listOf(injectedMcpServers).filter(isJsonObject) as unknown as InjectedServer[]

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
