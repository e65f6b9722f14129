import type { ChildProcess } from 'node:child_process'
import { mkdir, readFile, rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { writeFileAtomic } from '../../base/atomicFile.ts'
import type { Environment } from '../../base/environment.ts'
import { GitError, runGit, runGitForBytes, startGit } from '../../base/git/runGit.ts'
import { isPathInside } from '../../base/pathInside.ts'
import type { Variables } from '../../base/processes.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { DEFAULT_AUTHOR } from './commitSubject.ts'
import { decodeList, encodeList } from './gitPaths.ts'
import { ensureSnapshotIgnoreFile, loadIgnoreEntries } from './ignoreRules.ts'

export interface SnapshotOptions {
  /** The workspace's project state folder. */
  snapshotStateDir?: string
}

interface CallOptions {
  /** The work tree that the command looks at or writes to; without one it sees only what is committed. */
  folder?: string
  variables?: Variables
  /** Files for git to go through, given on its standard input. */
  paths?: readonly string[]
  input?: string
}

export interface SnapshotHead {
  commit: string
  tree: string
}

/** What this process knows of a repository, so that it needn't look through all of it every time. */
interface StagingMemory {
  /** The newest protection point that was seen. */
  head: SnapshotHead | null
  /** The ignore rules that hold for it, without those in the workspace. */
  rules: string
  /** Everything that the index had when it was last searched for what doesn't belong there. */
  checkedTree: string | null
  /** The nested repositories in it. */
  nested: string[]
  /** How the index file looked then; null while only a search through the workspace can tell that it is the same. */
  settledIndex: string | null
  /** How the files looked before git last read them; null while only git can tell whether one has changed. */
  settledFiles: string | null
  /** Whether there were too many files to look at each, once. */
  isLarge: boolean
}

/** The private repository that holds one workspace's protection points, ready to be used. */
export interface SnapshotRepository {
  workspacePath: string
  stateDir: string
  repoDir: string
  memory: StagingMemory
  /** Answers what git prints. Paths that it is given mean themselves, never a pattern. */
  read(args: readonly string[], options?: CallOptions): Promise<string>
  /** The same for a list whose parts end in a zero byte. */
  list(args: readonly string[], options?: CallOptions): Promise<string[]>
  /** The same for output that is read while git runs. */
  start(args: readonly string[], options?: { input?: string }): ChildProcess
  /** Runs what changes the index or the head, with the workspace as the work tree; only one at a time. */
  write(args: readonly string[], options?: CallOptions): Promise<string>
}

export type EnsureSnapshotRepo = (workspace: string, options?: SnapshotOptions) => Promise<SnapshotRepository>

const REPOSITORY = 'snapshots.git'

/**
 * Only programs read this repository, so the person's own taste in logs and diffs stays out. Without `fsync`
 * a power failure could leave empty objects behind, which later points would silently build upon.
 */
const SETTINGS = `[user]
	name = ${DEFAULT_AUTHOR.name}
	email = ${DEFAULT_AUTHOR.email}
[core]
	quotepath = false
	fsync = committed
	fsyncMethod = batch
[i18n]
	commitEncoding = UTF-8
	logOutputEncoding = UTF-8
[log]
	follow = false
	showSignature = false
[diff]
	noprefix = false
	mnemonicPrefix = false
	relative = false
[color]
	ui = false
	diff = false
`

/** Every byte comes back as it was, whatever a `.gitattributes` in the workspace asks for. */
const ATTRIBUTES = '* -text -ident -filter !working-tree-encoding\n'

/** A git that was killed leaves its lock behind. A younger one may belong to a git that outlived its server. */
const LEFT_BEHIND_MS = 10_000
const LOOK_AGAIN_MS = 100
/** An index, a lock of the head and one of its branch. */
const MOST_REMAINS = 3

/** Without a state folder the one that the server uses for a workspace at this place. */
export function getSnapshotStateDir(
  env: Pick<Environment, 'paths'>,
  workspacePath: string,
  { snapshotStateDir }: SnapshotOptions = {},
): string {
  return resolve(snapshotStateDir ?? env.paths.getProjectStateDir(encodeProjectKey(workspacePath)))
}

export function getSnapshotRepoDir(stateDir: string): string {
  return join(stateDir, REPOSITORY)
}

/** Answers repositories that exist, are configured and know the current ignore rules. */
export function createSnapshotRepositories(env: Environment): EnsureSnapshotRepo {
  const preparing = new Map<string, Promise<string>>()
  const memories = new Map<string, StagingMemory>()

  return async (workspace, options) => {
    const workspacePath = resolve(workspace)
    const stateDir = getSnapshotStateDir(env, workspacePath, options)
    const repoDir = getSnapshotRepoDir(stateDir)
    let prepared = preparing.get(repoDir)
    if (!prepared) {
      prepared = prepare(env, workspacePath, stateDir).finally(() => preparing.delete(repoDir))
      preparing.set(repoDir, prepared)
    }
    const rules = await prepared
    let memory = memories.get(repoDir)
    if (memory?.rules !== rules) {
      memory = {
        head: null,
        rules,
        checkedTree: null,
        nested: [],
        settledIndex: null,
        settledFiles: null,
        isLarge: false,
      }
      memories.set(repoDir, memory)
    }
    return { ...describe(env, workspacePath, stateDir), memory }
  }
}

/** Answers the ignore rules. */
async function prepare(env: Environment, workspacePath: string, stateDir: string): Promise<string> {
  const repoDir = getSnapshotRepoDir(stateDir)
  await mkdir(stateDir, { recursive: true })
  const configPath = join(repoDir, 'config')
  const config = await readFile(configPath, 'utf8').catch(() => '')
  // Our settings are written last: without them the repository is new, or was never finished.
  if (!config.endsWith(SETTINGS)) {
    await runGit(env.processes, ['init', '--quiet', '--bare', '--template=', repoDir], { cwd: stateDir })
    const basis = await readFile(configPath, 'utf8')
    await writeFileAtomic(configPath, `${basis.replaceAll(SETTINGS, '').trimEnd()}\n${SETTINGS}`)
  }
  await writeWhenDifferent(join(repoDir, 'info', 'attributes'), ATTRIBUTES)
  const entries = loadIgnoreEntries(await ensureSnapshotIgnoreFile(env, workspacePath, stateDir))
  return syncGitExclude(repoDir, entries)
}

async function syncGitExclude(repoDir: string, entries: string[]): Promise<string> {
  const text = `# managed by workspace snapshot
# edit the project state snapshot-ignore file to update
${entries.join('\n')}
`
  await writeWhenDifferent(join(repoDir, 'info', 'exclude'), text)
  return text
}

/** Git may be reading the file: it must never find half of it. */
async function writeWhenDifferent(path: string, text: string): Promise<void> {
  if ((await readFile(path, 'utf8').catch(() => null)) !== text) await writeFileAtomic(path, text)
}

function describe(
  env: Environment,
  workspacePath: string,
  stateDir: string,
): Omit<SnapshotRepository, 'memory'> {
  const repoDir = getSnapshotRepoDir(stateDir)

  function call({ folder, variables, paths, input }: CallOptions = {}) {
    return {
      gitDir: repoDir,
      cwd: folder ?? repoDir,
      ...(folder && { workTree: folder }),
      ...(variables && { variables }),
      input: paths ? encodeList(paths) : (input ?? ''),
    }
  }

  const read: SnapshotRepository['read'] = async (args, options) =>
    (await runGit(env.processes, literally(args), call(options))).stdout

  return {
    workspacePath,
    stateDir,
    repoDir,
    read,
    list: async (args, options) =>
      decodeList((await runGitForBytes(env.processes, literally(args), call(options))).stdout),
    start: (args, options) => startGit(env.processes, literally(args), call(options)),
    async write(args, options) {
      for (let attempt = 1; ; attempt++) {
        try {
          return await read(args, { folder: workspacePath, ...options })
        } catch (error) {
          if (attempt > MOST_REMAINS || !(await removeRemains(repoDir, error))) throw error
        }
      }
    },
  }
}

/** A file called `:(top)x` or `*.txt` is that one file. Only `check-ignore` has no such switch. */
function literally(args: readonly string[]): readonly string[] {
  return args[0] === 'check-ignore' ? args : ['--literal-pathspecs', ...args]
}

/**
 * Clears away what a crash or a power failure left, since otherwise no protection point could be taken ever
 * again: the lock of a git that is gone, or half an index, which git makes anew from the files. It waits for a
 * git that may still be at work.
 */
async function removeRemains(repoDir: string, error: unknown): Promise<boolean> {
  if (!(error instanceof GitError)) return false
  if (/index file (corrupt|smaller than expected)/.test(error.stderr)) {
    await rm(join(repoDir, 'index'), { force: true })
    return true
  }
  const lock = /Unable to create '(.+\.lock)': File exists/.exec(error.stderr)?.[1]
  if (!lock || !isPathInside(repoDir, lock)) return false
  for (;;) {
    const status = await stat(lock).catch(() => null)
    if (!status) return true
    if (status.mtimeMs < Date.now() - LEFT_BEHIND_MS) break
    await wait(LOOK_AGAIN_MS)
  }
  await rm(lock, { force: true })
  return true
}
