import { readdir } from 'node:fs/promises'
import { GitError } from '../../base/git/runGit.ts'
import { NESTED_REPOSITORY } from './changes.ts'
import { diskFull } from './errors.ts'
import { removeTornPacks } from './maintenance.ts'
import type { SnapshotRepository } from './repository.ts'

/**
 * Makes git write all new contents into one pack: with many files, and each safe on disk, that takes a fraction of
 * the time and space of single objects.
 */
const ADD = ['-c', 'core.bigFileThreshold=1', 'add', '--all', '--ignore-errors']

/** The path stands in the first group that has one. */
const LEFT_OUT =
  /^error: (?:'(.+?)\/?' does not have a commit checked out|open\("(.+)"\): Permission denied\nerror: unable to index file '\2'|invalid path '(.+)'\nerror: unable to add '\3' to index)$/gm

/**
 * Writes the contents of all user files, and brings the index up to date with them. Answers what had to be left
 * out: repositories inside the workspace without a commit, and files that git may not read.
 */
export async function addEverything(repository: SnapshotRepository, thorough = false): Promise<string[]> {
  const { memory } = repository
  if (!memory.checkedTree) await removeTornPacks(repository.repoDir)
  // Git would look for changes in each nested repository that it knows, and give up where one is damaged. One
  // that it doesn't know is only asked for its commit; what is an ordinary folder by now comes in with its files.
  const nested =
    thorough || !memory.checkedTree
      ? await listNestedRepositories(repository, await writeTree(repository))
      : memory.nested
  if (nested.length > 0) await removeFromIndex(repository, nested)
  try {
    await repository.write(ADD)
    return []
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    const leftOut = [...error.stderr.matchAll(LEFT_OUT)].map(([, ...paths]) => paths.find(Boolean)!)
    const others = error.stderr.replace(LEFT_OUT, '')
    if (leftOut.length > 0 && !/^(error|fatal): /m.test(others)) return leftOut
    await removeTornPacks(repository.repoDir)
    throw /No space left|Out of diskspace/.test(error.stderr) ? diskFull(error) : error
  }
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
  const names = await readdir(repository.workspacePath)
  const atOnce = Math.ceil(names.length / MOST_PARTS)
  for (let from = 0; from < names.length; from += atOnce) {
    await repository.write([...ADD, '--', ...names.slice(from, from + atOnce)]).catch(() => {})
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
