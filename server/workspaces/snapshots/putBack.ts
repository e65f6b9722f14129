import { randomBytes } from 'node:crypto'
import { renameSync, type Stats } from 'node:fs'
import { chmod, copyFile, lchown, lstat, mkdir, readlink, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { dirname as folderOf } from 'node:path/posix'
import { setTimeout as pause } from 'node:timers/promises'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { letGoAtOnce } from '../../base/files/letGoAtOnce.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { type IsUntouched, rememberFiles } from '../../base/files/rememberFiles.ts'
import { removeEmptyFolders } from '../../base/files/removeEmptyFolders.ts'
import { removeUntouchedFile } from '../files/removeUntouched.ts'
import { readSnapshotCaptureContext } from './captureContext.ts'
import { ABSENT, type Change, isNestedRepository } from './changes.ts'
import { foldersOf, onDisk } from './gitPaths.ts'
import { listNotes } from './largeFiles.ts'
import { pruneEmptyParentDirs } from './pruneEmptyParentDirs.ts'
import type { SnapshotRepository } from './repository.ts'
import {
  forgetUnfinished,
  noteDown,
  noteFilesInPlace,
  restoringFolder,
  type UnfinishedWork,
} from './unfinished.ts'
import { getIgnoredSnapshotPaths } from './workspacePaths.ts'

const AT_ONCE = 16
const LOOK_AGAIN_MS = 20
const MOST_LOOKS = 50
const CHANGED = 'it was changed in the meantime'

export interface PutBackResult {
  /** How many paths the protection point has a say in. */
  wanted: number
  failures: { path: string; reason: string }[]
  /** Forgets the note, once nothing of the work is left to do. Never fails: the next look at it ends it as well. */
  settle(): Promise<void>
}

interface PutBackOptions {
  /** Further folders that stay as they are. */
  untouched?: string[]
  /** The last moment to refuse, told which of the files somebody has changed since the backup. */
  beforeFirstFile?: ((changedSince: string[]) => void) | undefined
}

/**
 * Brings files back to how a protection point holds them, given every change that leads there from a backup
 * of the present state. Whatever that backup doesn't hold is never written over and never removed: files
 * that are ignored, and what lies in nested repositories. All contents are read before the first file
 * changes, and a server that stops waits until the last one has; should it be killed, a note of the work stays.
 * Whatever fails has changed nothing.
 */
export async function putBack(
  env: Pick<Environment, 'closing' | 'log'>,
  repository: SnapshotRepository,
  target: string,
  changes: Change[],
  { untouched = [], beforeFirstFile, ...work }: UnfinishedWork & PutBackOptions,
): Promise<PutBackResult> {
  const nested = [...untouched, ...changes.filter(isNestedRepository).map(({ path }) => path)]
  const own = changes.filter(
    (change) =>
      !isNestedRepository(change) && !nested.some((repository) => change.path.startsWith(`${repository}/`)),
  )
  // The backup holds nothing that is ignored now, so only what it lacks can be.
  const returning = own.filter(({ before }) => before === ABSENT).map(({ path }) => path)
  const ignored = await getIgnoredSnapshotPaths(repository, returning)
  const toWrite = own.filter(({ path, after }) => after !== ABSENT && !ignored.has(path))

  const removals = own.filter(({ after }) => after === ABSENT).map(({ path }) => path)
  // Where a file comes back, nothing can have lain below it.
  const places = new Set(toWrite.map(({ path }) => `${path}/`))
  const mayBeOlder = removals.filter((path) => !foldersAbove(path).some((folder) => places.has(folder)))
  const kept = await findIgnoredAt(repository, target, mayBeOlder)
  const toRemove = removals.filter((path) => !kept.has(path))

  const { workspacePath, stateDir } = repository
  const settle = () =>
    forgetUnfinished(stateDir).catch((error) =>
      env.log.warn('[Snapshots] the note of a finished rollback stays:', messageOf(error)),
    )

  return withFilesOf(repository, target, toWrite, async (source) => {
    const concerned = [...toRemove, ...toWrite.map(({ path }) => path)]
    // What somebody changes from now on stays.
    const isUntouched = await rememberFiles(concerned.map((path) => onDisk(workspacePath, path)))
    const changedSince = await findChangedSince(repository)
    const busy = concerned.filter((path) => changedSince.has(path))
    beforeFirstFile?.(busy)
    try {
      await noteDown(stateDir, work)
      await makeFolders(workspacePath, toWrite)
    } catch (error) {
      await settle()
      throw error
    }
    const replacing = replaceFiles({
      workspacePath,
      source,
      toRemove,
      toWrite,
      busy: new Set(busy),
      isUntouched,
    })
    const forget = env.closing.add('the files being put back', () => replacing.then(() => {}))
    const failures = await replacing.finally(forget)
    await noteFilesInPlace(stateDir).catch((error) =>
      env.log.warn('[Snapshots] the note of a rollback could not follow:', messageOf(error)),
    )
    return { wanted: concerned.length, failures, settle }
  })
}

/** Once the first file has gone, a full disk must not keep the others from their folders. */
async function makeFolders(workspacePath: string, files: Change[]): Promise<void> {
  const paths = files.map(({ path }) => path)
  const present = new Set<string>()
  const folders = foldersOf(paths)
  for (const folder of folders) {
    if (await lstat(onDisk(workspacePath, folder)).catch(() => null)) present.add(folder)
  }
  const makeWay = createWay(workspacePath, { makeMissing: true })
  try {
    for (const folder of folders.difference(present)) {
      await makeWay(folder).catch((error) => {
        // One that can't be made for another reason costs only its own files.
        if (codeOf(error) === 'ENOSPC' || codeOf(error) === 'EDQUOT') throw error
      })
    }
  } catch (error) {
    await pruneEmptyParentDirs(workspacePath, paths, present)
    throw error
  }
}

interface Replacement {
  workspacePath: string
  /** Where the contents lie ready. */
  source: string
  toRemove: string[]
  toWrite: Change[]
  busy: Set<string>
  isUntouched: IsUntouched
}

async function replaceFiles({
  workspacePath,
  source,
  toRemove,
  toWrite,
  busy,
  isUntouched,
}: Replacement): Promise<PutBackResult['failures']> {
  const failures: PutBackResult['failures'] = []
  const attempt = async (path: string, work: () => Promise<void>) => {
    if (busy.has(path)) {
      failures.push({ path, reason: CHANGED })
      return
    }
    // A disk may fail once, and half a rollback is hard to tell from a whole one.
    await work()
      .catch(async () => {
        await untilThere(workspacePath)
        await work()
      })
      .catch((error) => failures.push({ path, reason: messageOf(error) }))
  }

  const removed: string[] = []
  const leadsTo = createWay(workspacePath, { makeMissing: false })
  await forEach(toRemove, (path) =>
    attempt(path, async () => {
      if (!(await leadsTo(folderOf(path)))) return
      const isGone = await removeUntouchedFile(onDisk(workspacePath, path), isUntouched).catch(
        async (error) => {
          if (!(await pathExists(workspacePath))) throw error
          ignoreMissing(error)
          return true
        },
      )
      if (!isGone) throw new Error(CHANGED)
      removed.push(path)
    }),
  )
  const needed = foldersOf(toWrite.map(({ path }) => path))
  await pruneEmptyParentDirs(workspacePath, removed, needed)

  const makeWay = createWay(workspacePath, { makeMissing: true })
  await forEach(toWrite, (change) =>
    attempt(change.path, async () => {
      if (!(await makeWay(folderOf(change.path)))) throw new Error('something else lies where its folder was')
      await place(source, workspacePath, change, isUntouched)
    }),
  )
  return failures
}

/** Where people rename the workspace right now, a link leads there under its old name in a moment. */
async function untilThere(workspacePath: string): Promise<void> {
  for (let look = 0; look < MOST_LOOKS && !(await pathExists(workspacePath)); look++)
    await pause(LOOK_AGAIN_MS)
}

async function place(
  from: string,
  to: string,
  { path, before, after }: Change,
  isUntouched: IsUntouched,
): Promise<void> {
  const source = onDisk(from, path)
  const target = onDisk(to, path)
  const present = await lstat(target).catch(() => null)
  // No protection point knows of empty folders. With anything else in it the folder stays, and the file can't come back.
  if (present?.isDirectory()) await removeEmptyFolders(target)
  else if (present && before === ABSENT) throw new Error('something else lies in its place')
  // Git knows only whether a file can be run; who may read it is the user's own choice.
  if (present?.isFile() && before === after) await chmod(source, present.mode & 0o777)
  const replaceBy = (ready: string | Buffer) =>
    letGoAtOnce(target, () => {
      if (!isUntouched(target)) throw new Error(CHANGED)
      renameSync(ready, target)
    })
  await replaceBy(source).catch(async (error) => {
    if (codeOf(error) !== 'EXDEV') throw error
    const beside = onDisk(to, join(folderOf(path), `.restored-${randomBytes(6).toString('hex')}`))
    await copyThenMove(source, beside, replaceBy)
  })
  await handOver(target, present ?? (await lstat(onDisk(to, folderOf(path)))))
}

/** What a server that runs as the administrator writes would otherwise be taken away from the user. */
async function handOver(path: string | Buffer, { uid, gid }: Pick<Stats, 'uid' | 'gid'>): Promise<void> {
  await lchown(path, uid, gid).catch(() => {})
}

/** For a workspace on another disk than the system's own folders. */
async function copyThenMove(
  source: string | Buffer,
  beside: string | Buffer,
  move: (beside: string | Buffer) => Promise<void>,
): Promise<void> {
  try {
    const isLink = (await lstat(source)).isSymbolicLink()
    await (isLink ? symlink(await readlink(source), beside) : copyFile(source, beside))
    await move(beside)
  } catch (error) {
    await rm(beside, { force: true })
    throw error
  }
}

/**
 * Tells whether only real folders lead to a place in the workspace: behind a link we would write and remove
 * files somewhere else.
 */
function createWay(root: string, { makeMissing }: { makeMissing: boolean }) {
  const known = new Map<string, Promise<boolean>>()
  const look = async (folder: string): Promise<boolean> => {
    if (!(await way(folderOf(folder)))) return false
    const path = onDisk(root, folder)
    const status = await lstat(path).catch(ignoreMissing)
    if (!status && !(await pathExists(root))) throw new Error('the workspace is not there')
    if (!status && makeMissing) {
      await mkdir(path)
      await handOver(path, await lstat(onDisk(root, folderOf(folder))))
    }
    return status ? status.isDirectory() : makeMissing
  }
  function way(folder: string): Promise<boolean> {
    if (folder === '.') return Promise.resolve(true)
    const answer = known.get(folder) ?? look(folder)
    known.set(folder, answer)
    answer.catch(() => known.delete(folder))
    return answer
  }
  return way
}

/** Somebody else may be writing in the workspace: their latest work is in no backup. */
async function findChangedSince(repository: SnapshotRepository): Promise<Set<string>> {
  const args = ['diff', '--name-only', '-z', '--no-renames', '--ignore-submodules']
  const changed = await repository.list(args, { folder: repository.workspacePath })
  return new Set([...changed, ...(await repository.large.findChanged())])
}

/** Reads the files out of the repository, beside the workspace, so that nothing has changed when that fails. */
async function withFilesOf<T>(
  repository: SnapshotRepository,
  ref: string,
  files: { path: string; afterId?: string }[],
  use: (folder: string) => Promise<T>,
): Promise<T> {
  const temporary = restoringFolder(repository.stateDir)
  const folder = join(temporary, 'files')
  await rm(temporary, { recursive: true, force: true })
  try {
    await mkdir(folder, { recursive: true })
    if (files.length > 0) {
      const options = { folder, variables: { GIT_INDEX_FILE: join(temporary, 'index') } }
      const paths = files.map(({ path }) => path)
      await repository.read(['read-tree', ref], options)
      await repository.read(['checkout-index', '-z', '--stdin'], { ...options, paths })
      await fillInLargeFiles(repository, folder, files)
    }
    return await use(folder)
  } finally {
    // What can't be removed goes before the next ones come, and is no failure of the work.
    await rm(temporary, { recursive: true, force: true }).catch(() => {})
  }
}

/** Git has written their notes. */
async function fillInLargeFiles(
  { repoDir, large }: SnapshotRepository,
  folder: string,
  files: { path: string; afterId?: string }[],
): Promise<void> {
  const notes = await listNotes(repoDir)
  for (const { path, afterId } of files) {
    if (!afterId || !notes.has(afterId)) continue
    await writeFile(onDisk(folder, path), large.read(afterId), { flush: true })
  }
}

/**
 * Picks the paths that were ignored at the protection point. Such a file may have lain there all along, so that
 * its absence from the point is no reason to remove it.
 */
async function findIgnoredAt(
  repository: SnapshotRepository,
  ref: string,
  paths: string[],
): Promise<Set<string>> {
  if (paths.length === 0) return new Set()
  const context = await readSnapshotCaptureContext(repository.stateDir, ref).catch(() => null)
  const listed = new Set(context?.ignoredPaths)
  const found = paths.filter((path) => listed.has(path) || foldersAbove(path).some((f) => listed.has(f)))

  // What came under the rules of that time only later, as an `.env` that was made since, is in no list.
  const all = await repository.list(['ls-tree', '-r', '-z', '--name-only', ref])
  const rules = all.filter((path) => /(^|\/)\.gitignore$/.test(path)).map((path) => ({ path }))
  if (rules.length === 0) return new Set(found)
  const ruled = await withFilesOf(repository, ref, rules, (folder) =>
    getIgnoredSnapshotPaths(repository, paths, folder),
  )
  return ruled.union(new Set(found))
}

/** `a/b/c` lies in `a/` and `a/b/`. */
function foldersAbove(path: string): string[] {
  return [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1))
}

function ignoreMissing(error: unknown): undefined {
  if (codeOf(error) !== 'ENOENT') throw error
}

async function forEach<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  const rest = items.values()
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const item of rest) await work(item)
    }),
  )
}
