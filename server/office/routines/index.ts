import { AppError } from '../../base/errors.ts'
import type { Identity } from '../../host/identity/index.ts'

export interface RoutinesNeeds {
  identity: Pick<Identity, 'kavroDb' | 'boundUserFor' | 'buildRuntimeUserContext'>
}

export interface Routines {
  /** For whom the machine works when nobody asks: its employee, or null where it belongs to no organisation. */
  resolveRoutineRunUser(): RunUser | Promise<RunUser>
}

type RunUser = { userContext: object } | null

/** Work that runs by itself. */
export function createRoutines(needs: RoutinesNeeds): Routines {
  return {
    resolveRoutineRunUser() {
      const { kavroDb, boundUserFor, buildRuntimeUserContext } = needs.identity
      const { org_id: orgId, sub } = kavroDb.getBinding() ?? {}
      if (!orgId) return null
      const userContext = buildRuntimeUserContext(boundUserFor({ orgId, sub: sub ?? null }))
      if (userContext) return { userContext }
      // Local credentials must not stand in for the employee.
      throw new AppError('ROUTINE_BOUND_USER_UNAVAILABLE', 'The employee of this machine is not available')
    },
  }
}
