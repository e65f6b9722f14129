import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { changeProtected } from '../../base/files/changeProtected.ts'
import { type IsUntouched, rememberFiles } from '../../base/files/rememberFiles.ts'
import type { Snapshots } from '../snapshots/index.ts'
import type { ItemPlace } from './findItem.ts'
import type { IsSecured } from './uploads/documents.ts'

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

/**
 * The same for what removes or replaces the items: what somebody saves there until it does is in a point, too. Without a
 * point nothing holds it up.
 */
export type ChangeProtected = (
  request: { projectName: string; actor: string; reason: string; items: readonly Item[] },
  change: (isUntouched: IsUntouched, point: object) => Promise<boolean>,
) => Promise<object | { error: string }>

type Item = Pick<ItemPlace, 'path' | 'relativePath'>

export function createChangeProtected(createAutoSnapshot: CreateAutoSnapshot): ChangeProtected {
  return ({ projectName, actor, reason, items }, change) => {
    const relativePaths = items.map(({ relativePath }) => relativePath)
    return changeProtected(
      items.map(({ path }) => path),
      () => createAutoSnapshot(projectName, actor, reason, relativePaths),
      (isUntouched, point) => change('error' in point ? () => true : isUntouched, point),
    )
  }
}

/** Of items that are ignored, and of all when no point can be taken, the answer says that they are not secured. */
export type SecureItems = (request: {
  projectName: string
  workspacePath: string
  actor: string
  reason: string
  items: readonly string[]
}) => Promise<IsSecured>

export function createSecureItems(env: Environment, needs: ProtectionPointNeeds): SecureItems {
  return async ({ projectName, workspacePath, actor, reason, items }) => {
    const { snapshots } = needs
    try {
      const isUntouched = await rememberFiles(items.map((item) => join(workspacePath, item)))
      const point = await snapshots.createSnapshot(projectName, { actor, reason, items, origin: 'file-api' })
      const ref = point.committed ? point.commitId : point.headCommit
      const options = { snapshotStateDir: env.paths.getProjectStateDir(projectName) }
      const held = ref ? await snapshots.listSnapshotTree(workspacePath, ref, null, options) : []
      const paths = new Set(held.map(({ path }) => path))
      return (item) => paths.has(item) && isUntouched(join(workspacePath, item))
    } catch (error) {
      env.log.error('Auto snapshot failed:', projectName, reason, messageOf(error))
      return () => false
    }
  }
}
