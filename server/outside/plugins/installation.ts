import { cp, mkdir, readdir, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { writeJsonFileAtomic } from '../../base/files/atomicFile.ts'
import { replaceFolder } from '../../base/files/replaceFolder.ts'
import type { InjectedServers, ServersPlace } from './injectedServers.ts'
import {
  MANIFEST_PATH,
  type Plugin,
  type PluginManifest,
  readPlugin,
  validatePlugin,
} from './pluginFolder.ts'

export interface PluginUpload {
  /** In a folder of its own, which goes with it. */
  archivePath: string
  /** As the client has sent it. */
  fileName: string
  force: boolean
  scope: string
  projectPath: string
  /** "auto" puts the archive's own files into place; "marketplace" would leave that to a marketplace. */
  installMode: string
  /** Where its sender has it from; empty for one of their own. */
  marketplaceName: string
  userId: string
}

export type InstallFromFile = (upload: PluginUpload) => Promise<PluginInstalled | PluginRefused>

interface PluginInstalled {
  success: true
  name: string
  version: string
  description: string
  components: Record<'agents' | 'hooks' | 'lsp' | 'mcp' | 'skills', number>
}

interface PluginRefused {
  success: false
  error: string
  code: string
}

interface Parts {
  root(): string
  servers: InjectedServers
  loadPlugin(folder: string): Promise<Plugin | null>
  getPlugin(name: string): Plugin | undefined
  inTurn<T>(work: () => Promise<T>): Promise<T>
  /** For servers that a full disk has left out of step with their plugin. */
  repairLater(): void
}

const LIMITS = { maxTotalBytes: 512 * 1024 * 1024, maxEntries: 20_000 }

export function createPluginInstallation({ log }: Pick<Environment, 'log'>, parts: Parts): InstallFromFile {
  const { root, servers } = parts

  async function install(upload: PluginUpload): Promise<PluginInstalled | PluginRefused> {
    const { archivePath, fileName, force, installMode } = upload
    if (installMode.toLowerCase() === 'marketplace') {
      log.info(`[PluginInstaller] Marketplace install is disabled: ${fileName}`)
      return refusal('MARKETPLACE_DISABLED', '旧版插件市场安装已停用，请在扩展中心改用技能安装')
    }
    const place = await findPlace(upload)
    // Files that lie in the archive without a folder get the name of the archive.
    const stem = fileName.replace(/\.(zip|tgz|tar\.gz|gz)$/i, '').replace(/[^A-Za-z0-9]+/g, '-')
    const unpacked = join(archivePath, '..', 'unpacked', stem.replace(/^-|-$/g, '') || 'plugin')
    await mkdir(unpacked, { recursive: true })
    const { extractArchiveTo } = await import('../../base/archives/extractArchiveTo.ts')
    await extractArchiveTo(archivePath, unpacked, LIMITS)
    const source = await findPluginRoot(unpacked)
    if (!source) {
      const [first = ''] = await validatePlugin(unpacked)
      return refusal('INVALID_PLUGIN', `No plugin was found in the archive: ${first}`)
    }
    const { name, manifest } = await readPlugin(source)
    if (parts.getPlugin(name) && !force) {
      return refusal('PLUGIN_EXISTS', `Plugin "${name}" is already installed`)
    }

    const target = parts.getPlugin(name)?.path ?? join(root(), name)
    let undo: (() => Promise<void>) | undefined
    try {
      await replaceFolder(target, async (staging) => {
        await cp(source, staging, { recursive: true })
        const injection = await servers.injectServers(name, { folder: source, root: target, place })
        undo = injection.undo
        const origin = originOf(upload, manifest)
        await completeManifest(manifest, staging, { injected: injection.injected, origin })
      })
    } catch (error) {
      await undo?.().catch(() => {})
      // A full disk may have kept the former servers from coming back.
      parts.repairLater()
      throw error
    }
    const plugin = await parts.loadPlugin(target)
    if (!plugin) throw new Error(`The plugin ${name} could not be loaded`)
    // Those that only the former version had.
    await servers.completeServers(plugin).catch(parts.repairLater)
    log.info(`[PluginInstaller] Installed plugin: ${name} v${plugin.version}`)
    return { success: true, ...describePlugin(plugin) }
  }

  return async (upload) => {
    try {
      return await parts.inTurn(() => install(upload))
    } catch (error) {
      // What is wrong with an archive is for its sender to know.
      if (error instanceof AppError && error.statusCode < 500) return refusal(error.code, error.message)
      throw error
    }
  }
}

const refusal = (code: string, error: string): PluginRefused => ({ success: false, error, code })

export function describePlugin({ name, version, description, components }: Plugin) {
  return { name, version, description, components: countComponents(components) }
}

export function countComponents({ skills, agents, hooks, mcp, lsp }: Plugin['components']) {
  const counts = { hooks: hooks ? 1 : 0, mcp: mcp ? 1 : 0, lsp: lsp ? 1 : 0 }
  return { skills: skills.length, agents: agents.length, ...counts }
}

/** The folder itself, or one directly in it. */
async function findPluginRoot(folder: string): Promise<string | null> {
  const entries = await readdir(folder, { withFileTypes: true })
  const inner = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name))
  for (const candidate of [folder, ...inner]) {
    if ((await validatePlugin(candidate)).length === 0) return candidate
  }
  return null
}

/** For a plugin that comes from a marketplace. What it says itself of the way holds. */
function originOf({ marketplaceName, scope }: PluginUpload, manifest: PluginManifest): object {
  const marketplace = marketplaceName.trim()
  if (!marketplace) return {}
  return {
    source: 'marketplace',
    marketplaceName: manifest.marketplaceName ?? marketplace,
    installScope: manifest.installScope ?? scope.toLowerCase(),
    pluginRef: manifest.pluginRef ?? `${manifest.name}@${marketplace}`,
  }
}

/** What an archive says of injected servers is not for it to say. */
async function completeManifest(
  { injectedMcpServers, ...own }: PluginManifest,
  staging: string,
  { injected, origin }: { injected: object[]; origin: object },
): Promise<void> {
  const added = { ...origin, ...(injected.length > 0 && { injectedMcpServers: injected }) }
  if (Object.keys(added).length === 0 && !injectedMcpServers) return
  const author = own.author ?? { name: 'Unknown' }
  await writeJsonFileAtomic(join(staging, MANIFEST_PATH), { ...own, author, ...added })
}

async function findPlace({ scope, projectPath, userId }: PluginUpload): Promise<ServersPlace> {
  if (scope.toLowerCase() !== 'project') return { scope: 'user' }
  const workspacePath = resolve(projectPath)
  const fail = (words: string) => new AppError('INVALID_PROJECT_PATH', words, { statusCode: 400 })
  const facts = await stat(workspacePath).catch(() => null)
  if (!facts) throw fail(`projectPath does not exist: ${workspacePath}`)
  if (!facts.isDirectory()) throw fail(`projectPath is not a directory: ${workspacePath}`)
  return { scope: 'project', userId, workspacePath }
}
