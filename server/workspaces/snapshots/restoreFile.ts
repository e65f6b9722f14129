import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { ABSENT, isNestedRepository, readChanges } from './changes.ts'
import { restoreFailed } from './errors.ts'
import { putBack } from './putBack.ts'
import { findEntry, resolveCommit } from './readTree.ts'
import type { SnapshotRepository } from './repository.ts'
import { type StagedWorkspace, stageWorkspace } from './staging.ts'
import { commitStaged, type SnapshotCause } from './takeSnapshot.ts'
import { assertSnapshotPathIsUserOwned, toGitPath } from './workspacePaths.ts'

interface RestoreBasis {
  /** The file was absent at the protection point and is gone now. */
  removed: boolean
  /** The protection point that holds the state before. */
  backupRef: string
  path: string
}

/** Without a commit the file is back all the same: the next protection point holds it. */
export type RestoreResult = RestoreBasis &
  ({ restored: true; commitId?: string; message?: string } | { restored: false; reason: 'no_changes' })

/** Puts one file back as it was at a protection point; one that it didn't have is removed. */
export async function restoreFileFromSnapshot(
  env: Pick<Environment, 'closing' | 'log'>,
  repository: SnapshotRepository,
  ref: string,
  filePath: unknown,
  { projectName, ...cause }: SnapshotCause & { projectName?: string | undefined } = {},
): Promise<RestoreResult> {
  const path = toGitPath(repository.workspacePath, filePath)
  await assertSnapshotPathIsUserOwned(repository, path)
  const target = await resolveCommit(repository, ref)
  const { backupRef } = await backUp(repository, { ...cause, reason: 'pre-restore backup' })

  const entry = await findEntry(repository, target, path)
  let changes = await readChanges(repository, backupRef, target, path)
  // Of a folder the files come back; what was added since stays.
  if (entry?.type === 'tree') changes = changes.filter(({ after }) => after !== ABSENT)
  const look = () => lstat(join(repository.workspacePath, path)).catch(() => null)
  const isChanged = changes.some((change) => !isNestedRepository(change))
  if (isChanged && entry?.type !== 'tree' && (await look())?.isDirectory()) {
    throw restoreFailed(path, 'it is a folder now')
  }
  const work = { projectName, ref, path, cause }
  const { failures, settle } = await putBack(env, repository, target, changes, work)
  await settle()
  const [failure] = failures
  if (failure) throw restoreFailed(failure.path, failure.reason)

  const basis = { removed: !entry && !(await look()), backupRef, path }
  try {
    const staged = await stageWorkspace(repository)
    if (!staged.changed) return { restored: false, reason: 'no_changes', ...basis }
    const subject = { ...cause, type: 'restore-file', targetRef: ref, reason: path }
    return { restored: true, ...basis, ...(await commitStaged(repository, staged, subject)) }
  } catch (error) {
    env.log.warn('[Snapshots] a restored file is in no protection point yet:', messageOf(error))
    return { restored: true, ...basis }
  }
}

/** Makes a protection point of whatever isn't in one yet. Needs a repository that has at least one. */
export async function backUp(
  repository: SnapshotRepository,
  cause: SnapshotCause & { reason: string },
): Promise<{ backupRef: string; leftOut: StagedWorkspace['leftOut'] }> {
  const staged = await stageWorkspace(repository, { thorough: true })
  const { leftOut } = staged
  if (!staged.changed && staged.head) return { backupRef: staged.head.commit, leftOut }
  const subject = { ...cause, type: 'snapshot', origin: 'pre-rollback' }
  return { backupRef: (await commitStaged(repository, staged, subject)).commitId, leftOut }
}
