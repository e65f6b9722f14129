/*
 * Offers the installed plugins over HTTP: listing, statistics, details, upload, switching on and
 * off, removal and reload. The handlers leave the work on plugins to `parts` and only check the
 * input and shape the output. An upload is streamed by `receive` into a scratch folder, checked
 * and passed to the installer by `install`, and answered once that folder is deleted. Apart from
 * upload and details, the routes share the wrapper `answer`, which gives success and failure one
 * form.
 */
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import multipart from '@fastify/multipart'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { isJsonObject, listOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { decodeUploadName } from '../../base/files/uploadPaths.ts'
import type { Locks } from '../cloud/index.ts'
import type { Plugins } from './index.ts'
import { countComponents, type InstallFromFile } from './installation.ts'
import type { Plugin } from './pluginFolder.ts'

export interface PluginRoutesNeeds {
  cloud: Pick<Locks, 'requireMutableEntry'>
}

/**
 * `routes` is left out because the routes are built from these parts and can't be one of them.
 */
interface Parts extends Omit<Plugins, 'routes'> {
  /** A new place each time, which nobody has made yet. */
  scratch(): string
  installFromFile: InstallFromFile
}

interface OfPlugin {
  Params: { name: string }
}

const PATH = '/api/plugins'
/**
 * Applies to the single file while it is streamed: 100 * 1024 * 1024 is 104,857,600 bytes.
 */
const MOST_UPLOAD_BYTES = 100 * 1024 * 1024

/** Which plugins count for a filter of the list. */
const HAS: ReadonlyMap<unknown, (plugin: Plugin) => boolean> = new Map([
  ['skill', ({ components }: Plugin) => components.skills.length > 0],
  ['agent', ({ components }: Plugin) => components.agents.length > 0],
  ['hook', ({ components }: Plugin) => components.hooks !== null],
  ['mcp', ({ components }: Plugin) => components.mcp !== null],
  ['lsp', ({ components }: Plugin) => components.lsp !== null],
])

export function createPluginRoutes(
  { log }: Environment,
  needs: PluginRoutesNeeds,
  parts: Parts,
): FastifyPluginAsync {
  /** Answers under `data`, and every failure in its own words. */
  const answer =
    <Request extends FastifyRequest>(doing: string, work: (request: Request) => object | Promise<object>) =>
    async (request: Request, reply: FastifyReply) => {
      try {
        // The `await` has to stay inside the `try`: a returned promise that rejects later would
        // slip past the catch.
        return { success: true, data: await work(request) }
      } catch (error) {
        log.error(`[Plugins API] Error ${doing}:`, messageOf(error))
        // An `AppError` brings its own status, such as 404 for an unknown plugin; anything else
        // counts as 500.
        const status = error instanceof AppError ? error.statusCode : 500
        return reply.code(status).send({ success: false, error: messageOf(error) })
      }
    }

  // Returns status and body instead of replying, so that the route can clean up before the client
  // hears of the result. Failures while receiving or installing become a 500 pair here and don't
  // reject.
  async function install(request: FastifyRequest, folder: string): Promise<[status: number, body: object]> {
    try {
      const upload = await receive(request, folder)
      if (!upload) return [400, { success: false, error: 'No file uploaded', code: 'NO_FILE' }]
      const { fields, archivePath, fileName } = upload
      // Form fields are text and may be absent, so the defaults are set here, and `force` counts
      // only as exactly `true`.
      const { force, scope = 'user', projectPath = '', installMode = 'auto', marketplaceName = '' } = fields
      // Can be checked only after the whole form is read, since the fields may follow the archive.
      // The file already written goes with the scratch folder.
      if (scope.toLowerCase() === 'project' && projectPath.trim() === '') {
        const error = 'projectPath is required when plugin scope is project'
        return [400, { success: false, error, code: 'MISSING_PROJECT_PATH' }]
      }
      log.info(`[Plugins API] Installing plugin from uploaded file: ${fileName}`)
      const result = await parts.installFromFile({
        archivePath,
        fileName,
        force: force === 'true',
        scope,
        projectPath,
        installMode,
        marketplaceName,
        userId: String(request.user.id),
      })
      // An installer that refuses an archive says so in its result, which becomes 400; one that
      // throws ends in the catch below with 500.
      return [result.success ? 200 : 400, result]
    } catch (error) {
      log.error('[Plugins API] Error uploading plugin:', error)
      return [500, { success: false, error: messageOf(error), code: 'UPLOAD_ERROR' }]
    }
  }

  return async (app) => {
    // Adds `isMultipart` and `parts` to the requests, on which `receive` depends.
    await app.register(multipart)
    const lock = { preHandler: needs.cloud.requireMutableEntry }

    app.get(
      PATH,
      answer('listing plugins', ({ query }) => {
        const { type, enabled } = isJsonObject(query) ? query : {}
        // A missing or unknown `type` filters nothing, so the whole list comes back.
        const has = HAS.get(type) ?? (() => true)
        const plugins = parts.getAllPlugins().filter(has)
        // The query holds text, hence the comparison with `'true'`: `enabled=false` keeps the
        // plugins that are off, and without the parameter both kinds stay.
        const items = plugins
          .filter((plugin) => enabled === undefined || plugin.enabled === (enabled === 'true'))
          .map(({ name, version, description, author, manifest, components, ...plugin }) => ({
            name,
            version,
            description,
            author,
            enabled: plugin.enabled,
            installedAt: plugin.installedAt,
            requiresRestart: components.mcp !== null,
            components: countComponents(components),
            tags: listOf(manifest.tags),
          }))
        // Counts what is left after both filters, not all installed plugins.
        return { items, total: items.length }
      }),
    )

    // Fastify prefers a fixed path to one with a parameter, so `stats` is never taken as a
    // plugin's name by the next route.
    app.get(
      `${PATH}/stats`,
      answer('getting stats', () => statisticsOf(parts.getAllPlugins())),
    )

    app.get<OfPlugin>(`${PATH}/:name`, async ({ params: { name } }, reply) => {
      const plugin = parts.getPlugin(name)
      if (!plugin) {
        const error = `Plugin "${name}" not found`
        return reply.code(404).send({ success: false, error, code: 'PLUGIN_NOT_FOUND' })
      }
      const { skills, agents, hooks, mcp, lsp } = plugin.components
      // The `&&` passes null on, so a component the plugin lacks stays null in the answer.
      const typeOf = <Part extends { type: string }>(part: Part | null) => part && { type: part.type }
      const names = (list: { name: string; type: string }[]) => list.map(({ name, type }) => ({ name, type }))
      const components = {
        skills: names(skills),
        agents: names(agents),
        hooks: typeOf(hooks),
        mcp: typeOf(mcp),
        lsp: typeOf(lsp),
      }
      // `components` comes after the spread so that this short form overrides the plugin's full
      // one.
      return { success: true, data: { ...plugin, requiresRestart: mcp !== null, components } }
    })

    app.post(`${PATH}/upload`, lock, async (request, reply) => {
      // Only a path so far; `receive` makes the folder when a file arrives. `force` lets the
      // removal succeed when there never was one.
      const folder = parts.scratch()
      // The answer waits until nothing of the upload is left.
      const [status, body] = await install(request, folder).finally(() =>
        rm(folder, { recursive: true, force: true }),
      )
      return reply.code(status).send(body)
    })

    // The slice drops the final `e` for the log: `enable` gives `enabling plugin`, `disable` gives
    // `disabling plugin`.
    for (const [action, enabled] of [
      ['enable', true],
      ['disable', false],
    ] as const) {
      app.post<OfPlugin>(
        `${PATH}/:name/${action}`,
        answer(`${action.slice(0, -1)}ing plugin`, ({ params }: FastifyRequest<OfPlugin>) => {
          const { name, components } = parts.setPluginEnabled(params.name, enabled)
          return { name, enabled, requiresRestart: components.mcp !== null }
        }),
      )
    }

    app.delete<OfPlugin>(
      `${PATH}/:name`,
      lock,
      answer('uninstalling plugin', ({ params }: FastifyRequest<OfPlugin>) =>
        parts.uninstallPlugin(params.name),
      ),
    )

    app.post<OfPlugin>(
      `${PATH}/:name/reload`,
      answer('reloading plugin', async ({ params }: FastifyRequest<OfPlugin>) => {
        const { name, version } = await parts.reloadPlugin(params.name)
        return { name, version, reloadedAt: new Date() }
      }),
    )
  }
}

/** Writes the archive into a folder of its own; null for a form without one. Its fields may come before or after. */
async function receive(request: FastifyRequest, folder: string) {
  if (!request.isMultipart()) return null
  let file: { archivePath: string; fileName: string } | null = null
  const fields: Record<string, string> = {}
  const limits = { files: 1, fileSize: MOST_UPLOAD_BYTES }
  // The parts come in the order of the body, and a file has to be read to its end before the next
  // part can follow. That is why the pipeline is awaited inside the loop.
  for await (const part of request.parts({ limits })) {
    if (part.type !== 'file') {
      // A field sent twice keeps its last value.
      fields[part.fieldname] = String(part.value)
      continue
    }
    const fileName = decodeUploadName(part.filename)
    await mkdir(folder, { recursive: true })
    // The kind of archive shows in the ending.
    const archivePath = join(folder, `upload${extname(fileName).replace(/[^.\w]/g, '')}`)
    // On disk the archive is called `upload` plus its cleaned last ending, so `My plugin_1.tar.gz`
    // becomes `upload.gz`; the full name travels on as `fileName`. The flag `wx` fails rather than
    // overwrite an existing file.
    await pipeline(part.file, createWriteStream(archivePath, { flags: 'wx' }))
    // A stream cut off at the size limit can end like a complete one, so the flag is checked
    // before the archive counts as received.
    if (part.file.truncated) throw new Error('The archive is too large')
    file = { archivePath, fileName }
  }
  // Fields without a file also give null, which `install` answers with `NO_FILE`.
  return file && { ...file, fields }
}

function statisticsOf(plugins: Plugin[]) {
  const sum = (count: (plugin: Plugin) => number) =>
    plugins.reduce((total, plugin) => total + count(plugin), 0)
  // Counts plugins, while skills and agents are counted one by one: a single plugin with three
  // skills and an MCP part adds 3 to `skills` and 1 to `mcp`.
  const countOf = (name: 'hooks' | 'lsp' | 'mcp') => sum(({ components }) => (components[name] ? 1 : 0))
  const fromMarketplace = sum(({ manifest }) => (manifest.source === 'marketplace' ? 1 : 0))
  const enabled = sum((plugin) => (plugin.enabled ? 1 : 0))
  // `toSorted` makes a copy, so the caller's list keeps its order. The latest installation comes
  // first, and the first five are reported.
  const newest = plugins.toSorted((a, b) => b.installedAt.getTime() - a.installedAt.getTime())
  return {
    total: plugins.length,
    enabled,
    disabled: plugins.length - enabled,
    byType: {
      skills: sum(({ components }) => components.skills.length),
      agents: sum(({ components }) => components.agents.length),
      hooks: countOf('hooks'),
      mcp: countOf('mcp'),
      lsp: countOf('lsp'),
    },
    installation: {
      total: plugins.length,
      fromMarketplace,
      fromLocal: plugins.length - fromMarketplace,
      recentInstalls: newest
        .slice(0, 5)
        .map(({ name, version, installedAt }) => ({ name, version, installedAt })),
    },
  }
}
