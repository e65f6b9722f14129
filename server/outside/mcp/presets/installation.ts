/*
 * Installs the npm or Python package of a preset into a folder of its own and writes a launcher
 * that starts it. Requests for the same preset share one running installation and its progress
 * events. An installation finds and hydrates the preset, stops if the wanted version is already
 * there, then tries a link to a tree from the container image, and only then has a new tree built
 * in a staging folder. The records are written last, after the version has been checked, because
 * later calls judge a tree by them. Failures on the way are reworded into advice for the user.
 */
import { chmod, lstat, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isJsonObject, parseJson, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { replaceFolder } from '../../../base/files/replaceFolder.ts'
import type { HydratedTemplate, PresetDefinition, PresetFolders, Presets } from './catalogue.ts'
import {
  assertInstallable,
  compareVersions,
  type InstallSource,
  normalizePackageName,
  type PresetRuntimes,
  type RuntimeStatus,
  requestedVersionOf,
  sitePackagesOf,
} from './runtimes.ts'

/**
 * npm packages pass 'npm-install' and 'write-launcher', Python packages 'pip-install' and
 * 'validate'. 'coalesced' goes only to somebody who joins a running installation, not to the
 * others.
 */
export interface InstallEvent {
  presetId: string
  stage:
    | 'resolve-definition'
    | 'hydrate'
    | 'coalesced'
    | 'npm-install'
    | 'write-launcher'
    | 'pip-install'
    | 'validate'
  message?: string
}

type OnProgress = (event: InstallEvent) => void

interface InstallOptions extends PresetFolders {
  /** Also when it is up to date. */
  force?: boolean
  onProgress?: OnProgress
  /** For a preset that stands in no catalogue. */
  definition?: PresetDefinition
  /**
   * Takes no package that lies in the workspace: it may have come with the folder, or an agent has put it there, and
   * everybody's agents would run it. That is for people to decide.
   */
  isForAgent?: boolean
}

/**
 * installResult is there only when a tree was really built: it is missing for one that was up to
 * date and for a link to the image.
 */
export interface Installation {
  runtime: RuntimeStatus
  template: HydratedTemplate
  alreadyInstalled: boolean
  installResult?: { launcherPath: string; installSource: InstallSource; runtimeRoot: string }
}

/** Whoever asks while a preset is being installed gets the result of that. */
export type InstallPresetRuntime = (presetId: string, options?: InstallOptions) => Promise<Installation>

/** The start script of a container image writes and reads the same. */
const MARKER = '.install-complete.json'
const IMAGE_CACHE = '/opt/kavro/mcp-servers'
const TAG = '[PresetRuntime]'

interface Parts {
  presets: Presets
  runtimes: PresetRuntimes
  /** Trees that were built with a container image. */
  imageCache?: string
}

export function createInstallation(env: Environment, parts: Parts): InstallPresetRuntime {
  const { log, paths } = env
  const { presets, runtimes, imageCache = IMAGE_CACHE } = parts
  // An entry lives from the start of an installation until it has succeeded or failed.
  const running = new Map<string, { result: Promise<Installation>; listeners: Set<OnProgress> }>()

  return (presetId, options = {}) => {
    // The folder is part of the key, so installations into different folders don't count as the
    // same.
    const key = `${presetId}::${paths.getSystemMcpServersDir()}`
    const { onProgress } = options
    const present = running.get(key)
    // Of the options of somebody who joins, only onProgress counts; the running installation keeps
    // those it was started with.
    if (present) return follow(present, presetId, onProgress)
    const listeners = new Set(onProgress && [onProgress])
    const tell = (stage: InstallEvent['stage'], message?: string) => {
      // Goes through a copy, so that a listener may be added or removed during a round without
      // changing it.
      for (const listener of [...listeners])
        notify(listener, { presetId, stage, ...(message && { message }) })
    }
    // A failure clears the entry too, so the next call tries again. The callback runs later than
    // the line below even if the installation fails at once, so no settled entry stays behind.
    const result = install(presetId, options, tell).finally(() => running.delete(key))
    running.set(key, { result, listeners })
    return result
  }

  async function follow(
    { result, listeners }: { result: Promise<Installation>; listeners: Set<OnProgress> },
    presetId: string,
    onProgress?: OnProgress,
  ): Promise<Installation> {
    if (onProgress) {
      // From here on the newcomer hears all further events; earlier ones aren't repeated.
      listeners.add(onProgress)
      notify(onProgress, { presetId, stage: 'coalesced' })
    }
    try {
      return await result
    } finally {
      if (onProgress) listeners.delete(onProgress)
    }
  }

  function notify(listener: OnProgress, event: InstallEvent): void {
    // A listener that throws is only logged, as the installation also belongs to the others who
    // wait for it.
    try {
      listener(event)
    } catch (error) {
      log.warn(`${TAG} progress subscriber failed | ${messageOf(error)}`)
    }
  }

  type Tell = (stage: InstallEvent['stage'], message?: string) => void

  async function install(presetId: string, options: InstallOptions, tell: Tell): Promise<Installation> {
    const { workspacePath, appHomeDir, force = false, isForAgent = false } = options
    const folders = { workspacePath, appHomeDir }
    tell('resolve-definition')
    const { servers } = await presets.loadPresetCatalog()
    // A definition that is handed in wins over an entry of the catalogue with the same id.
    const preset = options.definition ?? (Object.hasOwn(servers, presetId) ? servers[presetId] : undefined)
    if (!preset) throw new Error(`未找到 MCP 预设：${presetId}`)
    tell('hydrate')
    const template = presets.hydratePresetTemplate(presetId, preset, folders)
    // Hydration sets the scope to 'project' where none is given, so such a preset needs a
    // workspace as well.
    if (template.scope === 'project' && !workspacePath) {
      throw new Error('该 MCP 属于工作空间，请先选择目标 workspace 再安装')
    }
    const installRoot = join(paths.getSystemMcpServersDir(), presetId)
    const launcherPath = presets.launcherOf(presetId)
    // A function and not a value, because the state is asked for again once something has been
    // installed or linked.
    const status = () => runtimes.getPresetRuntimeStatus(presetId, preset, folders)
    // Both questions are needed: isUpToDate compares versions and says yes to 'latest' without
    // looking at the disk, while the state tells whether the server is installed at all.
    if (!force && (await isUpToDate(installRoot, preset))) {
      const runtime = await status()
      if (runtime.installed) return { runtime, template, alreadyInstalled: true }
    }

    // What would be installed with the workspace taken into account. For an agent the source is
    // sought again without it; if the two differ, a package in the workspace was passed over, and
    // the error below can say so.
    const offered = runtimes.detectInstallSource(preset, folders)
    const installSource = isForAgent ? runtimes.detectInstallSource(preset, { appHomeDir }) : offered
    try {
      // Stands inside the try so that its message is reworded like that of a failed installation.
      assertInstallable(preset)
      // Comes before any download, also when the installation is forced.
      if (await linkFromImageCache(presetId, preset, installRoot)) {
        return { runtime: await status(), template, alreadyInstalled: false }
      }
      // Everything is written below staging, while the manifest names installRoot, the place where
      // the tree will stand. A step that throws ends the build before the records exist.
      await replaceFolder(installRoot, async (staging) => {
        const type = preset.type as 'npm' | 'python'
        const resolved =
          type === 'npm'
            ? await installNpm(presetId, preset, installSource, staging, tell)
            : await installPython(presetId, preset, installSource, staging, tell)
        assertWanted(preset, resolved)
        await writeRecords(presetId, preset, type, resolved, installSource, { installRoot, staging })
      })
    } catch (error) {
      const failure = friendlyInstallError(presetId, preset, installSource, error)
      // Equal sources mean that nothing was passed over, and the plain error is enough. Otherwise
      // the package is named by its file name, with the hint that the user has to install it.
      if (offered.value === installSource.value) throw failure
      const advice = `工作空间里的离线安装包 ${basename(offered.value)} 需由用户本人在设置中安装。`
      throw new Error(`${failure.message} ${advice}`, { cause: error })
    }
    const installResult = { launcherPath, installSource, runtimeRoot: installRoot }
    return { runtime: await status(), template, alreadyInstalled: false, installResult }
  }

  async function installNpm(
    presetId: string,
    preset: PresetDefinition,
    source: InstallSource,
    root: string,
    tell: Tell,
  ): Promise<string | null> {
    const npm = runtimes.resolveCommandPath('npm')
    if (!npm) throw new Error('未检测到 npm，请先安装 Node.js（包含 npm）后再安装该 MCP 运行时。')
    const prefix = join(root, 'node')
    await mkdir(prefix, { recursive: true })
    const { package: name = '', registry } = preset
    tell('npm-install', `npm install ${name || presetId}`)
    const isRegistry = source.type === 'registry'
    await runtimes.runCommand(npm, [
      ...['install', '--prefix', prefix, '--no-package-lock', '--omit=dev'],
      ...(isRegistry && registry ? [`--registry=${registry}`] : []),
      isRegistry ? `${name}@${requestedVersionOf(preset)}` : source.value,
    ])
    const packagePath = join(prefix, 'node_modules', ...name.split('/'), 'package.json')
    const installed = await readJson(packagePath)
    if (!installed) throw new Error(`npm MCP 运行时安装后未找到包目录：${name}`)

    tell('write-launcher', '写入启动器')
    const names = [presetId, preset.name, preset.template?.name, name]
      .map(kebabCase)
      .filter((each) => each !== '')
    const command = await findCommand(join(prefix, 'node_modules', '.bin'), installed, names)
    if (!command) throw new Error(`无法解析 MCP 启动命令：${name}`)
    // The path starts at the folder of the launcher, and "$@" hands on the arguments of the
    // template unchanged.
    await writeLauncher(root, presetId, `exec "$DIR/../node/node_modules/.bin/${command}" "$@"`)
    // Without a version the tree is kept, but assertWanted has nothing to compare.
    return textOf(installed.version) || null
  }

  async function installPython(
    presetId: string,
    preset: PresetDefinition,
    source: InstallSource,
    root: string,
    tell: Tell,
  ): Promise<string | null> {
    // The interpreter has to meet the minimum version of the preset; it serves for installing, for
    // the import test and later for running.
    const { selected, minimumVersion } = await runtimes.resolvePythonRuntimeCommand(preset)
    if (!selected) throw new Error(`缺少兼容的 Python 运行时：需要 Python >= ${minimumVersion}`)
    const { package: name = '', python_module: module, pythonIndexUrl } = preset
    const packages = sitePackagesOf(root)
    // Also creates env/python, into which the runner is written below without a mkdir of its own.
    // The launcher spells the folder out as env/python/site-packages, so sitePackagesOf has to
    // agree with it.
    await mkdir(packages, { recursive: true })
    tell('pip-install', `pip install ${name}`)
    const version = requestedVersionOf(preset)
    const isRegistry = source.type === 'registry'
    // With --target the packages land in this tree and not in those of the interpreter. pip knows
    // no version 'latest', so the bare name is given then, otherwise 'name==1.2.0'. The index is
    // passed for a local archive too, because what it depends on may have to be downloaded.
    await runtimes.runCommand(selected.path, [
      ...['-m', 'pip', 'install', '--no-input', '--disable-pip-version-check', '--no-warn-script-location'],
      ...['--target', packages, ...(pythonIndexUrl ? ['--index-url', pythonIndexUrl] : [])],
      // What the package needs may lie beside it.
      ...(isRegistry ? [] : ['--find-links', dirname(source.value)]),
      isRegistry ? (version === 'latest' ? name : `${name}==${version}`) : source.value,
    ])
    await writeFile(
      join(root, 'env', 'python', 'runner.py'),
      getPythonRunnerContent(presetId, module ?? name),
    )
    // The interpreter is written in with the path that was found, quoted because it may contain
    // blanks. The tree can be moved, but it goes on needing that interpreter.
    const run = `exec ${shellWord(selected.path)} "$DIR/../env/python/runner.py" "$@"`
    await writeLauncher(root, presetId, `export PYTHONPATH="$DIR/../env/python/site-packages"\n${run}`)
    tell('validate', '校验模块可导入')
    // Only a stated module is tried. This happens in the staging folder, so a package that can't
    // be imported fails before the records are written.
    const fault = module && (await runtimes.findImportFault(selected.path, packages, module))
    if (fault) throw new Error(`Python 模块校验失败：${fault}`)
    return findWheelVersion(packages, name)
  }

  async function writeRecords(
    presetId: string,
    preset: PresetDefinition,
    type: 'npm' | 'python',
    resolvedVersion: string | null,
    installSource: InstallSource,
    { installRoot, staging }: { installRoot: string; staging: string },
  ): Promise<void> {
    const { package: name = '', runtime, runtime_version } = preset
    // isUpToDate compares the requested version then, and an image tree without a resolved version
    // is never linked.
    if (!resolvedVersion) {
      const facts = `preset=${presetId} | package=${name}`
      log.warn(`${TAG} resolved version unavailable | ${facts} | 幂等判据回退到 packageVersion`)
    }
    // One moment for both records. The marker has it without milliseconds: 10:00:00.123Z becomes
    // 10:00:00Z.
    const now = new Date().toISOString()
    // isUpToDate reads the versions from here, and linkFromImageCache the package and the resolved
    // version; renaming these fields makes existing trees look outdated.
    await writeJson(join(staging, 'manifest.json'), {
      id: presetId,
      type,
      package: name,
      packageVersion: requestedVersionOf(preset),
      resolvedVersion,
      resolvedFrom: resolvedVersion && (type === 'npm' ? 'package.json' : 'dist-info'),
      runtime: runtime ?? (type === 'npm' ? 'node' : 'python'),
      runtimeVersion: runtime_version ?? process.versions.node,
      installSource,
      installedAt: now,
      installRoot,
    })
    // Written last, as it declares the tree complete. linkFromImageCache asks for exactly this
    // status and kind and for the id; the user and group are null on platforms without them.
    await writeJson(join(staging, MARKER), {
      schemaVersion: 1,
      kind: 'mcp-preset-install',
      status: 'complete',
      uid: process.getuid?.() ?? null,
      gid: process.getgid?.() ?? null,
      completedAt: now.replace(/\.\d+Z$/, 'Z'),
      serverId: presetId,
      serverType: type,
      package: name,
      source: 'app-install',
    })
  }

  /** On a network disk an installation takes minutes, a link nothing. */
  async function linkFromImageCache(
    presetId: string,
    preset: PresetDefinition,
    installRoot: string,
  ): Promise<boolean> {
    // Trees of the image are filed under the id in kebab case, and their marker has to carry that
    // same name. An id of which nothing would be left is used as it is.
    const name = kebabCase(presetId) || presetId
    const source = join(imageCache, name)
    // lstat doesn't follow links, so a link at this place is no directory and is turned down. A
    // missing folder gives null and leads to an ordinary installation.
    const facts = await lstat(source).catch(() => null)
    // The tree must belong to the user and the group of this process; where the platform has no
    // user ids, the test is skipped.
    const isOurs = !process.getuid || (facts?.uid === process.getuid() && facts.gid === process.getgid!())
    if (!facts?.isDirectory() || !isOurs) return false
    const [marker, manifest] = await Promise.all(
      [MARKER, 'manifest.json'].map((file) => readJson(join(source, file))),
    )
    const isWhole =
      marker?.status === 'complete' && marker.kind === 'mcp-preset-install' && marker.serverId === name
    const version = textOf(manifest?.resolvedVersion)
    const wanted = requestedVersionOf(preset)
    // Any version will do for 'latest', but the package has to be the same: the id alone doesn't
    // prove that.
    const isWanted = manifest?.package === preset.package && (wanted === 'latest' || version === wanted)
    if (!isWhole || !version || !isWanted) return false
    // A link can't be made where something exists already. If a link from an earlier installation
    // stands there, only that is removed, not the tree it points to.
    await rm(installRoot, { recursive: true, force: true })
    // On the first installation the folder of all servers may not exist yet.
    await mkdir(dirname(installRoot), { recursive: true })
    await symlink(source, installRoot)
    return true
  }
}

/** What was really installed decides, so that a tree that was built from "latest" satisfies a pinned version. */
async function isUpToDate(installRoot: string, preset: PresetDefinition): Promise<boolean> {
  const wanted = requestedVersionOf(preset)
  // Says nothing about the disk, which is why the caller also asks for the state.
  if (wanted === 'latest') return true
  const manifest = await readJson(join(installRoot, 'manifest.json'))
  // Without a manifest both are undefined, which equals no version, and the installation goes
  // ahead.
  return (manifest?.resolvedVersion || manifest?.packageVersion) === wanted
}

/** An archive may hold another version than its name says. */
function assertWanted(preset: PresetDefinition, resolvedVersion: string | null): void {
  const wanted = requestedVersionOf(preset)
  // A tree whose version couldn't be read passes; writeRecords logs that case.
  if (!resolvedVersion || compareVersions(resolvedVersion, wanted) === 0) return
  throw new Error(`安装包里的版本是 ${resolvedVersion}，不是所需的 ${wanted}`)
}

/** How the package wants to be started, by its declaration and by what npm has linked. */
async function findCommand(
  linksFolder: string,
  { name, bin }: Record<string, unknown>,
  names: string[],
): Promise<string | undefined> {
  const declared = isJsonObject(bin) ? Object.keys(bin) : []
  // A single bin goes by the name of the package. Of several, the first of our names that is
  // declared wins, then the first declared: with 'serve' and 'cli' declared and 'cli' among the
  // names it is 'cli'.
  const chosen =
    typeof bin === 'string'
      ? kebabCase(name) || names[0]
      : (names.find((each) => declared.includes(each)) ?? declared[0] ?? names[0])
  if (!chosen) return undefined
  // A folder that can't be read counts as one without links, and the chosen name is returned
  // without proof that it exists.
  const links: string[] = await readdir(linksFolder).catch(() => [])
  return (
    [chosen, ...names].find((each) => links.includes(each)) ??
    links.find((link) => names.some((each) => link.includes(each))) ??
    links[0] ??
    chosen
  )
}

/** Wheels write the name of their package in many ways. */
async function findWheelVersion(packages: string, name: string): Promise<string | null> {
  for (const entry of await readdir(packages)) {
    // The version follows the last hyphen: 'some_tool-0.1.5.dist-info' gives 'some_tool' and
    // '0.1.5'. The packages it depends on lie in the same folder, so the name has to be compared.
    const [, found, version] = /^(.+)-([^-]+)\.dist-info$/.exec(entry) ?? []
    if (found && normalizePackageName(found) === normalizePackageName(name)) return version!
  }
  return null
}

export function getPythonRunnerContent(presetId: string, module: string): string {
  const start = (imports: string, name: string) => `${imports}\n\nif __name__ == "__main__":\n    ${name}()\n`
  // This server is started through app, the others through main. The runner calls it itself,
  // because importing __main__ doesn't run what stands under its own name check.
  if (presetId === 'excel') return start(`from ${module}.__main__ import app`, 'app')
  if (presetId !== 'office-word') return start(`from ${module}.__main__ import main`, 'main')
  // The streams are replaced before the import, so that the server already finds them in UTF-8.
  // Line buffering sends each line off at once; a message kept in the buffer would leave the other
  // side of the pipe waiting.
  const streams = `import io
import os
import sys

os.environ.setdefault("PYTHONIOENCODING", "utf-8")
sys.stdin = io.TextIOWrapper(sys.stdin.buffer, encoding="utf-8")
sys.stdout = io.TextIOWrapper(sys.stdout.buffer, encoding="utf-8", line_buffering=True)
sys.stderr = io.TextIOWrapper(sys.stderr.buffer, encoding="utf-8", line_buffering=True)
`
  // The module is fixed for this preset; the one passed in isn't used.
  return start(`${streams}\nfrom word_document_server.main import main`, 'main')
}

/** The tree can be moved: the launcher finds everything beside itself. */
async function writeLauncher(root: string, presetId: string, commands: string): Promise<void> {
  const path = join(root, 'bin', presetId)
  await mkdir(dirname(path), { recursive: true })
  // Resolves the folder of the script to a full path, so that it works from whatever folder it is
  // called.
  const find = 'DIR="$(cd "$(dirname "$0")" && pwd)"'
  await writeFile(path, `#!/usr/bin/env bash\n${find}\n${commands}\n`)
  // A newly written file isn't executable, and the launcher is started directly as a command.
  await chmod(path, 0o755)
}

/**
 * Within single quotes the shell expands nothing, so only the quote itself needs care: it's
 * becomes 'it'\''s'.
 */
const shellWord = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`

/**
 * 'OfficeWord Tools' becomes 'office-word-tools'. Words have to be split at capitals before those
 * are lowered, and as runs of other signs become one hyphen, cutting a single one at each end is
 * enough.
 */
const kebabCase = (text: unknown) =>
  textOf(text)
    .replace(/([a-z0-9])([A-Z])/g, '$1-$2')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')

/**
 * A file that can't be read and one that holds no map both end as null, so callers need just one
 * test.
 */
async function readJson(path: string): Promise<Record<string, unknown> | null> {
  const value = parseJson(await readFile(path, 'utf8').catch(() => ''))
  return isJsonObject(value) ? value : null
}

const writeJson = (path: string, value: object) => writeFile(path, `${JSON.stringify(value, null, 2)}\n`)

/** Tells what to look at: most installations fail on their way to a package registry. */
function friendlyInstallError(
  presetId: string,
  { display_name, displayName, name }: PresetDefinition,
  source: InstallSource,
  error: unknown,
): Error {
  const raw = (messageOf(error) || '运行时安装失败').trim()
  const lower = raw.toLowerCase()
  // Compares with the lowered message, so the words given must be in lower case themselves.
  const says = (...words: string[]) => words.some((each) => lower.includes(each))
  const isRegistry = source.type === 'registry'
  const original = `原始错误：${raw}`
  // The first match wins. The proxy is asked about first, since such a message can also speak of a
  // failed connection, and the advice would then miss the cause.
  const advice = () => {
    if (says('cannot connect to proxy', 'proxyerror')) {
      return `当前桌面应用访问 Python 包源时走到了不可用的代理。请检查系统代理、终端代理或网络软件设置后重试。${original}`
    }
    if (says('tls ca certificate bundle', 'certificate verify failed', 'ssl: unexpected_eof_while_reading')) {
      return `Python 依赖下载阶段的 TLS/证书校验异常，通常是代理拦截、证书链异常，或安装目录在重复安装时被并发改写。请先重试一次；若仍失败，请检查代理与证书配置。${original}`
    }
    if (says('read timed out', 'connection timed out')) {
      if (!isRegistry) return `本地离线包不可用，且在线下载超时。${original}`
      // The message may name the host in the form host='...', which tells the user what can't be
      // reached; without it a general word is used.
      const host = /host='([^']+)'/.exec(raw)?.[1] ?? '文件服务器'
      return `已连到 Python 包源，但下载依赖超时。当前网络到 PyPI / ${host} 不稳定，或需要可用代理。${original}`
    }
    if (
      says(
        ...['failed to establish a new connection', 'temporary failure in name resolution'],
        ...['name or service not known', 'nodename nor servname provided'],
      )
    ) {
      // With a registry the advice is to go online or to supply an offline package; whoever has
      // installed from such a package needs only the first.
      return isRegistry
        ? `当前无法连接 Python 包源。现在会优先使用工作空间内的隔离运行时目录，但首次安装仍需要联网下载依赖，或在工作空间/mcp 中提供离线安装包。${original}`
        : `本地离线包不可用，且当前无法连接 Python 包源。${original}`
    }
    if (says('no matching distribution found')) {
      return `当前 Python 环境无法解析所需依赖，或包源不可用。你可以检查 Python 版本，或在工作空间/mcp 中提供对应的离线安装包。${original}`
    }
    // An unknown failure keeps its own words.
    return raw
  }
  // The first error stays attached as the cause, so that its stack isn't lost behind the
  // friendlier text.
  return new Error(`${display_name || displayName || name || presetId} 安装失败：${advice()}`, {
    cause: error,
  })
}
