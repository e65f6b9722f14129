import { stringOf } from '../../../base/data/jsonValues.ts'
import type { Employees } from '../../employees/index.ts'
import type { WorkStore } from '../store/index.ts'
import { EMPLOYEE_AWAY, WORKSPACE_AWAY, type Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import { buildAwayBlocker, isAway, waitExpiresAt } from './blockers.ts'
import type { NextAttempts } from './nextAttempts.ts'
import type { WorkRuns } from './workRuns.ts'

export interface AwayWorkspacesNeeds {
  employees: Pick<Employees, 'listEmployees'>
}

/**
 * Works whose workspace is off the list: somebody has archived it, or its disk is away. Their user is told, and they go
 * on where they were as soon as it is back, and their employee in it: to archive a workspace sends its employees away.
 */
export interface AwayWorkspaces {
  /** For a work of which nothing runs. Null when its user knows already. */
  hold(work: Work): Promise<'held' | 'skip' | null>
  /** Null for a work that waits for something else. */
  release(work: Work): Promise<'released' | 'queued' | 'held' | 'skip' | null>
  hasExecutorRetired(work: Work): Promise<boolean>
  /** For whoever tells the user at once what comes of what they have brought. */
  supply: NextAttempts['supply']
}

/** Whether somebody is there who may do the work. */
export async function isExecutorThere(
  { employees }: AwayWorkspacesNeeds,
  { target: { executor, projectName } }: Pick<Work, 'target'>,
): Promise<boolean> {
  if (executor.kind === 'workspace') return true
  const staff = await employees.listEmployees({ workspaceId: projectName })
  return staff.some(({ id }) => id === executor.employeeId)
}

/** Whether its employee has retired: nobody can send the employee back. */
async function hasExecutorRetired(
  { employees }: AwayWorkspacesNeeds,
  { target: { executor } }: Pick<Work, 'target'>,
): Promise<boolean> {
  if (executor.kind === 'workspace') return false
  const everybody = await employees.listEmployees({ includeRetired: true })
  return everybody.some(({ id, status }) => id === executor.employeeId && status === 'retired')
}

export function createAwayWorkspaces(
  needs: AwayWorkspacesNeeds,
  {
    store,
    runs,
    ends,
    nextAttempts,
  }: { store: WorkStore; runs: Pick<WorkRuns, 'openRuns'>; ends: AttemptEnds; nextAttempts: NextAttempts },
): AwayWorkspaces {
  const away: AwayWorkspaces = {
    hasExecutorRetired: (work) => hasExecutorRetired(needs, work),

    async hold(work) {
      const { workId } = work
      const lacks = (await isExecutorThere(needs, work)) ? 'workspace' : 'both'
      const open = store.getOpenBlocker(workId)
      if (open?.reason.code === WORKSPACE_AWAY) return null
      const previous = store.listBlockers(workId).at(-1) ?? null
      const instead = open && (isAway(open) ? stringOf(open.reason.instead) : open.blockerId)
      const blocker = buildAwayBlocker({ lacks, previous, instead })
      const wait = { blocker, expiresAt: waitExpiresAt() }
      const isWaiting = work.phase === 'waiting_input'
      const isHeld = await (isWaiting ? ends.waitInstead(work, wait) : ends.waitAgain(work, wait))
      return isHeld ? 'held' : 'skip'
    },

    async release(work) {
      const { workId } = work
      if (!isHeldIn(workId)) return null
      const isComplete = await isExecutorThere(needs, work)
      const open = isHeldIn(workId)
      if (!open) return null
      const { code, instead } = open.reason
      if (!isComplete) {
        if (code === EMPLOYEE_AWAY) return 'skip'
        const blocker = buildAwayBlocker({ lacks: 'employee', previous: open, instead: stringOf(instead) })
        return (await ends.waitInstead(work, { blocker, expiresAt: waitExpiresAt() })) ? 'held' : 'skip'
      }
      const before = store.listBlockers(workId).find(({ blockerId }) => blockerId === instead)
      if (!before) return nextAttempts.beginOwed(workId)
      const isBack = await ends.waitInstead(work, { blocker: before, expiresAt: waitExpiresAt() })
      return isBack ? 'released' : 'skip'
    },

    async supply(supplement, trigger) {
      const supplied = await nextAttempts.supply(supplement, trigger)
      const { work, queued } = supplied
      if (!queued || (await runs.openRuns(work.target.projectName))) return supplied
      await away.hold(work)
      const present = store.getWorkForHost(work.workId)!
      return present.phase === 'waiting_input' ? { ...supplied, work: present, queued: null } : supplied
    },
  }
  return away

  function isHeldIn(workId: string) {
    const open = store.getOpenBlocker(workId)
    return open && isAway(open) ? open : null
  }
}
