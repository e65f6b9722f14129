import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { GitError } from '../../base/git/runGit.ts'
import { pathExists } from '../../base/pathExists.ts'
import { isNestedRepository, NESTED_REPOSITORY, readChanges } from './changes.ts'
import { readFailed } from './errors.ts'
import { onDisk } from './gitPaths.ts'
import type { SnapshotHead, SnapshotRepository } from './repository.ts'

/** The workspace as it is now, written into the repository but not committed yet. */
export interface StagedWorkspace {
  tree: string
  /** The newest protection point; null in a repository without any. */
  head: SnapshotHead | null
  changed: boolean
  /** What exists but is kept out by the ignore rules; a folder kept out as a whole ends in "/". */
  ignoredPaths: string[]
  /** Repositories inside the workspace that have no commit yet: git can't record them. */
  leftOut: string[]
}

const EMPTY_TREES = new Set([
  '4b825dc642cb6eb9a060e54bf8d69288fbee4904',
  '6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321',
])

/**
 * Writes every user file of the workspace into the repository. Files come and go while git reads them, so a
 * failure gets a second look, which mostly finds them at rest.
 */
export async function stageWorkspace(
  repository: SnapshotRepository,
  options: StagingOptions = {},
): Promise<StagedWorkspace> {
  return stageOnce(repository, options).catch(() => stageOnce(repository, { thorough: true }))
}

interface StagingOptions {
  /** Relies on nothing that was found earlier: for the backup before files are written over. */
  thorough?: boolean
  /** What had to be left out, when all contents were written just now. */
  leftOut?: string[] | undefined
}

/** From here on two searches through the workspace at the same time take less than one after the other. */
const LONG_SEARCH_MS = 50

/**
 * A quick look for who only wants to know whether anything has changed, which before most turns of an agent it
 * has not. Null when only `stageWorkspace` can tell; otherwise the head if it is still right, or what that has to
 * know.
 */
export async function lookForChanges(
  repository: SnapshotRepository,
): Promise<{ unchanged: SnapshotHead } | { leftOut: string[] } | null> {
  const { memory } = repository
  if (!memory.settledIndex) return null
  try {
    const leftOut = await addEverything(repository)
    const head = await readHead(repository)
    // Git writes its index only when there is something new.
    const isSame = head?.tree === memory.checkedTree && (await stampIndex(repository)) === memory.settledIndex
    return head && isSame ? { unchanged: head } : { leftOut }
  } catch {
    return null
  }
}

async function stampIndex({ repoDir }: SnapshotRepository): Promise<string | null> {
  const status = await stat(join(repoDir, 'index'), { bigint: true }).catch(() => null)
  return status && [status.ino, status.size, status.mtimeNs].join(' ')
}

async function stageOnce(
  repository: SnapshotRepository,
  { thorough = false, leftOut: alreadyLeftOut }: StagingOptions,
): Promise<StagedWorkspace> {
  const { memory } = repository
  const writeTree = async () => (await repository.write(['write-tree'])).trim()
  const startedAt = performance.now()
  memory.settledIndex = null
  // At the same time, since the first message of a conversation waits for this.
  const [added, untracked, head] = await allDone([
    (alreadyLeftOut ? Promise.resolve(alreadyLeftOut) : addEverything(repository)).then(async (leftOut) => ({
      leftOut,
      searchedMs: performance.now() - startedAt,
      tree: await writeTree(),
    })),
    listSnapshotIgnoredUnder(repository),
    readHead(repository),
  ])
  let { leftOut, tree } = added
  let ignoredPaths = untracked

  const misplaced = await findMisplaced(repository, tree, untracked, thorough)
  if (misplaced.length > 0) {
    await repository.write(['update-index', '--force-remove', '-z', '--stdin'], { paths: misplaced })
    leftOut = await addEverything(repository)
    tree = await writeTree()
    ignoredPaths = await listSnapshotIgnoredUnder(repository)
  }
  memory.checkedTree = tree
  const isSettled = !untracked.some(isRule) && memory.nested.length === 0 && added.searchedMs < LONG_SEARCH_MS
  if (isSettled) memory.settledIndex = await stampIndex(repository)
  const changed = head ? tree !== head.tree : !EMPTY_TREES.has(tree)
  return { tree, head, changed, ignoredPaths, leftOut }
}

/**
 * Finds what git keeps in its index although it no longer belongs there: files that have come under an ignore
 * rule, and nested repositories that are ordinary folders by now, at whose files git would never look. Both
 * searches pass through the whole workspace, so they are left out when nothing can have changed for them.
 */
async function findMisplaced(
  repository: SnapshotRepository,
  tree: string,
  untracked: string[],
  thorough: boolean,
): Promise<string[]> {
  const { memory } = repository
  const known = thorough ? null : memory.checkedTree
  const changes = known && known !== tree ? await readChanges(repository, known, tree) : []

  // A file of rules that is ignored itself shows in no difference.
  const sameRules = known && !changes.some(({ path }) => isRule(path)) && !untracked.some(isRule)
  const ignored = sameRules ? [] : await listTrackedButIgnored(repository)

  const sameRepositories = known && !changes.some(isNestedRepository)
  if (!sameRepositories) memory.nested = await listNestedRepositories(repository, tree)
  const isOne = await Promise.all(
    memory.nested.map((path) => pathExists(onDisk(repository.workspacePath, `${path}/.git`))),
  )
  return [...ignored, ...memory.nested.filter((_, index) => !isOne[index])]
}

const isRule = (path: string) => /(^|\/)\.gitignore$/.test(path)

/** Like `Promise.all`, but no git still runs on the repository when one of them has failed. */
async function allDone<T extends readonly unknown[]>(
  work: { [Part in keyof T]: Promise<T[Part]> },
): Promise<T> {
  await Promise.allSettled(work)
  return Promise.all(work) as unknown as Promise<T>
}

/** The newest protection point, or null while there is none. A damaged head is no empty repository. */
export async function readHead(repository: SnapshotRepository): Promise<SnapshotHead | null> {
  const { memory, repoDir } = repository
  // Mostly it is the one that was seen last, and to start git takes far longer than to look into its files.
  if (memory.head && (await readHeadCommit(repoDir)) === memory.head.commit) return memory.head
  try {
    const [commit = '', tree = ''] = (await repository.read(['log', '-1', '--format=%H %T']))
      .trim()
      .split(' ')
    memory.head = { commit, tree }
    return memory.head
  } catch (error) {
    if (error instanceof GitError && error.stderr.includes('does not have any commits yet')) return null
    throw error
  }
}

/** Null when git keeps it in another way. */
async function readHeadCommit(repoDir: string): Promise<string | null> {
  try {
    const head = await readFile(join(repoDir, 'HEAD'), 'utf8')
    return (await readFile(join(repoDir, head.replace('ref: ', '').trim()), 'utf8')).trim()
  } catch {
    return null
  }
}

/** Lists what exists under the prefix but is kept out of protection points. */
export async function listSnapshotIgnoredUnder(
  repository: SnapshotRepository,
  prefix = '',
): Promise<string[]> {
  const args = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory']
  const folder = repository.workspacePath
  const paths = await repository.list([...args, '--', prefix || '.'], { folder }).catch((error) => {
    throw readFailed('snapshot completeness scan failed', error)
  })
  // Git names a folder also when merely everything in it is ignored, right before what it names in there.
  return paths.filter((path, index) => !(path.endsWith('/') && paths[index + 1]?.startsWith(path)))
}

/** Answers the nested repositories that had to be left out. */
async function addEverything(repository: SnapshotRepository): Promise<string[]> {
  // Makes git write all new contents into one pack: with many files, and each safe on disk, that takes a
  // fraction of the time and space of single objects.
  const inOnePack = ['-c', 'core.bigFileThreshold=1']
  try {
    await repository.write([...inOnePack, 'add', '--all', '--ignore-errors'])
    return []
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    const withoutCommit = /^error: '([^\0]*?)\/?' does not have a commit checked out$/gm
    const leftOut = [...error.stderr.matchAll(withoutCommit)].map((match) => match[1]!)
    const others = error.stderr.replace(withoutCommit, '')
    if (leftOut.length > 0 && !/^(error|fatal): /m.test(others)) return leftOut
    throw error
  }
}

/** They stay on disk and in the older protection points. */
async function listTrackedButIgnored(repository: SnapshotRepository): Promise<string[]> {
  const args = ['ls-files', '-z', '--cached', '--ignored', '--exclude-standard']
  return repository.list(args, { folder: repository.workspacePath })
}

async function listNestedRepositories(repository: SnapshotRepository, tree: string): Promise<string[]> {
  const entries = await repository.list(['ls-tree', '-r', '-d', '-z', tree])
  return entries
    .filter((entry) => entry.startsWith(`${NESTED_REPOSITORY} `))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1))
}
