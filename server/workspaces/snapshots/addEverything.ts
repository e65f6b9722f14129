import { rm } from 'node:fs/promises'
import { allDone } from '../../base/async/allDone.ts'
import { withTimeout } from '../../base/async/withTimeout.ts'
import { codeOf } from '../../base/errors.ts'
import { GitError } from '../../base/git/runGit.ts'
import { NESTED_REPOSITORY } from './changes.ts'
import type { LargeFile } from './largeFiles.ts'
import { removeTornPacks } from './maintenance.ts'
import { PATHSPECS_FOLLOW, type SnapshotRepository } from './repository.ts'
import { restoringFolder } from './unfinished.ts'

/**
 * Makes git write all new contents into one pack: with many files, and each safe on disk, that takes a fraction of
 * the time and space of single objects.
 */
const ADD = ['-c', 'core.bigFileThreshold=1', 'add', '--all', '--ignore-errors']
/** Of so much at once most is pictures, which don't get any smaller but take their time. */
const UNCOMPRESSED_FROM_BYTES = 16 * 1024 * 1024

/** The path stands in the first group that has one. */
const LEFT_OUT =
  /^error: (?:'(.+?)\/?' does not have a commit checked out|open\("(.+)"\): Permission denied\nerror: unable to index file '\2'|invalid path '(.+)'\nerror: unable to add '\3' to index)$/gm

export interface Adding {
  /** Relies on nothing that was found earlier: for the backup before files are written over. */
  thorough?: boolean
  /** What `listChanged` has just answered. */
  changed?: string[] | undefined
  /** How long large files are waited for; until they are read, unless it is given. */
  patienceMs?: number | undefined
}

export interface Added {
  /** Repositories inside the workspace without a commit, and files that can't be read. */
  leftOut: string[]
  /** Large files that are still being read, and that the index doesn't have. */
  unread: LargeFile[]
  /** Large files that can't be read. They are among what is left out. */
  unreadable: string[]
}

/** Every path that may differ from the index. What git takes for a repository of its own ends in "/". */
export async function listChanged(repository: SnapshotRepository): Promise<string[]> {
  const options = { folder: repository.workspacePath }
  const others = ['ls-files', '-z', '--others', '--exclude-standard']
  if (!repository.memory.isLarge) {
    return [...new Set(await repository.list([...others, '--modified', '--deleted'], options))]
  }
  // At the same time, and with several threads for what is known; for a few files a second start of git would cost more.
  const known = ['diff-files', '-z', '--name-only', '--ignore-submodules=dirty']
  return (await allDone([repository.list(others, options), repository.list(known, options)])).flat()
}

/** Writes the contents of all user files, and brings the index up to date with them. */
export async function addEverything(repository: SnapshotRepository, adding: Adding = {}): Promise<Added> {
  const { memory, large } = repository
  if (!memory.checkedTree) {
    // What a killed server has left can be as large as the workspace.
    await removeTornPacks(repository.repoDir)
    await rm(restoringFolder(repository.stateDir), { recursive: true, force: true })
  }
  // Git would look for changes in each nested repository that it knows, and give up where one is damaged. One
  // that it doesn't know is only asked for its commit; what is an ordinary folder by now comes in with its files.
  const looksAnew = adding.thorough || !memory.checkedTree
  const nested = looksAnew
    ? await listNestedRepositories(repository, await writeTree(repository))
    : memory.nested
  const misplaced = looksAnew ? await large.findMisplaced(repository) : []
  const outdated = [...nested, ...misplaced, ...(await large.findChanged())]
  if (outdated.length > 0) await removeFromIndex(repository, outdated)
  large.forget(outdated)
  const changed = adding.changed && outdated.length === 0 ? adding.changed : await listChanged(repository)

  const { files, bytesOfOthers } = await large.readAmong(changed)
  const paths = (!looksAnew && fewPaths(memory, changed, files)) || ['.', ...without(files)]
  const leftOut = changed.length > files.length ? await addOthers(repository, paths, bytesOfOthers) : []
  const { read, unread, failed } = await waitFor(files, adding.patienceMs)
  const missing = [...unread, ...failed].map(({ path }) => path)
  // There may be an older version of it, which isn't what lies there now.
  if (missing.length > 0) await removeFromIndex(repository, missing)
  await large.place(repository, read)
  const unreadable = failed.map(({ path }) => path)
  return { leftOut: [...leftOut, ...unreadable], unread, unreadable }
}

/** Git compares each with every file that it knows. */
const MOST_PATHS = 100

/**
 * Git has just been through all of a large workspace, and needn't go there again for a few files. What changes after
 * that is seen by the next look; in a small workspace such a look relies on what this one has seen to its end. Should
 * a new file be gone again, git refuses them all, and everything gets another look.
 */
function fewPaths(
  { isLarge }: SnapshotRepository['memory'],
  changed: readonly string[],
  large: readonly LargeFile[],
): string[] | null {
  const isRepository = (path: string) => path.endsWith('/')
  if (!isLarge || changed.length > MOST_PATHS || changed.some(isRepository)) return null
  return changed.filter((path) => !large.some((file) => file.path === path)).map(exactly)
}

async function addOthers(
  repository: SnapshotRepository,
  paths: readonly string[],
  bytes: number,
): Promise<string[]> {
  const compression = bytes < UNCOMPRESSED_FROM_BYTES ? [] : ['-c', 'pack.compression=0']
  try {
    await repository.write([...compression, ...ADD, ...PATHSPECS_FOLLOW], { paths })
    return []
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    const leftOut = [...error.stderr.matchAll(LEFT_OUT)].map(([, ...paths]) => paths.find(Boolean)!)
    const others = error.stderr.replace(LEFT_OUT, '')
    if (leftOut.length > 0 && !/^(error|fatal): /m.test(others)) return leftOut
    await removeTornPacks(repository.repoDir)
    throw error
  }
}

const exactly = (path: string) => `:(top,literal)${path}`
const without = (files: readonly LargeFile[]) => files.map(({ path }) => `:(top,exclude,literal)${path}`)

/** Sorts the files by how far they have come when the patience ends. */
async function waitFor(files: readonly LargeFile[], patienceMs?: number) {
  const read: LargeFile[] = []
  const failed: LargeFile[] = []
  const unread = new Set(files)
  const all = Promise.all(
    files.map(async (file) => {
      try {
        await file.note
        read.push(file)
      } catch (error) {
        // A film for which the disk has no room must not keep the rest out.
        if (codeOf(error) !== 'ENOENT') failed.push(file)
      }
      unread.delete(file)
    }),
  )
  await (patienceMs === undefined ? all : withTimeout(all, patienceMs).catch(unlessTimedOut))
  return { read: [...read], failed: [...failed], unread: [...unread] }
}

function unlessTimedOut(error: unknown): void {
  if (codeOf(error) !== 'TIMEOUT') throw error
}

/** A file has gone, or become shorter, between two steps of git. */
export function isAboutMovingFiles(error: unknown): boolean {
  return error instanceof GitError && /^fatal: (unable to stat|failed to read) /m.test(error.stderr)
}

/** Each is a start of git, and there may be thousands of files side by side. */
const MOST_PARTS = 50

/**
 * After such a failure, which throws away all that git has written by then: taken one after the other most parts of
 * the workspace are kept, so that the next look at all of it is a short one.
 */
export async function addInParts(repository: SnapshotRepository): Promise<void> {
  const changed = await listChanged(repository)
  const { files } = await repository.large.readAmong(changed)
  const names = [...new Set(changed.map((path) => path.split('/')[0]!))]
  const atOnce = Math.ceil(names.length / MOST_PARTS)
  for (let from = 0; from < names.length; from += atOnce) {
    const part = names.slice(from, from + atOnce).map(exactly)
    await repository
      .write([...ADD, ...PATHSPECS_FOLLOW], { paths: [...part, ...without(files)] })
      .catch(() => {})
  }
}

export async function writeTree(repository: SnapshotRepository): Promise<string> {
  return (await repository.write(['write-tree'])).trim()
}

/** The files stay on disk and in the older protection points. */
export async function removeFromIndex(repository: SnapshotRepository, paths: string[]): Promise<void> {
  await repository.write(['update-index', '--force-remove', '-z', '--stdin'], { paths })
}

export async function listNestedRepositories(
  repository: SnapshotRepository,
  tree: string,
): Promise<string[]> {
  const entries = await repository.list(['ls-tree', '-r', '-d', '-z', tree])
  return entries
    .filter((entry) => entry.startsWith(`${NESTED_REPOSITORY} `))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1))
}
