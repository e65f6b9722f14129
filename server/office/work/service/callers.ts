import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Routines } from '../../routines/index.ts'
import type { Work, WorkScope, WorkStore } from '../store/index.ts'
import type { WorkContext } from './context.ts'

export interface CallersNeeds {
  identity: Pick<Identity, 'currentEpoch' | 'isOwner'>
  routines: Pick<Routines, 'isRoutineHostingAvailable'>
}

/** From which message of which conversation a work comes. */
export interface WorkOrigin {
  workspaceId: string
  conversationId: string
  requestRef: string
}

/** Who may do what with delegated works. Each check answers what it has found out, or refuses. */
export interface Callers {
  requireScope(ctx: WorkContext): WorkScope
  /** Only from the host: a model can't name the message that it answers. */
  requireOrigin(ctx: WorkContext): WorkOrigin
  /** Somebody has to be there who wants it. */
  requireInteractive(ctx: WorkContext): void
  /** Works are only done where the server is always on, and for the member to whom it belongs. */
  requireHosting(ctx: WorkContext): void
  /** Colleagues may still be signed in here, but nothing is ever carried out as them. */
  isMember(ctx: WorkContext): boolean
  /** For whoever sees nothing but their own works. */
  requireWork(ctx: WorkContext, workId: string): { work: Work; scope: WorkScope }
  /** From a conversation in which a job is taken over, only the works of that conversation can be reached. */
  requireTakeoverBound(ctx: WorkContext, scope: WorkScope, work: Work): void
}

const unbound = (message: string) => new WorkError('WORK_BINDING_FAILED', message)
const MOST_BOUND_WORKS = 50

export function createCallers(needs: CallersNeeds, store: WorkStore): Callers {
  const requireScope: Callers['requireScope'] = ({ userId }) => {
    const epoch = needs.identity.currentEpoch()
    if (!epoch) throw unbound('工作台尚未绑定组织身份，暂时不能委托工作')
    const ownerUserId = String(userId ?? '').trim()
    if (!ownerUserId) throw unbound('缺少可信的用户身份')
    return { localEpoch: epoch.localEpoch, ownerUserId }
  }

  const isMember: Callers['isMember'] = ({ userId }) => needs.identity.isOwner({ id: Number(userId) })

  return {
    requireScope,

    requireOrigin({ projectName, sessionId, clientRequestId }) {
      if (!sessionId || isTemporarySessionId(sessionId)) throw unbound('会话还没建立好，请稍后再交代一次')
      if (!clientRequestId) throw unbound('这条消息缺少请求标识，无法保证不重复受理')
      if (!projectName) throw unbound('无法确定来源会话所在的空间')
      return { workspaceId: projectName, conversationId: sessionId, requestRef: clientRequestId }
    },

    requireInteractive({ proactive, untrusted }) {
      if (!proactive && !untrusted) return
      throw new WorkError(
        'WORK_PERMISSION_REQUIRED',
        '交代、改动和停止工作要用户本人在会话里说；后台运行和外部通道不能代办',
      )
    },

    requireHosting(ctx) {
      if (!needs.routines.isRoutineHostingAvailable()) {
        throw new WorkError(
          'WORK_HOSTING_UNAVAILABLE',
          '委托工作只在云端工作台运行，本机版不执行；可以到云端工作台里交代',
        )
      }
      requireScope(ctx)
      if (!isMember(ctx)) {
        throw unbound('这台工作台属于另一位同事，这里只执行那位同事交代的工作；请到你自己的工作台里交代')
      }
    },
    isMember,

    requireWork(ctx, workId) {
      const scope = requireScope(ctx)
      const work = store.getWork(scope, workId)
      if (!work) throw new WorkError('WORK_NOT_FOUND', '找不到这件工作', { workId })
      return { work, scope }
    },

    requireTakeoverBound({ takeover }, scope, { workId }) {
      if (!takeover) return
      const { conversationId } = takeover.scope
      const bound = store.listSessionBoundWorks(scope, [conversationId], { limit: MOST_BOUND_WORKS })
      if (bound.some((work) => work.workId === workId)) return
      throw new WorkError('WORK_NOT_FOUND', '发起接活的会话里没有这件工作', { workId })
    },
  }
}
