/*
 * Keeps the plugins found under the system plugins folder in a registry in memory, and their tool
 * servers in step with them. What touches folders or servers runs in turns that share the root
 * folder as their key, while lookups and the enabled switch work on the registry at once. The
 * registry is empty until `initialize` has read the folders, so that call comes first. The
 * installer and the routes get the same manager methods and so work on the same registry.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { createRetry } from '../../base/async/createRetry.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { writeJsonFileAtomic } from '../../base/files/atomicFile.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { finishReplacements } from '../../base/files/replaceFolder.ts'
import {
  createInjectedServers,
  type InjectedServersNeeds,
  listOfInjected,
  type McpCleanup,
} from './injectedServers.ts'
import { createPluginInstallation } from './installation.ts'
import { MANIFEST_PATH, type Plugin, readPlugin, validatePlugin } from './pluginFolder.ts'
import { createPluginRoutes, type PluginRoutesNeeds } from './routes.ts'

export type PluginsNeeds = InjectedServersNeeds & PluginRoutesNeeds

/**
 * Folders with skills, commands, helpers, hooks and tool servers, as somebody has packed them together. They are kept
 * and shown here; the agent gets their tool servers.
 */
export interface Plugins {
  /** Loads what is installed, and puts in order what the last process has left halfway. Once in a process. */
  initialize(): Promise<void>
  /** The servers of a plugin come before its folder and go after it, so that a kill can leave one without the other. */
  putServersInOrder(): Promise<void>
  /** For one that somebody has removed by itself: it stays away. */
  forgetServer(serverName: string): Promise<void>
  getAllPlugins(): Plugin[]
  getPlugin(name: string): Plugin | undefined
  /**
   * Throws a 404 for an unknown name, as reloading and uninstalling do.
   */
  setPluginEnabled(name: string, enabled: boolean): Plugin
  reloadPlugin(name: string): Promise<Plugin>
  uninstallPlugin(name: string): Promise<Uninstalled>
  routes: FastifyPluginAsync
}

export interface Uninstalled {
  success: true
  name: string
  /**
   * Servers that could not be removed are listed here; they don't make the uninstall fail.
   */
  mcpCleanup: McpCleanup
  /**
   * A constant answer: `uninstallPlugin` runs no step for it.
   */
  claudeCleanup: { removed: false; skipped: true; reason: 'claude-cli-marketplace-disabled' }
}

export function createPlugins(env: Environment, needs: PluginsNeeds): Plugins {
  const { log, paths, stateFiles } = env
  const root = paths.getSystemPluginsDir
  /** For what comes and goes; it is emptied at every start. */
  const scratch = () => join(root(), '.temp', randomUUID())
  // The key is the plugin's own name, which may differ from its folder's. Of two folders with one
  // name, the one loaded last stands.
  const registry = new Map<string, Plugin>()
  const servers = createInjectedServers(env, needs)
  // Holds the one run of `loadAll`, so that later or simultaneous callers wait for it instead of
  // starting another.
  let initialization: Promise<void> | undefined

  /** Installing, loading and removing wait for one another. */
  const inTurn = <T>(work: () => Promise<T>) => stateFiles.inTurn(root(), work)

  /** Null for a folder that is no plugin: it must not keep the others away. */
  async function loadPlugin(folder: string): Promise<Plugin | null> {
    try {
      const errors = await validatePlugin(folder)
      if (errors.length > 0) {
        log.warn(`[PluginManager] Invalid plugin at ${folder}:`, errors.join('; '))
        return null
      }
      const plugin = await readPlugin(folder)
      // Comes after both reads, so a folder that fails to load leaves any former entry standing. A
      // success replaces the whole object, which also sets `enabled` back to true.
      registry.set(plugin.name, plugin)
      log.info(`[PluginManager] Loaded plugin: ${plugin.name} v${plugin.version}`)
      return plugin
    } catch (error) {
      log.error(`[PluginManager] Error loading plugin at ${folder}:`, messageOf(error))
      return null
    }
  }

  async function loadAll(): Promise<void> {
    await mkdir(root(), { recursive: true })
    await rm(join(root(), '.temp'), { recursive: true, force: true })
    // Has to come before the listing, so that the folders are read as it leaves them.
    await finishReplacements(root())
    for (const name of await installedFolders()) await loadPlugin(join(root(), name))
    log.info(`[PluginManager] Initialized with ${registry.size} plugins`)
  }

  // Names with a leading dot are skipped, which keeps `.temp` from being taken for a plugin. Plain
  // files and symbolic links are left out too.
  async function installedFolders(): Promise<string[]> {
    const entries = await readdir(root(), { withFileTypes: true })
    return entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => name)
  }

  function requirePlugin(name: string): Plugin {
    const plugin = registry.get(name)
    if (plugin) return plugin
    throw new AppError('PLUGIN_NOT_FOUND', `Plugin not found: ${name}`, { statusCode: 404 })
  }

  // The arrow looks up `manager` only when it is called; the constant is set further down, so
  // passing the method directly would fail here.
  const repairLater = createRetry(env, 'repair the plugins', () => manager.putServersInOrder())

  const manager: Omit<Plugins, 'routes'> = {
    initialize() {
      initialization ??= inTurn(loadAll)
      return initialization
    },
    getAllPlugins: () => [...registry.values()],
    getPlugin: (name) => registry.get(name),

    // Changes the object in the registry itself, so lookups show it at once. Nothing is written to
    // disk, and the tool servers stay registered.
    setPluginEnabled(name, enabled) {
      const plugin = requirePlugin(name)
      plugin.enabled = enabled
      log.info(`[PluginManager] ${enabled ? 'Enabled' : 'Disabled'} plugin: ${name}`)
      return plugin
    },

    putServersInOrder: () =>
      inTurn(async () => {
        // Folder names count beside the registry, so a plugin that is there but could not be
        // loaded keeps its servers. With a broken manifest in the folder `notes`, the registry
        // lacks `notes`, yet its servers stay.
        const known = new Set([...registry.keys(), ...(await installedFolders())])
        for (const owner of await servers.listOwners()) {
          if (!known.has(owner)) await servers.removeServersOf(owner)
        }
        // A failure is caught for each plugin, so the others still get their servers. Only a full
        // disk leads to another attempt later.
        for (const plugin of registry.values()) {
          await servers.completeServers(plugin).catch((error) => {
            log.warn(`[PluginManager] Tool servers of ${plugin.name} are missing:`, messageOf(error))
            if (codeOf(error) === 'ENOSPC') repairLater()
          })
        }
      }),

    forgetServer: (serverName) =>
      inTurn(async () => {
        for (const { manifest, path } of registry.values()) {
          const brought = listOfInjected(manifest)
          const injectedMcpServers = brought.filter(({ name }) => name !== serverName)
          // Equal lengths mean that this plugin never brought the server. Of two servers,
          // forgetting one leaves 1, which differs from 2, so the manifest is written; an
          // unrelated name leaves 2 and nothing is touched.
          if (injectedMcpServers.length === brought.length) continue
          // `completeServers` enters again whatever this list names and the registry of servers
          // lacks, so the entry has to go from the file.
          await writeJsonFileAtomic(join(path, MANIFEST_PATH), { ...manifest, injectedMcpServers })
          // Puts the shortened manifest into the registry as well; the old object would still name
          // the server.
          await loadPlugin(path)
        }
      }),

    reloadPlugin: (name) =>
      inTurn(async () => {
        // When the folder no longer loads, this is null, the servers are left alone and the former
        // entry is what the caller gets.
        const plugin = await loadPlugin(requirePlugin(name).path)
        if (plugin) await servers.completeServers(plugin)
        log.info(`[PluginManager] Reloaded plugin: ${name}`)
        return requirePlugin(name)
      }),

    uninstallPlugin: (name) =>
      inTurn(async () => {
        // Taken from the registry, since the folder need not bear the plugin's name. An unknown
        // name ends here, before anything is removed.
        const { path } = requirePlugin(name)
        // A folder that is already gone is no obstacle: its entry and servers are still cleared
        // away.
        if (await pathExists(path)) {
          const leaving = scratch()
          // `loadAll` deletes `.temp`, and a rename into a missing folder would fail.
          await mkdir(dirname(leaving), { recursive: true })
          // At once, so that a kill leaves no half of it.
          await rename(path, leaving)
          await rm(leaving, { recursive: true, force: true })
        }
        // Follows the folder's removal, so an error there leaves the plugin listed and the call
        // can be repeated.
        registry.delete(name)
        const mcpCleanup = await servers.removeServersOf(name)
        log.info(`[PluginManager] Uninstalled plugin: ${name}`)
        const claudeCleanup = {
          removed: false,
          skipped: true,
          reason: 'claude-cli-marketplace-disabled',
        } as const
        return { success: true, name, mcpCleanup, claudeCleanup }
      }),
  }
  // `loadPlugin` goes over without a turn of its own, because the installer calls it from inside
  // one.
  const installFromFile = createPluginInstallation(env, {
    root,
    servers,
    loadPlugin,
    inTurn,
    repairLater,
    ...manager,
  })
  return { ...manager, routes: createPluginRoutes(env, needs, { ...manager, scratch, installFromFile }) }
}
