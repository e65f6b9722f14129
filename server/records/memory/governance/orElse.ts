import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'

/** Does what only follows the work of others. When it fails, they go on without it, and the log has a warning. */
export type OrElse = <T>(nothing: T, warning: string, work: () => T) => T

export const createOrElse =
  (log: Log): OrElse =>
  (nothing, warning, work) => {
    try {
      return work()
    } catch (error) {
      log.warn(`[MemoryGovernance] ${warning}:`, messageOf(error))
      return nothing
    }
  }
