import { recordOf } from '../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Variables } from '../../base/processes/processes.ts'
import type { ModelsNeeds } from './index.ts'
import { Degradation } from './stoppableCall.ts'

export const BOUND_USER_UNAVAILABLE_REASON = 'bound-user-unavailable'
const MEMBER_REFUSED_REASON = 'member-refused'

/** The run user context of the person for whom a model is called; beyond who it is, only the settings look inside. */
export type CallUser = object

export type ResolveRunUser = () => MaybeLater<{ userContext: CallUser } | null>
type MaybeLater<T> = T | Promise<T>

/** Whose provider a call uses, or which ready environment in place of it. */
export interface CallIdentity {
  user?: CallUser | null | undefined
  /** The `ANTHROPIC_*` variables to use as they are, even if there are none: nothing is looked up then. */
  envOverride?: Variables | null | undefined
  resolveRunUser?: ResolveRunUser | undefined
}

/**
 * The person behind a call. Without a user it is the employee to whom the machine is bound; when that
 * employee has no account here, nobody else's provider may stand in.
 */
export async function resolveOneShotUser(
  user: CallUser | null | undefined,
  { resolveRunUser, log }: { resolveRunUser: ResolveRunUser; log?: Pick<Log, 'info'> },
): Promise<{ user: CallUser | null; unavailable: boolean }> {
  if (user) return { user, unavailable: false }
  try {
    const bound = await resolveRunUser()
    return { user: bound?.userContext ?? null, unavailable: false }
  } catch (error) {
    if (codeOf(error) === 'ROUTINE_BOUND_USER_UNAVAILABLE') return { user: null, unavailable: true }
    log?.info('[Models] The bound employee is not known yet, local settings apply:', messageOf(error))
    return { user: null, unavailable: false }
  }
}

/** The agent environment that tells where a call goes, with which key and under which model names. */
export async function resolveCallEnvironment(
  identity: CallIdentity,
  needs: ModelsNeeds,
  log: Pick<Log, 'info'>,
): Promise<Variables> {
  if (identity.envOverride) return identity.envOverride
  const resolveRunUser = identity.resolveRunUser ?? (() => needs.routines.resolveRoutineRunUser())
  const { user, unavailable } = await resolveOneShotUser(identity.user, { resolveRunUser, log })
  if (unavailable) throw new Degradation(BOUND_USER_UNAVAILABLE_REASON)
  // Nobody has to sign in for such a call, which is where the organisation would turn them away.
  const { userId, id = userId } = recordOf(user)
  if (typeof id === 'number' && (await needs.cloud.isMemberRefused(id))) {
    throw new Degradation(MEMBER_REFUSED_REASON)
  }
  return (await needs.settings.resolveAiConfig(user)).env
}
