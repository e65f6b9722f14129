/*
 * Joins the catalogue, the status checks and the installer into one object for the rest of the
 * server, and offers them over HTTP. The routes list the presets with their state, install one,
 * and show the state of a single one. The list still answers when the catalogue can't be read,
 * with the built-in presets instead; the route for a single preset reports an error then.
 * Installing first passes the guard that the cloud part supplies.
 */
import type { FastifyPluginAsync } from 'fastify'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { finishReplacements } from '../../../base/files/replaceFolder.ts'
import type { Locks } from '../../cloud/index.ts'
import {
  buildServerConfigFromDefinition,
  createPresetCatalogue,
  FALLBACK_PRESETS,
  type PresetDefinition,
  type Presets,
} from './catalogue.ts'
import { createInstallation, type InstallPresetRuntime } from './installation.ts'
import { createPresetRuntimes, type PresetRuntimes, type PresetRuntimesNeeds } from './runtimes.ts'

export interface PresetsNeeds extends PresetRuntimesNeeds {
  cloud: Pick<Locks, 'requireLocalConfigMutable'>
}

/** Ready-made tool servers that are installed here as packages. */
export interface ManagedPresets
  extends Pick<Presets, 'createSystemManagedPresetMcpServer' | 'hydratePresetTemplate' | 'loadPresetCatalog'>,
    Pick<PresetRuntimes, 'commandExists' | 'getPresetRuntimeStatus'> {
  installPresetRuntime: InstallPresetRuntime
  /** Turns a server that the organisation wants installed into a preset; fails for one that isn't safe. */
  buildServerConfigFromDefinition(
    serverId: string,
    definition: Record<string, unknown>,
    extras?: { config?: Record<string, unknown>; secrets?: Record<string, unknown> },
  ): PresetDefinition
  /** For a start: puts in order what the last process has left half installed. */
  finishPresetInstallations(): Promise<void>
  presetRoutes: FastifyPluginAsync
}

const PATH = '/api/mcp-presets'

export function createManagedPresets(
  env: Environment,
  needs: PresetsNeeds,
  { workingFolder = process.cwd(), imageCache }: { workingFolder?: string; imageCache?: string } = {},
): ManagedPresets {
  // The order follows the dependencies: the status checks need the catalogue, the installer needs
  // both. All share one catalogue object and thereby one working folder.
  const presets = createPresetCatalogue(env, workingFolder)
  const runtimes = createPresetRuntimes(env, needs, presets, workingFolder)
  const installPresetRuntime = createInstallation(env, {
    presets,
    runtimes,
    ...(imageCache && { imageCache }),
  })

  return {
    createSystemManagedPresetMcpServer: presets.createSystemManagedPresetMcpServer,
    hydratePresetTemplate: presets.hydratePresetTemplate,
    loadPresetCatalog: presets.loadPresetCatalog,
    commandExists: runtimes.commandExists,
    getPresetRuntimeStatus: runtimes.getPresetRuntimeStatus,
    installPresetRuntime,
    // The variables of the environment are bound here, as the package registries are read from
    // them; callers only bring the definition.
    buildServerConfigFromDefinition: (serverId, definition, extras) =>
      buildServerConfigFromDefinition(env.variables, serverId, definition, extras),
    // Works on the folder in which the installer replaces the folders of single presets.
    finishPresetInstallations: () => finishReplacements(env.paths.getSystemMcpServersDir()),
    presetRoutes: createPresetRoutes(env, needs, { presets, runtimes, installPresetRuntime }),
  }
}

interface OfPreset {
  Params: { presetId: string }
}

function createPresetRoutes(
  { log }: Environment,
  needs: PresetsNeeds,
  parts: { presets: Presets; runtimes: PresetRuntimes; installPresetRuntime: InstallPresetRuntime },
): FastifyPluginAsync {
  const { presets, runtimes, installPresetRuntime } = parts

  // Asks for all states at once and keeps the order of the servers. One check that throws fails
  // the whole list.
  const withStatus = (servers: Record<string, PresetDefinition>, workspacePath: string, toItem: ToItem) =>
    Promise.all(
      Object.entries(servers).map(async ([id, preset]) => {
        const runtime = await runtimes.getPresetRuntimeStatus(id, preset, { workspacePath })
        // The fields of the state come last and so win over fields of the same name in the item.
        return { ...toItem(id, preset), installed: runtime.installed, runtime }
      }),
    )

  return async (app) => {
    app.get(PATH, async (request) => {
      const workspacePath = workspaceOf(request.query)
      try {
        const { servers, categories } = await presets.loadPresetCatalog()
        const toItem: ToItem = (id, preset) => presets.toPresetResponse(id, preset, categories)
        // The await has to stay inside the try: a failed status check leads to the built-in list
        // below just as an unreadable catalogue does.
        return { success: true, presets: await withStatus(servers, workspacePath, toItem), categories }
      } catch (error) {
        log.error('Error reading MCP presets:', messageOf(error))
        // The answer still says success, so only the log tells that the catalogue failed. These
        // labels take the place of the ones that the file would have given.
        const categories = { media: '媒体处理', office: '办公工具', communication: '通信工具' }
        // The raw definition comes first, so that the prepared response overwrites what both have,
        // such as the template with its paths filled in.
        const toItem: ToItem = (id, preset) => ({
          ...preset,
          ...presets.toPresetResponse(id, preset, categories),
        })
        const items = await withStatus(FALLBACK_PRESETS, workspacePath, toItem)
        return { success: true, presets: items, categories }
      }
    })

    // Runs before the handler and can end the request there, so that no installation begins.
    const lock = { preHandler: needs.cloud.requireLocalConfigMutable }
    app.post<OfPreset>(`${PATH}/:presetId/install-runtime`, lock, async (request, reply) => {
      const { presetId } = request.params
      // A request without a map as its body is an ordinary installation without a workspace; the
      // installer refuses that for presets of project scope.
      const { force } = isJsonObject(request.body) ? request.body : {}
      try {
        const options = { force: !!force, workspacePath: workspaceOf(request.body) }
        const { runtime, template, ...installed } = await installPresetRuntime(presetId, options)
        // There is no installResult when the preset was up to date or was linked from the image;
        // the client gets null for it.
        const { alreadyInstalled, installResult = null } = installed
        const message = `MCP 运行时 "${presetId}" 安装完成`
        return { success: true, message, presetId, runtime, template, alreadyInstalled, installResult }
      } catch (error) {
        // Each failure of the installer becomes a 400 with its message, an unknown preset
        // included.
        log.error('[MCP Presets] Failed to install runtime:', error)
        return reply.code(400).send({ success: false, error: messageOf(error) || 'MCP 运行时安装失败' })
      }
    })

    app.get<OfPreset>(`${PATH}/:presetId/runtime`, async (request, reply) => {
      const { presetId } = request.params
      const workspacePath = workspaceOf(request.query)
      try {
        const { servers } = await presets.loadPresetCatalog()
        // The id comes from the URL, so only own entries count: 'constructor' gives a 404 and not
        // something from the prototype.
        const preset = Object.hasOwn(servers, presetId) && servers[presetId]
        if (!preset) return reply.code(404).send({ success: false, error: 'MCP preset not found' })
        const runtime = await runtimes.getPresetRuntimeStatus(presetId, preset, { workspacePath })
        const template = presets.hydratePresetTemplate(presetId, preset, { workspacePath })
        return { success: true, presetId, runtime, template }
      } catch (error) {
        log.error('[MCP Presets] Failed to get runtime status:', error)
        const words = messageOf(error) || 'Failed to get runtime status'
        return reply.code(500).send({ success: false, error: words })
      }
    })
  }
}

/**
 * Shapes one preset for the list; withStatus adds the state to whatever it returns.
 */
type ToItem = (id: string, preset: PresetDefinition) => object

/**
 * Serves queries and bodies alike. An input that is no map gives an empty text, which the
 * installer takes for no workspace.
 */
const workspaceOf = (input: unknown) => textOf(isJsonObject(input) ? input.workspacePath : '')
