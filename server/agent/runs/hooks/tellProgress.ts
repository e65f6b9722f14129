import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ProgressRuntime } from '../../progress/index.ts'
import type { SessionTurnRef } from '../request/sessionTurnRef.ts'

/**
 * Tells the progress of the turn that runs now. Null when there is none, or when it fails: that costs neither the
 * tool call nor the turn.
 */
export type TellProgress = <Result>(
  turn: Pick<SessionTurnRef, 'progressRuntime'>,
  what: 'pre' | 'post' | 'event',
  tell: (progress: ProgressRuntime) => Result,
) => Result | null

export const createTellProgress =
  (log: Log): TellProgress =>
  ({ progressRuntime }, what, tell) => {
    try {
      return progressRuntime && tell(progressRuntime)
    } catch (error) {
      log.warn(`[TaskProgress] ${what} hook degraded:`, messageOf(error))
      return null
    }
  }
