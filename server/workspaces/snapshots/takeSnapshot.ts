import type { Added } from './addEverything.ts'
import { renewCaptureContext, writeCaptureContext } from './captureContext.ts'
import { buildCommitEnv, buildCommitMessage, type SnapshotSubject } from './commitSubject.ts'
import type { SnapshotHead, SnapshotRepository } from './repository.ts'
import { lookForChanges, type StagedWorkspace, stageWorkspace } from './staging.ts'

/** Who or what asked for a protection point. */
export interface SnapshotCause {
  actor?: string | null | undefined
  sessionId?: string | null | undefined
  runId?: string | null | undefined
  origin?: string | null | undefined
}

export interface TakeSnapshotOptions extends SnapshotCause {
  reason?: string | null | undefined
  /** Makes a point also when nothing has changed since the last one. */
  allowEmpty?: boolean | undefined
  /** Makes the very first point also of an empty workspace, so that there is something to go back to. */
  allowFirst?: boolean | undefined
  captureContext?: { delivery?: unknown } | undefined
  /** How long large files are waited for; until they are read, unless it is given. */
  patienceMs?: number | undefined
}

export type SnapshotResult =
  | { committed: true; commitId: string; message: string }
  | { committed: false; reason: 'no_changes'; headCommit: string | null }

/** With the large files that the point doesn't hold. */
export type TakenSnapshot = SnapshotResult & Pick<Added, 'unread' | 'unreadable'>

/** Keeps the state of all user files of the workspace as a protection point. */
export async function createWorkspaceSnapshot(
  repository: SnapshotRepository,
  { allowEmpty, allowFirst, captureContext, patienceMs, ...cause }: TakeSnapshotOptions = {},
): Promise<TakenSnapshot> {
  async function unchanged(head: SnapshotHead | null, unreadable: string[] = []): Promise<TakenSnapshot> {
    if (head && captureContext) {
      await renewCaptureContext(repository.stateDir, head.commit, captureContext.delivery)
    }
    const headCommit = head?.commit ?? null
    return { committed: false, reason: 'no_changes', headCommit, unread: [], unreadable }
  }
  const look = allowEmpty ? null : await lookForChanges(repository)
  if (look && 'unchanged' in look) return unchanged(look.unchanged)
  const staged = await stageWorkspace(repository, { changed: look?.changed, patienceMs })
  const { head, changed, unread, unreadable } = staged
  // Whoever goes back has to know of a file that isn't in the point: it must not count as new.
  const isWanted = changed || allowEmpty || (allowFirst && !head) || unread.length > 0
  if (!isWanted) return unchanged(head, unreadable)
  const subject = {
    ...cause,
    type: 'snapshot',
    reason: cause.reason || 'snapshot',
    origin: cause.origin || 'manual',
  }
  const commit = await commitStaged(repository, staged, subject, captureContext?.delivery)
  return { committed: true, ...commit, unread, unreadable }
}

/**
 * Writes the contents of the whole workspace ahead of the first protection point; nothing is committed. Large files
 * are read on when it has ended.
 */
export async function warmWorkspaceSnapshotRepo(
  repository: SnapshotRepository,
): Promise<{ workspacePath: string; repoDir: string }> {
  await stageWorkspace(repository, { patienceMs: 0 })
  const { workspacePath, repoDir } = repository
  return { workspacePath, repoDir }
}

/**
 * Commits what was staged. The head moves only from where it stood when the workspace was read, so that no
 * other point can be lost.
 */
export async function commitStaged(
  repository: SnapshotRepository,
  { tree, head, ignoredPaths }: StagedWorkspace,
  subject: SnapshotSubject,
  delivery: unknown = null,
): Promise<{ commitId: string; message: string }> {
  const actor = subject.actor || 'system'
  const message = buildCommitMessage({ ...subject, actor, time: new Date().toISOString() })
  const parent = head ? ['-p', head.commit] : []
  const options = { variables: buildCommitEnv(actor), input: `${message}\n` }
  const commitId = (await repository.write(['commit-tree', tree, ...parent], options)).trim()
  // Before anybody can find the point: one without it would speak for no delivery, and be the last for as long as
  // nothing changes.
  await writeCaptureContext(repository.stateDir, { ref: commitId, ignoredPaths, delivery })
  await repository.write(['update-ref', 'HEAD', commitId, head?.commit ?? ''])
  repository.memory.head = { commit: commitId, tree }
  return { commitId, message }
}
