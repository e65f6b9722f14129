/*
 * Works out which runtimes a run needs and finds where each one lies and which version it has.
 * Needs come from the engine, the capabilities and words in the message; each name is then looked
 * up through a cache that belongs to one checker. A lookup goes from bundled to managed to system
 * programs and stops at the first hit. Finds are kept for the checker's lifetime, misses only for
 * a while.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { PermissionCapability } from '../approval/permissionRecords.ts'
import type { PreflightContext } from './preflightRequest.ts'

type RuntimeName = 'node' | 'python' | 'git'

interface Requirement {
  name: RuntimeName
  kind: 'language-runtime' | 'command-tool'
  reason: string
}

interface Resolution {
  source: 'bundled' | 'managed' | 'system' | null
  command: string | null
  status: 'ok' | 'missing'
  version: string | null
  remediation?: string
  nextAction?: string
}

export type RuntimeCheck = Requirement & Resolution

/** A runtime may be installed while the server runs. */
const MISSING_FOR_MS = 30_000

/**
 * Holds for each probe, so a system without Python may wait for two of them, `python3` and
 * `python`.
 */
const PROBE_MS = 3000

const HINTS: readonly { name: RuntimeName; words: RegExp }[] = [
  { name: 'python', words: /脚本|数据处理|\b(python3?|pip|venv|pytest|pandas|openpyxl)\b/i },
  { name: 'node', words: /\b(node|npm|pnpm|yarn|vite|react|javascript|typescript|js|ts)\b/i },
  { name: 'git', words: /仓库|提交|\b(git|commit|diff|branch|push|pull)\b/i },
]

/**
 * Tried in this order; `python` is asked only if `python3` gives no version.
 */
const COMMANDS: Readonly<Record<RuntimeName, readonly string[]>> = {
  node: ['node'],
  git: ['git'],
  python: ['python3', 'python'],
}

/** Where a runtime lies in a folder that holds one for itself. */
const PLACES: Readonly<Record<RuntimeName, readonly string[][]>> = {
  python: [
    ['python', 'bin', 'python3'],
    ['python', 'python.exe'],
  ],
  node: [
    ['node', 'bin', 'node'],
    ['node', 'node.exe'],
  ],
  git: [
    ['git', 'bin', 'git'],
    ['git', 'cmd', 'git.exe'],
  ],
}

/** The runtimes that a run needs, each once. */
export function runtimeRequirements(
  { engine, userMessage }: Pick<PreflightContext, 'engine' | 'userMessage'>,
  capabilities: readonly PermissionCapability[],
): Requirement[] {
  const kindOf = (name: RuntimeName) => (name === 'git' ? 'command-tool' : 'language-runtime')
  const required: Requirement[] = []
  if (engine === 'claude') {
    required.push({ name: 'node', kind: 'language-runtime', reason: 'AI 运行时需要 Node runtime。' })
  }
  if (capabilities.some(({ capability }) => capability === 'process')) {
    required.push({ name: 'git', kind: 'command-tool', reason: '命令执行需要 Git。' })
  }
  // Several hints may match one message, and a hint may repeat a runtime that is already required.
  for (const { name, words } of HINTS) {
    if (words.test(userMessage)) {
      required.push({ name, kind: kindOf(name), reason: '根据任务描述推导出的运行时需求。' })
    }
  }
  // Keeps the first entry of each name and so its reason: engine `claude` with `npm` in the
  // message yields Node once, explained by the engine.
  return required.filter(({ name }, at) => required.findIndex((other) => other.name === name) === at)
}

export type CheckRuntimeRequirements = (
  context: Pick<PreflightContext, 'engine' | 'userMessage'>,
  capabilities: readonly PermissionCapability[],
) => Promise<RuntimeCheck[]>

export function createCheckRuntimeRequirements(
  env: Environment,
  now: () => number = Date.now,
): CheckRuntimeRequirements {
  // Stores promises rather than results, so runs that ask at the same time share one search.
  const known = new Map<RuntimeName, { resolution: Promise<Resolution>; staleAt: number }>()

  function resolveRuntime(name: RuntimeName): Promise<Resolution> {
    const entry = known.get(name)
    if (entry && entry.staleAt > now()) return entry.resolution
    // Never stale while the search is under way, so later callers join it instead of starting
    // another.
    const fresh = { resolution: findRuntime(env, name), staleAt: Number.POSITIVE_INFINITY }
    known.set(name, fresh)
    return fresh.resolution.then((resolution) => {
      // The time counts from the end of the search. A find keeps its infinite time and isn't
      // looked up again by this checker.
      if (resolution.status === 'missing') fresh.staleAt = now() + MISSING_FOR_MS
      return resolution
    })
  }

  return (context, capabilities) =>
    Promise.all(
      runtimeRequirements(context, capabilities).map(async (requirement) => ({
        ...requirement,
        ...(await resolveRuntime(requirement.name)),
      })),
    )
}

async function findRuntime(env: Environment, name: RuntimeName): Promise<Resolution> {
  // For bundled and managed programs the file's existence decides; the version may be null and the
  // status is still `ok`.
  const found = async (source: Resolution['source'], command: string): Promise<Resolution> => ({
    source,
    command,
    status: 'ok',
    version: await versionOf(env, command),
  })
  // The server itself runs on the Node.js that is shipped with it.
  if (name === 'node') return found('bundled', process.execPath)

  // Electron sets `resourcesPath` on the process; under plain Node it is undefined and the working
  // directory stands in.
  const { resourcesPath } = process as { resourcesPath?: string }
  const bundled = await firstFile(join(resourcesPath ?? process.cwd(), 'runtime-seed'), name)
  if (bundled) return found('bundled', bundled)
  const home = env.variables.KAVRO_MANAGED_RUNTIME_HOME
  const managed = home ? await firstFile(home, name) : null
  if (managed) return found('managed', managed)
  // A system command counts as present only if it answers with a version, as there is no path to
  // look for.
  for (const command of COMMANDS[name]) {
    const version = await versionOf(env, command)
    if (version) return { source: 'system', command, status: 'ok', version }
  }
  const wanted = name === 'python' ? 'Python 3' : name
  return {
    source: null,
    command: null,
    status: 'missing',
    version: null,
    remediation: name === 'python' ? 'ask-user-to-install-system-runtime' : 'install-runtime',
    nextAction: `安装 ${wanted}，或配置 KAVRO_MANAGED_RUNTIME_HOME 指向受管运行时目录。`,
  }
}

/**
 * Gives the first existing place in the order of PLACES, or null if the folder holds none.
 */
async function firstFile(folder: string, name: RuntimeName): Promise<string | null> {
  for (const place of PLACES[name]) {
    const path = join(folder, ...place)
    if (await pathExists(path)) return path
  }
  return null
}

/** The first line that a program answers to `--version`; null when it can't be run. */
async function versionOf(env: Environment, command: string): Promise<string | null> {
  try {
    const { code, stdout, stderr } = await env.processes.run(command, ['--version'], { timeoutMs: PROBE_MS })
    // Some programs, old Pythons among them, print their version to stderr, so that is read when
    // stdout is empty.
    const [line = ''] = (stdout.length > 0 ? stdout : stderr).toString('utf8').split('\n')
    // A failing exit code or a blank first line counts as no version, which makes findRuntime try
    // the next command.
    return code === 0 ? line.trim() || null : null
  } catch {
    // A command that can't be started is an ordinary miss here, not an error of the preflight.
    return null
  }
}
