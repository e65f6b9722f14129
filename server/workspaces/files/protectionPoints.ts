import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Snapshots } from '../snapshots/index.ts'

export interface ProtectionPointNeeds {
  snapshots: Pick<Snapshots, 'createSnapshot'>
}

/**
 * Takes a protection point before something is changed for good. A failure doesn't stand in the way of what
 * the user wants: it is part of the answer.
 */
export type CreateAutoSnapshot = (
  projectName: string,
  actor: string,
  reason: string,
) => Promise<object | { error: string }>

export function createAutoSnapshots(env: Environment, needs: ProtectionPointNeeds): CreateAutoSnapshot {
  return async (projectName, actor, reason) => {
    try {
      return await needs.snapshots.createSnapshot(projectName, { actor, reason, origin: 'file-api' })
    } catch (error) {
      env.log.error('Auto snapshot failed:', projectName, reason, messageOf(error))
      return { error: messageOf(error) }
    }
  }
}
