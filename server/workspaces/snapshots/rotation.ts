/*
 * Moves a snapshot repository that has too many commits or too many bytes into a dated archive
 * beside it, and starts a new one from the present files. Each call first deletes expired
 * archives, then decides whether to rotate, and only then lets the caller save what it needs from
 * the old repository. The move comes after background work has ended, and the seed commit comes
 * last. The archives' names and folder times are the only record of them, so cleanup relies on
 * both.
 */
import { lstat, readdir, rename, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import type { Maintenance } from './maintenance.ts'
import { listSnapshotTree } from './readTree.ts'
import {
  type EnsureSnapshotRepo,
  getSnapshotRepoDir,
  getSnapshotStateDir,
  type SnapshotOptions,
  type SnapshotRepository,
} from './repository.ts'
import { createWorkspaceSnapshot, type TakeSnapshotOptions } from './takeSnapshot.ts'

const SNAPSHOT_ARCHIVE_PREFIX = 'archived-snapshots-'
/**
 * 30 days in milliseconds. An archive of exactly this age still stays.
 */
const ARCHIVES_STAY_MS = 30 * 86_400_000

export interface RotationOptions extends TakeSnapshotOptions {
  maxCommits?: number | undefined
  maxRepoBytes?: number | undefined
  /** Called right before the repository is moved away; a failure leaves it where it is. */
  beforeRotate?: ((at: { workspacePath: string }) => Promise<unknown>) | undefined
}

export type RotationResult = { removedArchives: string[] } & (
  | { rotated: false }
  | { rotated: true; archive: string; seedCommit: string | null }
)

/**
 * Replaces a repository that has grown too large by a new one that begins with the present state, and clears
 * away the old ones after some time.
 */
export async function rotateSnapshotRepoIfNeeded(
  env: Environment,
  ensureSnapshotRepo: EnsureSnapshotRepo,
  maintenance: Pick<Maintenance, 'stop'>,
  workspacePath: string,
  options: RotationOptions & SnapshotOptions = {},
): Promise<RotationResult> {
  // What is left in `snapshot` after these are taken out goes on to the seed commit.
  const {
    maxCommits = 500,
    maxRepoBytes = 2 * 1024 ** 3,
    beforeRotate,
    snapshotStateDir,
    ...snapshot
  } = options
  const place = snapshotStateDir === undefined ? {} : { snapshotStateDir }
  const stateDir = getSnapshotStateDir(env, workspacePath, place)
  const repoDir = getSnapshotRepoDir(stateDir)
  // Runs before any early return, so archives expire even where nothing is rotated or no
  // repository exists.
  const removedArchives = await removeExpiredArchives(env, workspacePath, stateDir)
  const stay = { rotated: false, removedArchives } as const
  if (!(await pathExists(repoDir))) return stay

  const repository = await ensureSnapshotRepo(workspacePath, place)
  // Without a first commit HEAD doesn't resolve and the command fails, which counts as 0 commits.
  const commits = await repository.read(['rev-list', '--count', 'HEAD']).then(Number, () => 0)
  if (commits === 0) return stay
  // Walking the folder is skipped when the commit count already decides; the log then shows 0
  // bytes.
  const bytes = commits > maxCommits ? 0 : await getDirSizeBytes(repoDir)
  // Too many commits suffice by themselves. Too many bytes count only if a fresh start would help:
  // with the default limit, 3 GiB of repository for 2 GiB of files stays, as 3 is not over 2 * 2.
  if (commits <= maxCommits && (bytes <= maxRepoBytes || !(await wouldShrink(repository, bytes)))) return stay

  // Nothing has been moved yet, so the old snapshots can still be read here, and a rejection ends
  // the rotation.
  await beforeRotate?.({ workspacePath })
  const archive = await chooseArchiveName(stateDir)
  const archivePath = join(stateDir, archive)
  // Both waits must precede the rename, or work still going on in the folder would lose its path.
  await maintenance.stop(repoDir)
  await repository.large.atRest()
  await rename(repoDir, archivePath)
  // What was remembered about the old repository's tree doesn't hold for the new one.
  repository.memory.checkedTree = null
  // Its time to stay begins now, not when it was last written to.
  await utimes(archivePath, new Date(), new Date())

  // A reader may still be preparing the old one.
  await ensureSnapshotRepo(workspacePath, place)
  await repository.large.takeAlong(archivePath)
  const seed = await createWorkspaceSnapshot(await ensureSnapshotRepo(workspacePath, place), {
    ...snapshot,
    reason: 'rotate seed',
    origin: 'rotate-seed',
    allowEmpty: true,
  })
  // Null means that the rotation took place but no seed was committed.
  const seedCommit = seed.committed ? seed.commitId : null
  env.log.info('[SnapshotRotate] rotated snapshot repo', {
    workspacePath,
    archive,
    commits,
    bytes,
    seedCommit,
  })
  return { rotated: true, removedArchives, archive, seedCommit }
}

/** The state folder also holds what belongs to others, such as the git directory of a folder that was renamed. */
export async function removeSnapshotState(stateDir: string): Promise<void> {
  // Anchored at both ends, so a name that merely contains one of these is left alone. Archives are
  // matched by their prefix instead.
  const own =
    /^(snapshots\.git|snapshot-ignore|capture-contexts|restoring|(unfinished|unrecorded)-rollback\.json)$/
  for (const name of await readdir(stateDir).catch(() => [])) {
    if (!own.test(name) && !name.startsWith(SNAPSHOT_ARCHIVE_PREFIX)) continue
    await rm(join(stateDir, name), { recursive: true, force: true })
  }
}

/** A large workspace makes a large repository, however new that is. */
async function wouldShrink(repository: SnapshotRepository, bytes: number): Promise<boolean> {
  const files = await listSnapshotTree(repository, 'HEAD')
  // Sums the file sizes at HEAD, an unknown size counting as 0. The factor of 2 keeps a repository
  // from being rotated again and again for little gain.
  return bytes > 2 * files.reduce((sum, { size }) => sum + (size ?? 0), 0)
}

async function removeExpiredArchives(
  { log }: Environment,
  workspacePath: string,
  stateDir: string,
): Promise<string[]> {
  // A state folder that can't be read yields no entries, hence no removals.
  const entries = await readdir(stateDir, { withFileTypes: true }).catch(() => [])
  const removed: string[] = []
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    if (!name.startsWith(SNAPSHOT_ARCHIVE_PREFIX)) continue
    try {
      const { mtimeMs } = await stat(join(stateDir, name))
      if (Date.now() - mtimeMs <= ARCHIVES_STAY_MS) continue
      await rm(join(stateDir, name), { recursive: true, force: true })
      removed.push(name)
      log.info('[SnapshotRotate] removed expired archive', { workspacePath, archive: name })
    } catch (error) {
      // One archive that fails doesn't keep the others from being removed, nor the rotation from
      // going on; it is left out of the result.
      log.warn('[SnapshotRotate] archive cleanup failed', { archive: name, message: messageOf(error) })
    }
  }
  return removed
}

async function chooseArchiveName(stateDir: string): Promise<string> {
  // The day is in UTC: 7 March 2025 gives `archived-snapshots-20250307.git`, then
  // `archived-snapshots-20250307-1.git` if that is taken.
  const day = SNAPSHOT_ARCHIVE_PREFIX + new Date().toISOString().slice(0, 10).replaceAll('-', '')
  for (let number = 0; ; number++) {
    const name = `${day}${number === 0 ? '' : `-${number}`}.git`
    if (!(await pathExists(join(stateDir, name)))) return name
  }
}

/** Counts neither links nor what vanishes meanwhile. */
async function getDirSizeBytes(folder: string): Promise<number> {
  let total = 0
  // A folder that can't be read adds 0, so the total can be too low but the walk doesn't fail.
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) total += await getDirSizeBytes(path)
    else if (entry.isFile()) {
      total += await lstat(path).then(
        ({ size }) => size,
        () => 0,
      )
    }
  }
  return total
}
