/*
 * Reads the YAML catalogues and a built-in table of tool servers, and fills an entry in for this
 * installation: container paths become local ones, and installed packages are started through
 * their own launcher. A definition is found by its id, hydrated into a template, and then either
 * shown to a client or handed to a run as a server. Nothing is cached, so an edited catalogue
 * counts from the next call on. Definitions of the organisation are checked here and brought into
 * the same shape, so that the installer treats both alike. Ids become names of folders, which is
 * why those that aren't plain names are dropped or refused.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

import { listSystemTools } from '../../../agent/tools/registry/systemToolRegistry.ts'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isPlainName } from '../../../base/files/pathInside.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { loadYaml } from '../../../office/skills/frontmatter/yaml.ts'
import { toTexts } from '../serverEntry.ts'

/** What a catalogue, the organisation or the system says of a ready-made tool server. */
export interface PresetDefinition {
  name?: string
  display_name?: string
  displayName?: string
  description?: string
  category?: string
  /** "python" and "npm" are installed, "builtin" ships with the application, anything else is only listed. */
  type?: string
  provider_type?: string
  providerType?: string
  package?: string
  package_version?: string
  python_module?: string
  python_min_version?: string | number
  runtime?: string
  runtime_version?: string
  registry?: string
  pythonIndexUrl?: string
  launcher_type?: string
  cloudManaged?: boolean
  template?: PresetTemplate
}

/**
 * As written in YAML. Catalogue entries are only checked to be maps, so args and the values of env
 * may be of any kind until they are hydrated.
 */
interface PresetTemplate {
  name?: string
  type?: string
  scope?: string
  config?: { command?: string; args?: unknown; env?: Fields; url?: string; headers?: Fields }
}

/**
 * The same with each field filled in, so that readers need no defaults of their own.
 */
export interface HydratedTemplate {
  name: string
  type: string
  scope: string
  config: { command: string; args: string[]; env: Fields; url: string; headers: Fields }
}

type Fields = Record<string, unknown>

/**
 * configPath is null exactly when fallback is true: the servers then come from FALLBACK_PRESETS.
 */
export interface PresetCatalogue {
  configPath: string | null
  servers: Record<string, PresetDefinition>
  categories: Record<string, string>
  /** There is no catalogue file. */
  fallback: boolean
}

/**
 * Paths in a template depend on appHomeDir alone; workspacePath only goes into the variables of a
 * started server.
 */
export interface PresetFolders {
  /** For whose workspace it is started. */
  workspacePath?: string | undefined
  /** In place of the workspace root. */
  appHomeDir?: string | undefined
}

/**
 * The order is the precedence: loadPresetCatalog takes the first file that exists, findPresetSync
 * goes through them until one has the id.
 */
const FILES = ['docker/config/mcp/mcp-presets.yaml', 'docker/mcp-presets.yaml', 'mcp-presets.yaml']

/**
 * Three folders above this one, which is server/. Moving this module to another depth means
 * changing the steps here.
 */
const SERVER_FOLDER = fileURLToPath(new URL('../../../', import.meta.url))

export type Presets = ReturnType<typeof createPresetCatalogue>

/** The tool servers that can be had with one click. */
export function createPresetCatalogue({ paths, log }: Environment, workingFolder: string) {
  // The id stands twice in the path, as in <servers folder>/excel/bin/excel, so one with a
  // separator in it would point elsewhere and is refused. The installer writes its start script to
  // bin/<id> as well; the two must stay the same.
  const launcherOf = (presetId: string) => {
    if (!isPlainName(presetId)) throw new Error(`Not the id of a preset: ${presetId}`)
    return join(paths.getSystemMcpServersDir(), presetId, 'bin', presetId)
  }

  // Looked up anew at each call, so a catalogue that is added while the server runs is found.
  const existingFiles = () =>
    FILES.map((name) => join(workingFolder, name)).filter((path) => existsSync(path))

  function readCatalogue(configPath: string): PresetCatalogue {
    // A document that parses to nothing counts as an empty map and gives a catalogue without
    // servers, not an error. Anything else that isn't a map fails.
    const document: unknown = loadYaml().parse(readFileSync(configPath, 'utf8')) ?? {}
    if (!isJsonObject(document)) throw new Error(`${configPath} holds no map`)
    const entries = Object.entries(isJsonObject(document.mcp_servers) ? document.mcp_servers : {})
    // An entry with an unusable id or without a map is left out silently, so that it doesn't cost
    // the others. The fields within an entry aren't looked at; the cast below only claims their
    // types.
    const servers = Object.fromEntries(
      entries.filter(([id, entry]) => isPlainName(id) && isJsonObject(entry)),
    )
    const categories = isJsonObject(document.categories) ? toTexts(document.categories) : {}
    return { configPath, servers: servers as PresetCatalogue['servers'], categories, fallback: false }
  }

  /** Catalogue files speak of the folders of a container. */
  function rewritePathValue<Value>(
    value: Value,
    presetId: string,
    { appHomeDir }: PresetFolders,
  ): Value | string {
    // Numbers and booleans of an env map pass through as they are; toTexts makes texts of them
    // later on.
    if (typeof value !== 'string') return value
    const root = appHomeDir || paths.getAppHomeDir()
    const behind = (prefix: string) => (value.startsWith(prefix) ? value.slice(prefix.length) : null)
    // Without its closing slash the folder itself matches none of the prefixes below.
    if (value === '/workspace') return root
    // What follows the prefix is dropped: the whole path becomes the launcher of this preset. This
    // has to come before the loop, where '/workspace/' would match the same path.
    if (behind('/workspace/.system/mcp-servers/') !== null) return launcherOf(presetId)
    // The longer prefix must stand before the shorter one that it contains.
    // '/app/project/server/a/b.js' becomes a/b.js in the server folder; with the order reversed it
    // would be looked for in server/a/b.js of the working folder.
    const places = {
      '/workspace/': root,
      '/app/project/server/': SERVER_FOLDER,
      '/app/project/': workingFolder,
    }
    for (const [prefix, folder] of Object.entries(places)) {
      const rest = behind(prefix)
      // Compared with null, because a path that equals its prefix leaves an empty rest and still
      // has to become the folder.
      if (rest !== null) return join(folder, rest)
    }
    return value
  }

  /** The template as it stands in a configuration file of this installation. */
  function hydratePresetTemplate(
    presetId: string,
    preset: PresetDefinition,
    folders: PresetFolders = {},
  ): HydratedTemplate {
    const { template = {} } = preset
    const { command = 'node', args, env = {}, url = '', headers = {} } = template.config ?? {}
    const rewrite = <Value>(value: Value) => rewritePathValue(value, presetId, folders)
    // Anything but a list counts as no arguments, and a number such as 8080 becomes '8080'.
    const given = Array.isArray(args) ? args.map(String) : []
    // Only built-in servers keep the command of the catalogue, with paths rewritten in command and
    // arguments. For all others the command is replaced by the launcher and the arguments stay
    // untouched; launcherOf also makes hydration fail for an id that isn't a plain name.
    const isBuiltIn = preset.type === 'builtin'
    return {
      name: template.name || preset.name || presetId,
      type: template.type || 'stdio',
      scope: template.scope || 'project',
      config: {
        command: isBuiltIn ? rewrite(command) : launcherOf(presetId),
        args: isBuiltIn ? given.map(rewrite) : given,
        env: Object.fromEntries(Object.entries(env).map(([name, value]) => [name, rewrite(value)])),
        url,
        headers: { ...headers },
      },
    }
  }

  /** One that can't be read must not hide the next. */
  function findPresetSync(presetId: string): PresetDefinition | undefined {
    // Unlike loadPresetCatalog, this goes on to the next file when one lacks the id or fails.
    for (const path of existingFiles()) {
      try {
        const { servers } = readCatalogue(path)
        // An own property is asked for, since an id such as 'constructor' would otherwise find
        // something on the prototype.
        if (Object.hasOwn(servers, presetId)) return servers[presetId]
      } catch (error) {
        const failure = { presetId, path, error: messageOf(error) }
        log.warn('[SystemManagedMcpPreset] Failed to read preset config', failure)
      }
    }
    // The built-in table is asked even if there are catalogue files, as long as none of them that
    // can be read has the id.
    return Object.hasOwn(FALLBACK_PRESETS, presetId) ? FALLBACK_PRESETS[presetId] : undefined
  }

  return {
    launcherOf,
    hydratePresetTemplate,

    /** Fails for a file that is there and can't be read. */
    async loadPresetCatalog(): Promise<PresetCatalogue> {
      // Later files aren't merged in, nor do they step in for a first one that is broken.
      const [path] = existingFiles()
      if (path) return readCatalogue(path)
      const categories = { office: OFFICE }
      return { configPath: null, servers: FALLBACK_PRESETS, categories, fallback: true }
    },

    // The template is hydrated without folders, so '/workspace' becomes the app's home folder
    // here. A category without a label is shown by its key.
    toPresetResponse(presetId: string, preset: PresetDefinition, categories: Record<string, string>) {
      const providerType = providerTypeOf(preset)
      const { name, display_name, displayName, description, category = '', type } = preset
      return {
        id: presetId,
        name: name || presetId,
        displayName: display_name || displayName,
        description,
        category,
        categoryName: categories[category] || category,
        type,
        package: preset.package,
        providerType,
        managed: providerType === 'managed-mcp',
        template: hydratePresetTemplate(presetId, preset),
      }
    },

    /**
     * A server that the system mounts by itself, for one workspace. At once, because runs are prepared with it; fails
     * when there is no such preset.
     */
    createSystemManagedPresetMcpServer(presetId: string, folders: PresetFolders) {
      const preset = findPresetSync(presetId)
      if (!preset) throw new Error(`System-managed MCP preset not found: ${presetId}`)
      const { type, config } = hydratePresetTemplate(presetId, preset, folders)
      const { command, args, url } = config
      // A workspace of blanks counts as none.
      const workspace = folders.workspacePath?.trim()
      const own = toTexts(config.env)
      // The workspace of the run wins over a value of the template. The variable is set in any
      // case, if need be to an empty text.
      own.CLAUDE_WORKSPACE_PATH = workspace || own.CLAUDE_WORKSPACE_PATH || ''
      // A files folder that the catalogue names is kept; a blank or missing one becomes the
      // workspace. With the workspace '/data/a' the server then works in '/data/a'.
      if (presetId === 'excel' && workspace && !own.EXCEL_FILES_PATH?.trim()) own.EXCEL_FILES_PATH = workspace
      // The first registered tool of this server decides the pack; without one the id stands in
      // for it.
      const toolPack = listSystemTools({ server: presetId })[0]?.toolPack ?? presetId
      const headers = toTexts(config.headers)
      return {
        type,
        command,
        args,
        env: own,
        ...(url && { url }),
        ...(Object.keys(headers).length > 0 && { headers }),
        injectedBy: { type: 'system_managed_mcp_preset', presetId, toolPack },
      }
    },
  }
}

/**
 * A stated provider type wins in either spelling. Otherwise it is derived: 'npm' gives
 * 'managed-mcp', 'builtin' stays 'builtin', and no type at all gives 'custom-mcp'.
 */
export function providerTypeOf({ provider_type, providerType, type }: PresetDefinition): string {
  const isInstalled = type === 'python' || type === 'npm'
  return provider_type || providerType || (isInstalled ? 'managed-mcp' : type) || 'custom-mcp'
}

const OFFICE = '办公工具'

/** Without a catalogue file. */
export const FALLBACK_PRESETS: Record<string, PresetDefinition> = {
  excel: {
    name: 'excel',
    displayName: '📊 Excel Tools',
    description: 'Excel文件处理和分析工具',
    category: 'office',
    type: 'python',
    providerType: 'managed-mcp',
    package: 'excel-mcp-server',
    python_module: 'excel_mcp',
    python_min_version: '3.10',
    template: { type: 'stdio', scope: 'project', config: { args: ['stdio'], env: { EXCEL_FILES_PATH: '' } } },
  },
  'office-word': {
    name: 'office-word',
    displayName: '📝 Office Word Tools',
    description: 'Microsoft Word 文档创建和编辑工具',
    category: 'office',
    type: 'python',
    providerType: 'managed-mcp',
    package: 'office-word-mcp-server',
    python_module: 'word_document_server',
    python_min_version: '3.11',
    template: { type: 'stdio', scope: 'project', config: { args: [], env: { WORD_FILES_PATH: '' } } },
  },
}

/**
 * The empty entry allows a definition to leave the launcher type out.
 */
const LAUNCHER_TYPES = [
  '',
  'module',
  'python_module',
  'python-module',
  'console_script',
  'bin',
  'npm_bin',
  'npx',
  'uvx',
]
/**
 * A match refuses the whole argument, nothing is escaped: 'a&b' fails, '--port=8080' passes.
 */
const SHELL_SIGNS = /[;&|<>$`()\n\r]/

/** The grammars of package registries: what passes can neither leave a folder nor become an option of a program. */
export const PACKAGE = {
  npm: /^(@[a-z0-9~][\w.~-]*\/)?[a-z0-9~][\w.~-]*$/i,
  python: /^[a-z0-9]([\w.-]*[a-z0-9])?$/i,
}
/**
 * Ranges and tags fail. For npm '1.2.3' passes, '^1.2.3', '1.2' and 'latest' don't; for Python
 * '1.2' and '2.0rc1' pass, '>=1.2' doesn't.
 */
export const EXACT_VERSION = {
  npm: /^\d+\.\d+\.\d+(-[\w.-]+)?(\+[\w.-]+)?$/,
  python: /^\d+(\.\d+)*((a|b|rc)\d+)?(\.post\d+)?(\.dev\d+)?(\+[\w.]+)?$/,
}
/**
 * Identifiers joined by dots: 'a.b_c' passes, 'a-b' doesn't. The name of a module becomes part of
 * an import line in the Python runner.
 */
export const PYTHON_MODULE = /^[A-Za-z_]\w*(\.[A-Za-z_]\w*)*$/

/** Turns a server that the organisation wants installed here into a preset. */
export function buildServerConfigFromDefinition(
  variables: Variables,
  serverId: string,
  definition: Fields,
  { config, secrets }: { config?: Fields; secrets?: Fields } = {},
): PresetDefinition {
  const mcp = isJsonObject(definition.mcp) ? definition.mcp : {}
  const runtime = textOf(definition.runtime).toLowerCase()
  const launcherType = textOf(definition.launcher_type)
  const source = (textOf(definition.source) || 'registry').toLowerCase()
  // Turned into a text first, as a version like 1.2 may arrive as a number.
  const version = textOf(String(definition.package_version ?? ''))
  const name = textOf(definition.package)
  const pythonModule = textOf(definition.python_module)
  // Takes everything but Python for npm, which holds only because the first check below refuses
  // runtimes other than these two.
  const type = runtime === 'python' ? 'python' : 'npm'
  // The first check that fails ends the conversion, so their order decides which fault is
  // reported.
  const check = (holds: boolean, fault: string) => {
    if (!holds) throw new Error(fault)
  }
  check(
    runtime === 'python' || runtime === 'node',
    `不支持的 MCP runtime "${definition.runtime}"（${serverId}）`,
  )
  check(LAUNCHER_TYPES.includes(launcherType), `不允许的 launcher_type "${launcherType}"（${serverId}）`)
  check(source === 'registry', `MCP source "${source}" 暂不支持（P1 仅支持 registry）`)
  check(EXACT_VERSION[type].test(version), `MCP package_version 必须是 pin 死的确定版本（${serverId}）`)
  check(name !== '', `MCP definition.package 缺失（${serverId}）`)
  check(PACKAGE[type].test(name), `MCP definition.package 不合法（${serverId}）`)
  check(
    (textOf(mcp.transport) || 'stdio').toLowerCase() === 'stdio',
    `MCP_MANAGED transport 必须是 stdio（${serverId}）`,
  )
  const args = assertSafeMcpArgs(mcp.args)
  check(type === 'npm' || pythonModule !== '', `Python MCP 需要 python_module（${serverId}）`)
  // Later layers win: with A=1 in env_defaults and A=2 in secrets the server gets A=2. Layers that
  // are no maps are skipped.
  const layers = [mcp.env_defaults, config, secrets].filter(isJsonObject)
  const env = Object.entries(Object.assign({}, ...layers) as Fields)

  const [npm, python] = [variables.KAVRO_PKG_REGISTRY_NPM, variables.KAVRO_PKG_REGISTRY_PYTHON].map(textOf)
  // The command stays empty because hydration puts in the launcher; the type is 'npm' or 'python'
  // here, never 'builtin'.
  return {
    cloudManaged: true,
    type,
    runtime,
    package: name,
    package_version: version,
    ...(definition.runtime_version ? { runtime_version: String(definition.runtime_version) } : {}),
    ...(pythonModule && { python_module: pythonModule }),
    ...(launcherType && { launcher_type: launcherType }),
    // Without one the program asks the public registry, or the one that its user has set up.
    ...(type === 'npm' ? npm && { registry: npm } : python && { pythonIndexUrl: python }),
    template: {
      name: serverId,
      type: 'stdio',
      scope: 'project',
      config: {
        command: '',
        args,
        url: '',
        headers: {},
        env: Object.fromEntries(env.map(([key, value]) => [key, String(value ?? '')])),
      },
    },
  }
}

function assertSafeMcpArgs(args: unknown): string[] {
  // Leaving the arguments out is allowed, any other value that isn't a list is an error.
  if (args === undefined || args === null) return []
  if (!Array.isArray(args)) throw new Error('MCP definition.mcp.args must be an array of strings')
  for (const [index, arg] of args.entries()) {
    if (typeof arg !== 'string') throw new Error(`MCP definition.mcp.args[${index}] must be a string`)
    if (SHELL_SIGNS.test(arg)) {
      throw new Error(`MCP definition.mcp.args[${index}] contains disallowed shell metacharacters`)
    }
  }
  return args
}
