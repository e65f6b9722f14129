import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Snapshots } from '../snapshots/index.ts'

export interface ProtectionPointNeeds {
  snapshots: Pick<Snapshots, 'createSnapshot' | 'listSnapshotTree'>
}

/**
 * Takes a protection point before something is changed for good. A failure doesn't stand in the way of what
 * the user wants: it is part of the answer. Of large files, which take their time, only those that are to be changed
 * are waited for, given by their way from the workspace folder; without any, all.
 */
export type CreateAutoSnapshot = (
  projectName: string,
  actor: string,
  reason: string,
  items?: readonly string[],
) => Promise<object | { error: string }>

export function createAutoSnapshots(env: Environment, needs: ProtectionPointNeeds): CreateAutoSnapshot {
  return async (projectName, actor, reason, items) => {
    try {
      return await needs.snapshots.createSnapshot(projectName, { actor, reason, items, origin: 'file-api' })
    } catch (error) {
      env.log.error('Auto snapshot failed:', projectName, reason, messageOf(error))
      return { error: messageOf(error) }
    }
  }
}

/** Answers which of the items a new protection point holds: none that are ignored, and none when it can't be taken. */
export type SecureItems = (request: {
  projectName: string
  workspacePath: string
  actor: string
  reason: string
  items: readonly string[]
}) => Promise<Set<string>>

export function createSecureItems(env: Environment, needs: ProtectionPointNeeds): SecureItems {
  return async ({ projectName, workspacePath, actor, reason, items }) => {
    const { snapshots } = needs
    try {
      const point = await snapshots.createSnapshot(projectName, { actor, reason, items, origin: 'file-api' })
      const ref = point.committed ? point.commitId : point.headCommit
      const options = { snapshotStateDir: env.paths.getProjectStateDir(projectName) }
      const held = ref ? await snapshots.listSnapshotTree(workspacePath, ref, null, options) : []
      return new Set(held.map(({ path }) => path)).intersection(new Set(items))
    } catch (error) {
      env.log.error('Auto snapshot failed:', projectName, reason, messageOf(error))
      return new Set()
    }
  }
}
