import type { Routine, RoutineOutput } from '../../../../contracts/routines/routine.ts'
import type { Routines } from '../../../office/routines/index.ts'

export interface TrialRunsNeeds {
  routines: Pick<Routines, 'resolveRoutineApprovalPreset'>
}

const USUAL_TRIALS = 3

/** How many mails of a definition a person has to send before the next goes by itself. */
export type ResolveTrialRuns = (task: Partial<Routine>, output: RoutineOutput) => number

export function createResolveTrialRuns(needs: TrialRunsNeeds): ResolveTrialRuns {
  return ({ execution }, { trialRuns }) => {
    if (Number.isInteger(trialRuns) && trialRuns! > 0) return trialRuns!
    const isTrusted =
      needs.routines.resolveRoutineApprovalPreset(execution ? { execution } : null) === 'full_access'
    return trialRuns === 0 && isTrusted ? 0 : USUAL_TRIALS
  }
}
