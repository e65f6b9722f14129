import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { allDone } from '../../base/async/allDone.ts'
import { GitError } from '../../base/git/runGit.ts'
import {
  type Added,
  type Adding,
  addEverything,
  addInParts,
  isAboutMovingFiles,
  listChanged,
  listNestedRepositories,
  removeFromIndex,
  writeTree,
} from './addEverything.ts'
import { isNestedRepository, readChanges } from './changes.ts'
import { isDiskFull, readFailed } from './errors.ts'
import { removeBrokenIndex, type SnapshotHead, type SnapshotRepository } from './repository.ts'
import { stampFiles, TOO_MANY_FILES } from './stampFiles.ts'

/** The workspace as it is now, written into the repository but not committed yet. */
export interface StagedWorkspace extends Added {
  tree: string
  /** The newest protection point; null in a repository without any. */
  head: SnapshotHead | null
  changed: boolean
  /** What exists but is kept out by the ignore rules; a folder kept out as a whole ends in "/". */
  ignoredPaths: string[]
}

const EMPTY_TREES = new Set([
  '4b825dc642cb6eb9a060e54bf8d69288fbee4904',
  '6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321',
])

const MOST_LOOKS = 5

/**
 * Writes every user file of the workspace into the repository. Files come and go while git reads them, so a
 * failure gets another look, which mostly finds them at rest.
 */
export async function stageWorkspace(
  repository: SnapshotRepository,
  adding: Adding = {},
): Promise<StagedWorkspace> {
  const { signal } = repository
  try {
    return await stageOnce(repository, adding)
  } catch (error) {
    // The index may have come half way, and be any tree.
    repository.memory.checkedTree = null
    if (isDiskFull(error) || signal?.aborted) throw error
    if (isAboutMovingFiles(error)) await addInParts(repository)
    await removeBrokenIndex(repository, error)
  }
  for (let look = 2; ; look++) {
    try {
      return await stageOnce(repository, { ...adding, thorough: true, changed: undefined })
    } catch (error) {
      if (look === MOST_LOOKS || signal?.aborted || !isAboutMovingFiles(error)) throw error
    }
  }
}

/**
 * A quick look for who only wants to know whether anything has changed, which before most turns of an agent it
 * has not. Null when only `stageWorkspace` can tell; otherwise the head if it is still right, or what that has to
 * know. Rules that ignore themselves take effect with the next change.
 */
export async function lookForChanges(
  repository: SnapshotRepository,
): Promise<{ unchanged: SnapshotHead } | { changed: string[] } | null> {
  const { memory, large } = repository
  if (!memory.settledIndex) return null
  const files = await stampWorkspace(repository)
  const isAtRest = files !== null && files === memory.settledFiles
  try {
    // To start git takes far longer than to look at a few files.
    const changed = isAtRest ? [] : [...(await large.findChanged()), ...(await listChanged(repository))]
    const head = await readHead(repository)
    const isSame = head?.tree === memory.checkedTree && (await stampIndex(repository)) === memory.settledIndex
    if (!head || !isSame || changed.length > 0) return isAtRest ? null : { changed }
    memory.settledFiles = files
    return { unchanged: head }
  } catch {
    return null
  }
}

/** Null where only git can tell whether a file has changed. In a large workspace every message would wait for it. */
async function stampWorkspace({ workspacePath, memory }: SnapshotRepository): Promise<string | null> {
  if (memory.isLarge) return null
  const stamp = await stampFiles(workspacePath)
  memory.isLarge = stamp === TOO_MANY_FILES
  return memory.isLarge ? null : stamp
}

async function stampIndex({ repoDir }: SnapshotRepository): Promise<string | null> {
  const status = await stat(join(repoDir, 'index'), { bigint: true }).catch(() => null)
  return status && [status.ino, status.size, status.mtimeNs].join(' ')
}

async function stageOnce(repository: SnapshotRepository, adding: Adding): Promise<StagedWorkspace> {
  const { memory } = repository
  memory.settledIndex = null
  memory.settledFiles = null
  // Taken before git reads them or not at all: what changes meanwhile has to look different afterwards.
  const files = await stampWorkspace(repository)
  // At the same time, since the first message of a conversation waits for this.
  const [added, untracked, head] = await allDone([
    addEverything(repository, adding).then(async (added) => ({
      ...added,
      tree: await writeTree(repository),
    })),
    listSnapshotIgnoredUnder(repository),
    readHead(repository),
  ])
  const { leftOut, unread, unreadable } = added
  let { tree } = added
  let ignoredPaths = untracked

  const misplaced = await findMisplaced(repository, tree, untracked, adding.thorough)
  if (misplaced.length > 0) {
    await removeFromIndex(repository, misplaced)
    tree = await writeTree(repository)
    ignoredPaths = await listSnapshotIgnoredUnder(repository)
  }
  memory.checkedTree = tree
  const isWhole = unread.length === 0 && unreadable.length === 0
  if (isWhole && !untracked.some(isRule) && memory.nested.length === 0) {
    memory.settledIndex = await stampIndex(repository)
    memory.settledFiles = files
  }
  const changed = head ? tree !== head.tree : !EMPTY_TREES.has(tree)
  // For whoever goes back to this point, a file that wasn't read is one that lay there all along.
  const missing = [...leftOut, ...unread.map(({ path }) => path)]
  return { tree, head, changed, ignoredPaths: [...ignoredPaths, ...missing], leftOut, unread, unreadable }
}

/**
 * Finds the files that git keeps in its index although they have come under an ignore rule. The search passes
 * through the whole workspace, so it is left out when nothing can have changed for it.
 */
async function findMisplaced(
  repository: SnapshotRepository,
  tree: string,
  untracked: string[],
  thorough = false,
): Promise<string[]> {
  const { memory } = repository
  const known = thorough ? null : memory.checkedTree
  const changes = known && known !== tree ? await readChanges(repository, known, tree) : []

  const sameRepositories = known && !changes.some(isNestedRepository)
  if (!sameRepositories) memory.nested = await listNestedRepositories(repository, tree)
  // A file of rules that is ignored itself shows in no difference.
  const sameRules = known && !changes.some(({ path }) => isRule(path)) && !untracked.some(isRule)
  return sameRules ? [] : listTrackedButIgnored(repository)
}

const isRule = (path: string) => /(^|\/)\.gitignore$/.test(path)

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

async function listTrackedButIgnored(repository: SnapshotRepository): Promise<string[]> {
  const args = ['ls-files', '-z', '--cached', '--ignored', '--exclude-standard']
  return repository.list(args, { folder: repository.workspacePath })
}
