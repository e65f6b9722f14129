import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { WORKSPACE_PLATFORM_STATE_DIR } from '../../base/files/systemPaths.ts'
import { type Change, readChanges } from './changes.ts'
import { HALFWAY, type SnapshotSubject } from './commitSubject.ts'
import { filesChanging, isDiskFull } from './errors.ts'
import { foldersOf, onDisk } from './gitPaths.ts'
import { listSnapshotSteps } from './history.ts'
import { findGitRepos, getRepoStatus, type RepositoryStatus } from './nestedRepositories.ts'
import { putBack } from './putBack.ts'
import { findEntry, resolveCommit } from './readTree.ts'
import type { SnapshotRepository } from './repository.ts'
import { backUp, restoreFileFromSnapshot } from './restoreFile.ts'
import { stageWorkspace } from './staging.ts'
import { commitStaged, type SnapshotCause } from './takeSnapshot.ts'
import { forgetUnfinished, readUnfinished } from './unfinished.ts'

const REMAINING_PATHS_SHOWN = 20

export interface RollbackResult {
  /** False only when files should have changed and none could. */
  rolledBack: boolean
  /** The files are back, and no protection point holds that yet: the next one can't be taken before it. */
  isUnrecorded?: true
  /** Absent when the workspace was in that state already. */
  commitId?: string
  /** The protection point that holds the state before; rolling back to it undoes this. */
  backupRef: string
  /** Some paths still differ from the target. */
  partial: boolean
  /** The first of them. */
  remainingPaths: string[]
  /** The git repositories inside the workspace, which a rollback leaves alone. */
  warnings: RepositoryStatus[]
}

/** Brings all user files of the workspace back to their state at a protection point. A failure has touched none. */
export async function rollbackWorkspaceSnapshot(
  env: Environment,
  repository: SnapshotRepository,
  targetRef: string,
  {
    reason,
    projectName,
    isResumed = false,
    beforeFirstFile,
    ...cause
  }: SnapshotCause & {
    reason?: string | null | undefined
    projectName?: string | undefined
    /** The last moment to refuse. */
    beforeFirstFile?: () => void
    /** Files of both states lie in the workspace. */
    isResumed?: boolean
  } = {},
): Promise<RollbackResult> {
  const target = await resolveCommit(repository, targetRef)
  const { backupRef, leftOut } = await backUp(repository, {
    ...cause,
    reason: isResumed ? HALFWAY : 'pre-rollback backup',
  })
  const changes = await readChanges(repository, backupRef, target)
  const untouched = [...leftOut, ...(await findNewPlaces(repository, target, changes))]
  const { wanted, failures, settle } = await putBack(env, repository, target, changes, {
    projectName,
    ref: targetRef,
    backupRef,
    cause: { ...cause, reason },
    untouched,
    beforeFirstFile(changedSince) {
      // Half of the files are of another state already.
      if (isResumed) return
      beforeFirstFile?.()
      if (changedSince.length > 0) throw filesChanging()
    },
  })
  if (failures.length > 0) {
    env.log.warn(`[Snapshots] ${failures.length} paths could not be rolled back:`, failures.slice(0, 5))
  }

  const warnings = await listRepositories(env, repository.workspacePath)
  const subject = describeRollback(targetRef, { ...cause, reason })
  const recorded = await recordResult(repository, subject, {
    target,
    backupRef,
    expectNested: warnings.length > 0,
    isResumed,
  }).catch((error) => {
    env.log.warn('[Snapshots] a rollback is in no protection point yet:', messageOf(error))
    return null
  })
  if (recorded) await settle()
  const { commitId, remaining } = recorded ?? { remaining: failures }
  return {
    rolledBack: wanted === 0 || failures.length < wanted,
    ...(!recorded && { isUnrecorded: true }),
    ...(commitId && { commitId }),
    backupRef,
    partial: remaining.length > 0,
    remainingPaths: remaining.slice(0, REMAINING_PATHS_SHOWN).map(({ path }) => path.toWellFormed()),
    warnings,
  }
}

const describeRollback = (
  targetRef: string,
  { reason, ...cause }: SnapshotCause & { reason?: string | null | undefined },
): SnapshotSubject => ({ ...cause, type: 'rollback', targetRef, reason: reason || 'rollback' })

async function recordResult(
  repository: SnapshotRepository,
  subject: SnapshotSubject,
  {
    target,
    backupRef,
    expectNested,
    isResumed,
  }: { target: string; backupRef: string; expectNested: boolean; isResumed: boolean },
): Promise<{ commitId: string | undefined; remaining: { path: string }[] }> {
  let staged = await stageWorkspace(repository)
  // Git takes a folder for a repository of its own only once none of the folder's files are in the index.
  if (expectNested) staged = await stageWorkspace(repository)
  // Whoever had asked for it looks for this point.
  const commitId =
    staged.changed || isResumed ? (await commitStaged(repository, staged, subject)).commitId : undefined
  return { commitId, remaining: await readChanges(repository, target, commitId ?? backupRef) }
}

/** What is known of a rollback whose process was killed before it could answer. */
export interface FoundRollback {
  commitId: string
  /** As the files were before it. */
  backupRef: string
}

/** Null for one that has touched nothing. `headBefore` was the newest point when it began. */
export async function findRollback(
  repository: SnapshotRepository,
  { targetRef, headBefore }: { targetRef: string; headBefore: string | null },
): Promise<FoundRollback | null> {
  const steps = await listSnapshotSteps(repository)
  const end = steps.findIndex(({ commitId }) => commitId === headBefore)
  const since = end === -1 ? steps : steps.slice(0, end + 1)
  const place = since.findIndex(({ rolledBackTo }) => rolledBackTo === targetRef)
  const backup = place === -1 ? null : since.slice(place + 1).find(({ isHalfway }) => !isHalfway)
  return backup ? { commitId: since[place]!.commitId, backupRef: backup.commitId } : null
}

/**
 * Ends what a killed server or a full disk has left, so that the files are all of one state again, and a protection
 * point says so; true if there was. Fails where the next point would come too early.
 */
export async function finishRollback(env: Environment, repository: SnapshotRepository): Promise<boolean> {
  const { stateDir, workspacePath } = repository
  const unfinished = await readUnfinished(stateDir)
  if (!unfinished) return false
  const { ref, path, backupRef, cause, projectName, areFilesInPlace } = unfinished
  const [newest] = path ? [] : await listSnapshotSteps(repository)
  const isRecorded = backupRef && newest?.rolledBackTo === ref && newest.commitId !== backupRef
  // Nothing but the note was left to do. Another such point would hide what the files were like before.
  if (isRecorded || (path && areFilesInPlace)) {
    await forgetUnfinished(stateDir)
    return false
  }
  if (areFilesInPlace) {
    const before = backupRef ?? ref
    const options = { target: before, backupRef: before, expectNested: true, isResumed: true }
    await recordResult(repository, describeRollback(ref, cause), options)
    await forgetUnfinished(stateDir)
    return true
  }
  const options = { ...cause, projectName: projectName ?? undefined }
  try {
    if (path) await restoreFileFromSnapshot(env, repository, ref, path, options)
    else await rollbackWorkspaceSnapshot(env, repository, ref, { ...options, isResumed: true })
    env.log.warn('[Snapshots] put back what a rollback had been cut off from:', workspacePath, ref)
  } catch (error) {
    const message = '[Snapshots] a rollback was cut off, and files of two states lie in the workspace:'
    env.log.error(message, workspacePath, ref, messageOf(error))
    // With room on the disk it can still be done; otherwise it must not stand in the way of every later point.
    if (isDiskFull(error)) throw error
    await forgetUnfinished(stateDir)
  }
  // Only its point can be missing now.
  await finishRollback(env, repository)
  return true
}

/**
 * Finds folders that the target doesn't have and that have become repositories since. Git still records their files
 * one by one, but once these were gone it would see nothing but a repository, into which none could be put back. What
 * has become a workspace of its own is no longer this one's to remove.
 */
async function findNewPlaces(
  repository: SnapshotRepository,
  target: string,
  changes: Change[],
): Promise<string[]> {
  const found: string[] = []
  for (const folder of foldersOf(changes.map(({ path }) => path))) {
    const ownState = onDisk(repository.workspacePath, `${folder}/${WORKSPACE_PLATFORM_STATE_DIR}`)
    if (!(await pathExists(ownState)) && !(await isRepository(repository, folder))) continue
    if ((await findEntry(repository, target, folder))?.type !== 'tree') found.push(folder)
  }
  return found
}

/** In git's own eyes: what is called `.git` can also be a remnant of one. */
async function isRepository(repository: SnapshotRepository, folder: string): Promise<boolean> {
  const inside = `${folder}/.git`
  if (!(await pathExists(onDisk(repository.workspacePath, inside)))) return false
  return repository
    .read(['rev-parse', '--resolve-git-dir', `./${inside}`], { folder: repository.workspacePath })
    .then(
      () => true,
      () => false,
    )
}

async function listRepositories(env: Environment, workspacePath: string): Promise<RepositoryStatus[]> {
  const warnings: RepositoryStatus[] = []
  for (const folder of await findGitRepos(workspacePath)) warnings.push(await getRepoStatus(env, folder))
  return warnings
}
