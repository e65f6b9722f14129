import { AppError } from '../../base/errors.ts'
import type { Snapshots } from '../../workspaces/snapshots/index.ts'

export interface DeliveriesNeeds {
  snapshots: Pick<Snapshots, 'rollbackSnapshot'>
}

export interface Deliveries {
  /** Rolls a workspace back, with what was delivered from it since; a conflict takes nothing back for good. */
  undoRunWithDeliveries(request: {
    projectName: string
    targetRef: string
    actor: string
    runId?: string
  }): Promise<{ conflict?: boolean; reason?: string; [field: string]: unknown }>
}

/** What runs hand over to people. So far only files are taken back. */
export function createDeliveries(needs: DeliveriesNeeds): Deliveries {
  return {
    async undoRunWithDeliveries({ projectName, targetRef, actor, runId }) {
      // The deliveries of a run could not be taken back.
      if (runId !== undefined) {
        throw new AppError('NOT_AVAILABLE', 'Undoing a run is not available in this version', {
          statusCode: 501,
        })
      }
      return { ...(await needs.snapshots.rollbackSnapshot(projectName, targetRef, { actor })) }
    },
  }
}
