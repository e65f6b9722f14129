import type { Routine } from '../../../contracts/routines/routine.ts'
import {
  type ApprovalPreset,
  normalizeApprovalPreset,
} from '../../agent/permissions/approval/approvalPresets.ts'
import type { Environment } from '../../base/environment.ts'

/** How far a routine is trusted: whether it waits for a yes at its time, and what it may do then. */
export interface RoutineTrust {
  /** The routine's own, else the deployment's, else full access: nobody is there whom a run could ask. */
  resolveRoutineApprovalPreset(task?: Pick<Routine, 'execution'> | null): ApprovalPreset
  /** Whether it only runs when somebody starts it. */
  isManualTrust(task: Pick<Routine, 'execution'>): boolean
}

export function createRoutineTrust({ variables }: Pick<Environment, 'variables'>): RoutineTrust {
  const resolveRoutineApprovalPreset: RoutineTrust['resolveRoutineApprovalPreset'] = (task) =>
    normalizeApprovalPreset(
      task?.execution?.approvalPreset,
      normalizeApprovalPreset(variables.TASK_APPROVAL_PRESET, 'full_access'),
    )
  return {
    resolveRoutineApprovalPreset,
    isManualTrust: (task) => resolveRoutineApprovalPreset(task) === 'ask',
  }
}
