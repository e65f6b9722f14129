/*
 * Finds out what this machine offers for a preset: which interpreters and commands exist, where
 * its package would come from, and whether an installed tree can be started. A status brings these
 * together: the tree at the launcher is checked while the prerequisites are looked up, and both
 * may wait for the same round of asking interpreters. Programs are run through one function that
 * puts them behind the wall and gives them plain variables. The helpers at the end read versions
 * and archive names, and the choices of interpreter and archive rest on them.
 */
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path'
import type { Live } from '../../../agent/live/index.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isProgram } from '../../../base/files/isProgram.ts'
import { namesIn } from '../../../base/files/namesIn.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import {
  EXACT_VERSION,
  PACKAGE,
  type PresetDefinition,
  type PresetFolders,
  type Presets,
  PYTHON_MODULE,
} from './catalogue.ts'

export interface PresetRuntimesNeeds {
  live: Pick<Live, 'behindWall' | 'plainVariables'>
}

/**
 * "unknown" goes with an empty value and means that the preset names no package. "registry" is the
 * answer whenever no fitting archive lies on this machine; it doesn't say that the registry can be
 * reached.
 */
export interface InstallSource {
  type: 'registry' | 'local-tgz' | 'local-python-dist' | 'unknown'
  /** The package's name, or the path of an archive. */
  value: string
}

interface Interpreter {
  command: string
  path: string
  version: string
}

interface Prerequisite {
  command: string
  label: string
  available: boolean
  /**
   * Present for Python only: all interpreters that answered, also those that are too old.
   */
  detected?: Interpreter[]
}

/** Whether a preset can be started, and what the machine lacks before it can be installed. */
export interface RuntimeStatus {
  installed: boolean
  /**
   * Speaks of prerequisites alone, and is independent of "installed": a tree from npm stays
   * installed when npm itself has gone.
   */
  canInstall: boolean
  launcherPath: string
  prerequisites: Prerequisite[]
  missingPrerequisites: string[]
  installSource: InstallSource
  message: string
}

export const INSTALL_TIMEOUT_MS = 10 * 60_000
const IMPORT_TIMEOUT_MS = 60_000
const PROBE_TIMEOUT_MS = 10_000
const MOST_OUTPUT_BYTES = 20 * 1024 * 1024

/**
 * The order doesn't decide which version is used, as all that are found are asked. It only settles
 * which name stands for a path, and which of two equal versions comes first.
 */
const PYTHON_NAMES = [
  'python3.14',
  'python3.13',
  'python3.12',
  'python3.11',
  'python3.10',
  'python3',
  'python',
]
const READY = '运行环境已就绪'

export type PresetRuntimes = ReturnType<typeof createPresetRuntimes>

/** Looks for programs and packages on this machine. Nothing is remembered, and nothing is changed. */
export function createPresetRuntimes(
  env: Environment,
  needs: PresetRuntimesNeeds,
  { launcherOf, hydratePresetTemplate }: Presets,
  workingFolder: string,
) {
  const { variables, paths, processes } = env

  /** Null for a command that can't be run. */
  function resolveCommandPath(command: string): string | null {
    // An absolute command is looked for once, as it stands. Empty entries of PATH are dropped,
    // since joining one would give a path relative to the server's present folder.
    const folders = isAbsolute(command) ? [''] : (variables.PATH ?? '').split(delimiter).filter(Boolean)
    const endings = process.platform === 'win32' ? ['', '.exe', '.cmd'] : ['']
    const places = folders.flatMap((folder) => endings.map((ending) => join(folder, command) + ending))
    return places.find(isProgram) ?? null
  }

  /**
   * What it prints, or an error in its words. It gets none of the server's secrets, and sees no more than agents:
   * whoever has written a package decides what happens while it is installed, and agents can change it afterwards.
   */
  async function runCommand(
    command: string,
    args: readonly string[],
    options: { cwd?: string; variables?: Record<string, string>; timeoutMs?: number } = {},
  ): Promise<string> {
    const { timeoutMs = INSTALL_TIMEOUT_MS, cwd } = options
    const program = needs.live.behindWall({ command, args })
    const result = await processes.run(program.command, program.args, {
      ...(cwd && { cwd }),
      variables: { ...needs.live.plainVariables(), ...options.variables },
      timeoutMs,
      maxOutputBytes: MOST_OUTPUT_BYTES,
    })
    const [stdout, stderr] = [result.stdout, result.stderr].map((bytes) => bytes.toString('utf8').trim())
    // Output counts only with exit code 0 and within the time. Otherwise the error carries what
    // the program said, first from stderr, then from stdout, and callers show or pass on that
    // text.
    if (result.code === 0 && !result.timedOut) return stdout!
    if (result.timedOut) throw new Error(`${basename(command)} timed out after ${timeoutMs / 1000} s`)
    throw new Error(stderr || stdout || `Command failed: ${command}`)
  }

  async function getPythonCommandDetails(command: string): Promise<Interpreter | null> {
    const path = resolveCommandPath(command)
    if (!path) return null
    const program = 'import sys; print(".".join(map(str, sys.version_info[:3])))'
    // An interpreter that fails, hangs or prints something else is left out, not reported: the
    // empty text is no version, so null is returned. A good one prints, for example, "3.12.4".
    const version = await runCommand(path, ['-c', program], { timeoutMs: PROBE_TIMEOUT_MS }).catch(() => '')
    return parseVersion(version) ? { command, path, version } : null
  }

  let detecting: Promise<Interpreter[]> | null = null
  /** Whoever asks meanwhile gets the same answer: it takes a second where other programs stand before them. */
  const detectInterpreters = () => {
    // The promise is forgotten as soon as it settles, also on failure, so a later question looks
    // at the machine again and notices a Python installed since.
    detecting ??= askInterpreters().finally(() => {
      detecting = null
    })
    return detecting
  }

  async function askInterpreters(): Promise<Interpreter[]> {
    const runtimes = variables.KAVRO_DESKTOP_RUNTIME_DIR?.trim()
    const home = variables.HOME || variables.USERPROFILE
    const folders = [
      ...['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'],
      ...(home ? [join(home, '.local', 'bin'), join(home, 'bin')] : []),
    ]
    // From the most particular to the most general: configured paths, the desktop's own runtime,
    // PATH, then usual folders that PATH may lack. Variables that aren't set stay in the list as
    // undefined and are skipped below.
    const candidates = [
      ...[variables.KAVRO_PYTHON_PATH, variables.PYTHON_BIN],
      ...(runtimes ? PYTHON_NAMES.map((name) => join(runtimes, 'python', 'bin', name)) : []),
      ...PYTHON_NAMES,
      ...(process.platform === 'win32'
        ? []
        : folders.flatMap((folder) => PYTHON_NAMES.map((name) => join(folder, name)))),
    ]
    // Keyed by path, so that "python3" found through PATH and /usr/bin/python3 from the folders
    // are asked once if they are the same file name. The first command that led to a path is kept.
    const places = new Map<string, string>()
    for (const command of candidates) {
      const path = command && resolveCommandPath(command)
      if (path && !places.has(path)) places.set(path, command)
    }
    // Asked side by side, but the answers keep the order of the candidates, which decides between
    // equal versions later.
    const probed = await Promise.all([...places.values()].map(getPythonCommandDetails))
    return probed.filter((found) => found !== null)
  }

  /** The newest that is new enough. */
  async function resolvePythonRuntimeCommand({ python_min_version }: PresetDefinition) {
    const minimumVersion = String(python_min_version ?? '3.10')
    const detected = await detectInterpreters()
    // With 3.9.6, 3.12.1 and 3.10.4 found and 3.10 wanted, the first is dropped and 3.12.1 comes
    // out on top. Filtering makes a new array, so sorting leaves "detected" as it was. Null when
    // none is new enough.
    const [selected = null] = detected
      .filter(({ version }) => compareVersions(version, minimumVersion) >= 0)
      .sort((a, b) => compareVersions(b.version, a.version))
    return { minimumVersion, detected, selected }
  }

  async function resolvePrerequisites(preset: PresetDefinition): Promise<Prerequisite[]> {
    if (preset.type === 'npm') {
      return [{ command: 'npm', label: 'Node.js / npm', available: resolveCommandPath('npm') !== null }]
    }
    // Other types have nothing to be installed with, so nothing can be missing.
    if (preset.type !== 'python') return []
    const { minimumVersion, detected, selected } = await resolvePythonRuntimeCommand(preset)
    const label = `Python >= ${minimumVersion}`
    return [{ command: selected?.command ?? 'python3', label, available: !!selected, detected }]
  }

  /** Whoever can't reach a registry lays packages here. */
  function localPackageFolders({ appHomeDir, workspacePath }: PresetFolders): string[] {
    // The order is the order of search: the working folder, the application's home, then the
    // workspace. Roots that coincide are searched once.
    const roots = [workingFolder, appHomeDir || paths.getAppHomeDir(), workspacePath].filter((root) => !!root)
    return [...new Set(roots.flatMap((root) => [join(root!, 'mcp'), join(root!, 'mcp', 'python')]))]
  }

  function detectInstallSource(preset: PresetDefinition, folders: PresetFolders = {}): InstallSource {
    const { package: name = '', type } = preset
    if (!name) return { type: 'unknown', value: '' }
    if (type === 'npm' || type === 'python') {
      const versionOf = archiveVersionReader(name, type)
      const wanted = requestedVersionOf(preset)
      // The first folder with a fitting archive wins, even if a later one holds a newer version.
      for (const folder of localPackageFolders(folders)) {
        const archives = namesIn(folder).filter((file) => {
          const version = versionOf(file)
          return version !== null && (wanted === 'latest' || version === wanted)
        })
        // Digits are compared as numbers, so for "latest" my_tool-1.10.0 comes after my_tool-1.9.0
        // and is taken; by plain letters it would come before.
        const newest = archives
          .sort((a, b) => a.localeCompare(b, undefined, { numeric: true, sensitivity: 'base' }))
          .at(-1)
        if (newest) {
          return { type: type === 'npm' ? 'local-tgz' : 'local-python-dist', value: join(folder, newest) }
        }
      }
    }
    return { type: 'registry', value: name }
  }

  /** Whether the tree at this launcher can be started. */
  async function validateInstalledRuntime(
    presetId: string,
    preset: PresetDefinition,
    launcherPath: string | null,
    folders: PresetFolders = {},
  ): Promise<{ installed: boolean; message: string }> {
    const no = (message: string) => ({ installed: false, message })
    // Nothing is installed for these, so there is no tree to check: a command in the filled-in
    // template is enough.
    if (preset.type === 'builtin') {
      const { command } = hydratePresetTemplate(presetId, preset, folders).config
      return command ? { installed: true, message: READY } : no('缺少启动命令')
    }
    if (!launcherPath || !(await pathExists(launcherPath))) return no('缺少运行环境')
    if (preset.type === 'python') {
      // The launcher lies at <root>/bin/<name>, so the root is two steps up.
      const packages = sitePackagesOf(dirname(dirname(launcherPath)))
      if (!(await pathExists(packages))) return no('运行时目录存在，但缺少 Python 依赖目录')
      // Without a module there is nothing to import, and the folder's existence has to do. With
      // one, the import is tried with the interpreter that would be picked now, so an installation
      // stops counting as ready when no fitting Python is left.
      if (preset.python_module) {
        const { minimumVersion, selected } = await resolvePythonRuntimeCommand(preset)
        if (!selected) return no(`缺少兼容的 Python 运行时：需要 Python >= ${minimumVersion}`)
        const fault = await findImportFault(selected.path, packages, preset.python_module)
        if (fault) return no(`Python 模块校验失败：${fault}`)
      }
    }
    return { installed: true, message: READY }
  }

  /** The first line of what Python says against a module; null when it can be imported. */
  async function findImportFault(python: string, packages: string, module: string): Promise<string | null> {
    // The name becomes part of the program's text below, so anything but a module's name would be
    // run as code.
    if (!PYTHON_MODULE.test(module)) return `${module} is not the name of a module`
    try {
      // Python looks into the present folder first.
      const options = { cwd: packages, variables: { PYTHONPATH: packages }, timeoutMs: IMPORT_TIMEOUT_MS }
      // An import runs the module's own top-level code, which may hang or fail; hence a time limit
      // of its own, shorter than that of an installation.
      await runCommand(python, ['-c', `import ${module}`], options)
      return null
    } catch (error) {
      return messageOf(error).split('\n')[0]!
    }
  }

  return {
    resolveCommandPath,
    runCommand,
    resolvePythonRuntimeCommand,
    detectInstallSource,
    validateInstalledRuntime,
    findImportFault,
    commandExists: (command: string) => resolveCommandPath(command) !== null,

    async getPresetRuntimeStatus(
      presetId: string,
      preset: PresetDefinition,
      folders: PresetFolders = {},
    ): Promise<RuntimeStatus> {
      const launcherPath = launcherOf(presetId)
      const [{ installed, message }, prerequisites] = await Promise.all([
        validateInstalledRuntime(presetId, preset, launcherPath, folders),
        resolvePrerequisites(preset),
      ])
      // These labels replace the message of the check only when the preset is neither installed
      // nor installable, for example "Python >= 3.10" where no such Python exists.
      const missingPrerequisites = prerequisites
        .filter(({ available }) => !available)
        .map(({ label }) => label)
      const canInstall = missingPrerequisites.length === 0
      return {
        installed,
        canInstall,
        launcherPath,
        prerequisites,
        missingPrerequisites,
        installSource: detectInstallSource(preset, folders),
        message: installed || canInstall ? message : `缺少前置依赖：${missingPrerequisites.join('、')}`,
      }
    },
  }
}

/**
 * Takes the root of one preset's tree, not the launcher's path or the folder that holds all
 * presets.
 */
export const sitePackagesOf = (installRoot: string) => join(installRoot, 'env', 'python', 'site-packages')

/** The pinned version of a preset, or "latest". */
export const requestedVersionOf = ({ package_version }: PresetDefinition) =>
  String(package_version ?? '').trim() || 'latest'

/** Refuses what would lead somewhere else, or mean something else to the program that installs it. */
export function assertInstallable(preset: PresetDefinition): void {
  const { type, package: name = '', python_module: module } = preset
  const version = requestedVersionOf(preset)
  // Comes first because the patterns below exist per type. The first fault is thrown and the rest
  // isn't looked at; "latest" is let through without being held against the pattern for exact
  // versions.
  if (type !== 'npm' && type !== 'python') throw new Error(`该 MCP 类型不支持安装：${type}`)
  if (!PACKAGE[type].test(name)) throw new Error(`包名不合法：${name}`)
  if (version !== 'latest' && !EXACT_VERSION[type].test(version)) throw new Error(`包版本不合法：${version}`)
  if (module && !PYTHON_MODULE.test(module)) throw new Error(`Python 模块名不合法：${module}`)
}

/** Sides that are no versions are taken for equal. */
export function compareVersions(left: string, right: string): number {
  const [a, b] = [parseVersion(left), parseVersion(right)]
  if (!a || !b) return 0
  // The first part that differs decides: 1.10.0 against 1.9.3 differs at the second, and 10 - 9
  // gives 1, so the left is newer. Only the sign matters to callers.
  const different = a.findIndex((part, at) => part !== b[at])
  return different < 0 ? 0 : a[different]! - b[different]!
}

/**
 * Parts that are left out count as 0, so "3.10" gives [3, 10, 0]. What follows the third number is
 * ignored, so "3.13.0rc1" equals 3.13.0. Null when the text doesn't begin with a number.
 */
function parseVersion(text: string): [number, number, number] | null {
  const parts = /^\s*(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(text)
  return parts && [Number(parts[1]), Number(parts[2] ?? 0), Number(parts[3] ?? 0)]
}

/** The same package is written with "-", "_" or "." in different places. */
export const normalizePackageName = (name: string) => name.toLowerCase().replace(/[-_.]+/g, '-')

/** Tells the version in the name of an archive; null for one of another package. */
function archiveVersionReader(name: string, type: 'npm' | 'python'): (file: string) => string | null {
  const words = normalizePackageName(name.replace('@', '').replace('/', '-')).split('-').join('[-_.]+')
  // A wheel's name ends in three tags, which must not be read as part of the version. With them
  // cut off, "1.2.0-py3-none-any.whl" leaves 1.2.0.
  const ending = type === 'npm' ? '\\.tgz' : '(?:(?:-[^-]+){3}\\.whl|\\.whl|\\.tar\\.gz|\\.zip)'
  // The version has to begin with a digit, so an archive named my_tool-extra-1.0.zip isn't taken
  // for a version of my_tool. It is matched as briefly as possible, which leaves the tags to the
  // ending.
  const pattern = new RegExp(`^${words}-(\\d.*?)${ending}$`, 'i')
  return (file) => pattern.exec(file)?.[1] ?? null
}
