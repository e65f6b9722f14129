import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isOfAnotherUser } from '../../base/installation/multiUserMode.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { WorkStore } from './store/index.ts'

/**
 * Routines and their runs are the workspace's. A delegated work is its user's alone, wherever it is carried out: to
 * anybody else its runs don't exist.
 */
export type IsOthersRun = (run: { id: string; trigger_type: string }, userId: UserId) => boolean

export function createIsOthersRun(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  { findOwnerOfRun }: Pick<WorkStore, 'findOwnerOfRun'>,
): IsOthersRun {
  return ({ id, trigger_type: trigger }, userId) => {
    if (trigger !== 'delegated') return false
    try {
      const owner = findOwnerOfRun(id)
      return owner !== null && isOfAnotherUser(variables, owner, userId)
    } catch (error) {
      log.warn('[ContinuousWork] Nobody can tell whose a run is:', id, messageOf(error))
      return true
    }
  }
}
