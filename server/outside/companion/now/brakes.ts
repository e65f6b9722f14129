/*
 * Carries out one brake on one item and answers with a sentence for its owner. apply lets
 * isStopped choose the way by the item's kind and the action: a work goes to the work service, a
 * decision or turn to its conversations. The answer says that it stopped if that was confirmed; a
 * refusal and an error both end in the same failure line.
 */
import type { Brake } from '../../../../contracts/body/bodyProtocol.ts'
import type { DisplayStatus } from '../../../../contracts/work/displayStatus.ts'
import { listOf, stringOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Chat } from '../../../host/socket/index.ts'
import type { Work } from '../../../office/work/index.ts'
import type { ItemFact } from '../items/itemFact.ts'
import { clipTitle } from './lines.ts'

/** Stops from afar what an item stands for, in the same way as its owner would on the page. */
export interface Brakes {
  /** With the sentence that its owner gets. Never fails. */
  apply(brake: {
    item: Pick<ItemFact, 'sourceRef' | 'title'> & { kind: string }
    action: Brake
    ownerUserId: string
  }): Promise<{ ok: boolean; line: string }>
}

interface Parts {
  log: Log
  service: Pick<Work['continuousWorkService'], 'cancelWork' | 'pauseWork'>
  stopConversation: ReturnType<Chat['createTouchpointsHost']>['stopConversation']
}

const FAILED = '这次没停成，回到工作台再试一次。'

const LINES: Record<Brake, (title: string) => string> = {
  pause: (title) => `已暂停${title}，回到工作台可以恢复。`,
  cancel: (title) => `已停下${title}。`,
  skip: (title) => `这一期${title}跳过了。`,
}

/** What a work shows once it was obeyed: what is over, or begins only now, goes on as it would have. */
const OBEYED: Record<'cancel' | 'pause', readonly DisplayStatus[]> = {
  pause: ['pausing', 'paused', 'waiting_input'],
  cancel: ['stopping', 'stopped'],
}

export function createBrakes({ log, service, stopConversation }: Parts): Brakes {
  async function isStopped({ item, action, ownerUserId }: Parameters<Brakes['apply']>[0]): Promise<boolean> {
    const { workId, conversationId, conversationIds } = item.sourceRef
    if (item.kind === 'work' && stringOf(workId) && action !== 'skip') {
      // An id of digits goes to the work service as a number, '1' as 1; stopConversation below
      // gets the text as it is.
      const context = { userId: /^\d+$/.test(ownerUserId) ? Number(ownerUserId) : ownerUserId }
      const stop = action === 'pause' ? service.pauseWork : service.cancelWork
      const { displayStatus } = await stop(context, { workId: stringOf(workId) }, { source: 'body_brake' })
      // That the call returned isn't enough: a pause that leaves the work revising, or a cancel
      // that finds it delivered, is answered as failed.
      return OBEYED[action].includes(displayStatus)
    }
    if (!['decision', 'turn'].includes(item.kind) || action !== 'cancel') return false
    // The set merges an id that stands in both fields. With none left nothing is called, and the
    // brake counts as failed.
    const sessionIds = new Set([conversationId, ...listOf(conversationIds)].map(stringOf).filter(Boolean))
    return sessionIds.size > 0 && stopConversation({ userId: ownerUserId, sessionIds: [...sessionIds] })
  }

  return {
    async apply(brake) {
      try {
        // Awaited inside the try, so that a rejected call ends in the catch and apply itself still
        // resolves.
        if (!(await isStopped(brake))) return { ok: false, line: FAILED }
        return { ok: true, line: LINES[brake.action](clipTitle(brake.item.title.trim() || '这件事')) }
      } catch (error) {
        log.warn('[Touchpoints] brake failed', messageOf(error))
        return { ok: false, line: FAILED }
      }
    },
  }
}
