import type { ChildProcess } from 'node:child_process'
import { mkdir, readFile, rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Environment } from '../../base/environment.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { GitError, runGit, runGitForBytes, startGit } from '../../base/git/runGit.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { DEFAULT_AUTHOR } from './commitSubject.ts'
import { diskFull, projectNotFound } from './errors.ts'
import { decodeList, encodeList } from './gitPaths.ts'
import { ensureSnapshotIgnoreFile, loadIgnoreEntries } from './ignoreRules.ts'
import { createLargeFiles, type LargeFiles } from './largeFiles.ts'
import { removeTornPacks } from './maintenance.ts'

export interface SnapshotOptions {
  /** The workspace's project state folder. */
  snapshotStateDir?: string
  /** Ends the work on the repository, git included. */
  signal?: AbortSignal | undefined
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

const NOTHING_KNOWN: Omit<StagingMemory, 'rules'> = {
  head: null,
  checkedTree: null,
  nested: [],
  settledIndex: null,
  settledFiles: null,
  isLarge: false,
}

/** The private repository that holds one workspace's protection points, ready to be used. */
export interface SnapshotRepository {
  workspacePath: string
  stateDir: string
  repoDir: string
  memory: StagingMemory
  large: LargeFiles
  /** Ends all that is done here. */
  signal: AbortSignal | undefined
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
/** Without one of them it is no repository to git. */
const PARTS = ['HEAD', 'objects', 'refs']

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
/** The clock of a file system ticks more coarsely than ours, and is behind by as much. */
const CLOCK_TICK_MS = 20
/** Those of the index, the settings, the head and its branch. */
const MOST_REMAINS = 4
const LOCKED = /Unable to create '(.+\.lock)': File exists|could not lock config file (.+): File exists/
const BROKEN_INDEX =
  /index file (corrupt|smaller than expected)|Could not read [0-9a-f]{40}|unable to read (tree )?[0-9a-f]{40}/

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
  const largeFiles = new Map<string, LargeFiles>()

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
      memory = { ...NOTHING_KNOWN, rules }
      memories.set(repoDir, memory)
    }
    const large = largeFiles.get(repoDir) ?? createLargeFiles(env, workspacePath, repoDir)
    largeFiles.set(repoDir, large)
    return { ...describe(env, workspacePath, stateDir, options?.signal), memory, large }
  }
}

/** Answers the ignore rules. */
async function prepare(env: Environment, workspacePath: string, stateDir: string): Promise<string> {
  const repoDir = getSnapshotRepoDir(stateDir)
  const configPath = join(repoDir, 'config')
  const config = await readFile(configPath, 'utf8').catch(() => '')
  // Our settings are written last: without them the repository is new, or was never finished. Some backups leave empty
  // folders out, and git makes them anew.
  const parts = await Promise.all(PARTS.map((name) => pathExists(join(repoDir, name))))
  if (!config.endsWith(SETTINGS) || parts.includes(false)) {
    // Whoever still reads about a deleted workspace must not leave one to the next of its name.
    if (!(await pathExists(workspacePath))) throw projectNotFound()
    await mkdir(stateDir, { recursive: true })
    const args = ['init', '--quiet', '--bare', '--template=', repoDir]
    await withoutRemains(repoDir, () => runGit(env.processes, args, { cwd: stateDir }))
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
  signal: AbortSignal | undefined,
): Omit<SnapshotRepository, 'memory' | 'large'> {
  const repoDir = getSnapshotRepoDir(stateDir)

  function call({ folder, variables, paths, input }: CallOptions = {}) {
    return {
      gitDir: repoDir,
      cwd: folder ?? repoDir,
      ...(folder && { workTree: folder }),
      ...(variables && { variables }),
      ...(signal && { signal }),
      input: paths ? encodeList(paths) : (input ?? ''),
    }
  }

  const list = async (args: readonly string[], options?: CallOptions) =>
    (await runGitForBytes(env.processes, literally(args), call(options)).catch(throwWhatHappened)).stdout
  const read = async (args: readonly string[], options?: CallOptions) =>
    (await list(args, options)).toString()

  return {
    workspacePath,
    stateDir,
    repoDir,
    signal,
    read,
    list: async (args, options) => decodeList(await list(args, options)),
    start: (args, options) => startGit(env.processes, literally(args), call(options)),
    async write(args, options) {
      const startedAt = Date.now()
      try {
        return await withoutRemains(repoDir, () => read(args, { folder: workspacePath, ...options }))
      } catch (error) {
        if (signal?.aborted) await removeOwnRemains(repoDir, startedAt)
        throw error
      }
    },
  }
}

/** The last arguments of a command that takes patterns, on its standard input. */
export const PATHSPECS_FOLLOW = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** A file called `:(top)x` or `*.txt` is that one file. Only `check-ignore` has no such switch. */
function literally(args: readonly string[]): readonly string[] {
  const takesPatterns = args.at(-1) === PATHSPECS_FOLLOW.at(-1)
  return args[0] === 'check-ignore' || takesPatterns ? args : ['--literal-pathspecs', ...args]
}

/** A disk that is full makes git complain of much else, such as of the object that it could not write. */
function throwWhatHappened(error: unknown): never {
  const isFull =
    error instanceof GitError && /No space left|Out of diskspace|quota exceeded/i.test(error.stderr)
  throw isFull ? diskFull(error) : error
}

/**
 * Clears away the locks that a crash or a power failure left, since otherwise no protection point could be taken ever
 * again. It waits for a git that may still be at work.
 */
async function withoutRemains<T>(repoDir: string, work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work()
    } catch (error) {
      if (attempt > MOST_REMAINS || !(await removeLock(repoDir, error))) throw error
    }
  }
}

async function removeLock(repoDir: string, error: unknown): Promise<boolean> {
  if (!(error instanceof GitError)) return false
  const [, created, locked] = LOCKED.exec(error.stderr) ?? []
  const lock = created ?? (locked && `${locked}.lock`)
  if (!lock || !isPathInside(repoDir, lock)) return false
  let present = { mtimeMs: Number.NaN, seenAt: 0 }
  for (;;) {
    const status = await stat(lock).catch(() => null)
    if (!status) return true
    const { mtimeMs } = status
    if (mtimeMs !== present.mtimeMs) present = { mtimeMs, seenAt: performance.now() }
    // The clock may have been set back since the lock was made.
    const age = Math.max(Date.now() - mtimeMs, performance.now() - present.seenAt)
    if (age > LEFT_BEHIND_MS) break
    await wait(LOOK_AGAIN_MS)
  }
  await rm(lock, { force: true })
  return true
}

/** What a git leaves that was ended because it took too long: the next one needn't wait for it. */
async function removeOwnRemains(repoDir: string, startedAt: number): Promise<void> {
  const lock = join(repoDir, 'index.lock')
  const status = await stat(lock).catch(() => null)
  if (status && status.mtimeMs > startedAt - CLOCK_TICK_MS) await rm(lock, { force: true })
  await removeTornPacks(repoDir)
}

/**
 * An index that is torn, or names what was never written because the disk was full: git makes it anew from the files.
 * True when the work is worth another try.
 */
export async function removeBrokenIndex({ repoDir }: SnapshotRepository, error: unknown): Promise<boolean> {
  if (!(error instanceof GitError) || !BROKEN_INDEX.test(error.stderr)) return false
  await rm(join(repoDir, 'index'), { force: true })
  return true
}
