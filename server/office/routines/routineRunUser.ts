import { AppError } from '../../base/errors.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Identity, RuntimeUserContext } from '../../host/identity/index.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Cloud } from '../../outside/cloud/index.ts'

export interface RoutineRunUserNeeds {
  cloud: Pick<Cloud, 'isMemberRefused'>
  identity: Pick<Identity, 'boundUserFor' | 'buildRuntimeUserContext' | 'isOwner' | 'resolveBoundIdentity'>
  settings: Pick<Settings, 'ensureAgentRuntimeConfigured'>
}

/** As whom something works by itself. Null where no organisation is: the local settings apply, and user "default". */
export type RunUser = { userId: number | null; userContext: RuntimeUserContext } | null

export interface RoutineRunUser {
  /** On a machine that belongs to an organisation, local credentials must not stand in for its employee. */
  resolveRoutineRunUser(): RunUser
  /** Fails, in words for the user, when no run could start. */
  prepareRoutineRunUser(): Promise<RunUser>
  /** Colleagues may still be signed in, but what they set going would have the member's mailbox and rights. */
  assertRunsFor(userId: UserId): void
}

const UNAVAILABLE =
  '这台工作台已绑定组织，但还没找到绑定员工的登录身份，例行工作暂时无法使用企业 AI 服务。请先用绑定的账号登录一次工作台，再重新运行。'
const REFUSED =
  '企业云已不再接受这台工作台绑定的员工账号或它的登记，例行工作和交办的工作不能继续使用企业 AI 服务。请重新登录一次工作台，再重新运行；登录不了的话，请联系管理员。'

const OF_ANOTHER = '这台工作台属于另一位同事，例行工作以那位同事的身份运行，只能由那位同事安排。'

const unavailable = (code: string, clientMessage: string) =>
  Object.assign(new AppError(code, code), { clientMessage })

export function createRoutineRunUser(needs: RoutineRunUserNeeds): RoutineRunUser {
  function resolveRoutineRunUser(): RunUser {
    const { resolveBoundIdentity, boundUserFor, buildRuntimeUserContext } = needs.identity
    const identity = resolveBoundIdentity()
    if (!identity) return null
    const userContext = buildRuntimeUserContext(boundUserFor(identity))
    if (userContext) return { userId: userContext.id, userContext }
    throw unavailable('ROUTINE_BOUND_USER_UNAVAILABLE', UNAVAILABLE)
  }

  return {
    resolveRoutineRunUser,
    assertRunsFor(userId) {
      const { resolveBoundIdentity, isOwner } = needs.identity
      if (!resolveBoundIdentity() || isOwner({ id: Number(userId) })) return
      throw new AppError('ROUTINE_OF_ANOTHER', OF_ANOTHER, { statusCode: 403 })
    },
    async prepareRoutineRunUser() {
      const { userId } = resolveRoutineRunUser() ?? {}
      // Nobody has to sign in for it, which is where the organisation would turn them away.
      if (userId && (await needs.cloud.isMemberRefused(userId))) {
        throw unavailable('ROUTINE_BOUND_USER_REFUSED', REFUSED)
      }
      // Meanwhile the installation may have changed hands.
      const user = resolveRoutineRunUser()
      await needs.settings.ensureAgentRuntimeConfigured(user?.userContext ?? null)
      return user
    },
  }
}
