/*
 * Decides to which conversation the results of a work go, and sends again what is held back.
 * Moving a work stores the new place first, then puts held cards and reports back to pending, then
 * writes a notice there; the last two may fail without undoing the move. A retry makes the same
 * change from held to pending without a move. The other two operations close the reminder of an
 * ended work and describe which unfinished works are tied to a conversation.
 */
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { ReportState } from '../../../../contracts/work/reportStates.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase } from '../../../../contracts/work/workPhases.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import { buildLocationNotice, workNoticeMessageId } from '../reports/workNotice.ts'
import type { SessionRole, Work, WorkStore } from '../store/index.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import type { Steering } from './steering.ts'

export interface ReportPlaceNeeds {
  identity: Pick<Identity, 'currentEpoch'>
  assistant: {
    /** Ends the reminder of a finished work; the work stays as it is. */
    closeFollowup(work: { localEpoch: string; workId: string }): Promise<void>
  }
}

/** Where the results of a work go, and what becomes of them when a conversation is gone. */
export interface ReportPlaceOperations {
  /** To the conversation in which this is said. */
  followWork(ctx: WorkContext, work: { workId: string }): Promise<Steering>
  /** Sends once more what could not be delivered; never does the work again. */
  retryReport(
    ctx: WorkContext,
    work: { workId: string },
  ): Promise<{ ok: true; status: 'requeued' | 'not_held'; reportStatus: ReportState; note: string }>
  acknowledgeWorkNotice(
    ctx: WorkContext,
    work: { workId: string },
  ): Promise<{ ok: true; status: 'acknowledged' }>
  /** What a conversation still is to unfinished works, for whoever is about to delete it. */
  originDeletionGuard(user: { userId: string }, session: { sessionId: string }): Promise<BoundWorks>
}

/**
 * Without an organisation byRole and message are left out; with one, message is an empty string
 * when nothing is bound.
 */
export interface BoundWorks {
  activeWorks: number
  roles: SessionRole[]
  byRole?: Partial<Record<SessionRole, number>>
  message?: string
}

const NOT_HELD = '结果没有被暂存，不用重新送。'

export function createReportPlace(
  log: Log,
  needs: ReportPlaceNeeds,
  {
    store,
    callers,
    notices,
  }: { store: WorkStore; callers: Callers; notices: Pick<NoticeWriter, 'writeNotice'> },
): ReportPlaceOperations {
  /** What the old place could not take goes to the new one. */
  function releaseHeld({ workId, report, stateSeq }: Work): void {
    // The new place is already stored when this runs, so an error is logged and not thrown: the
    // user would otherwise hear that a move failed which has taken place.
    try {
      const blocker = store.getOpenBlocker(workId)
      // The card comes before the report because the next line returns when the report itself is
      // not held; a waiting work can have a held card and nothing else to release.
      if (blocker?.card.state === 'held') store.setBlockerCardState(blocker.blockerId, { to: 'pending' })
      if (report.state !== 'held_origin_unavailable') return
      // The sequence number is that of the work as the move returned it, so this write is tied to
      // the state just read.
      store.setReportState(workId, { to: 'pending', expectedSeq: stateSeq })
    } catch (error) {
      log.warn('[ContinuousWork] held report not requeued after move', workId, codeOf(error))
    }
  }

  return {
    async followWork(ctx, { workId }) {
      callers.requireInteractive(ctx)
      const scope = callers.requireScope(ctx)
      const { projectName, sessionId } = ctx
      // A conversation's first id is forgotten with its first turn, and the result with it.
      if (!projectName || !sessionId || isTemporarySessionId(sessionId)) {
        throw new WorkError('WORK_BINDING_FAILED', '还没拿到当前会话，稍后再说一次')
      }
      const place = { workspaceId: projectName, conversationId: sessionId }
      const { work, changed } = store.setReportLocation(scope, workId, place)
      // Asking twice from the same conversation ends here the second time, with no second notice
      // and nothing requeued.
      if (!changed) {
        return { ok: true, status: 'unchanged', workId, note: '这件工作的结果本来就回到这里。' }
      }
      releaseHeld(work)
      const room = { userId: scope.ownerUserId, ...place }
      const messageId = workNoticeMessageId.location(workId, sessionId)
      // A notice that can't be written costs the user a message, not the move: both a refusal and
      // an exception are logged, and the answer stays "moved".
      try {
        const written = await notices.writeNotice(room, messageId, buildLocationNotice({ work }))
        if (!written.ok) log.warn('[ContinuousWork] location notice not written', workId)
      } catch (error) {
        log.warn('[ContinuousWork] location notice not written', workId, messageOf(error))
      }
      const note = '好的，这件工作的进展和结果之后回到这里；已经送出的结果不会重发。'
      return { ok: true, status: 'moved', workId, note }
    },

    async retryReport(ctx, { workId }) {
      const { work } = callers.requireWork(ctx, workId)
      const reportStatus = work.report.state
      // An open blocker matters here just while the work waits for input; in other phases the
      // state of the report alone decides.
      const blocker = work.phase === 'waiting_input' ? store.getOpenBlocker(workId) : null
      // A held card is handled first and ends the call. The reportStatus in the answer is then the
      // one read at the start, since only the card was changed.
      if (blocker?.card.state === 'held') {
        store.setBlockerCardState(blocker.blockerId, { to: 'pending' })
        const note = '会重新把“等你补充”的说明送回原会话；原会话仍不可用时会再次暂存。工作不会因此开始。'
        return { ok: true, status: 'requeued', reportStatus, note }
      }
      // A report that is pending, for example, is not touched: the caller learns its state and
      // that nothing was held.
      if (reportStatus !== 'held_origin_unavailable') {
        return { ok: true, status: 'not_held', reportStatus, note: NOT_HELD }
      }
      const { report } = store.setReportState(workId, { to: 'pending', expectedSeq: work.stateSeq })
      const note = '会重新把结果送回原会话；原会话仍不可用时会再次暂存。工作不会重新执行。'
      return { ok: true, status: 'requeued', reportStatus: report.state, note }
    },

    async acknowledgeWorkNotice(ctx, { workId }) {
      const { work } = callers.requireWork(ctx, workId)
      // The reminder belongs to an ended work, so a work that still waits or runs is refused
      // before the assistant is called.
      if (!isTerminalWorkPhase(work.phase)) {
        throw new WorkError('WORK_STATE_CONFLICT', '工作还没有结果，暂时不能收起提醒', { workId })
      }
      await needs.assistant.closeFollowup({ localEpoch: work.localEpoch, workId })
      return { ok: true, status: 'acknowledged' }
    },

    async originDeletionGuard({ userId }, { sessionId }) {
      // Without an organisation nobody delegates anything.
      const epoch = needs.identity.currentEpoch()
      if (!epoch) return { activeWorks: 0, roles: [] }
      const scope = { localEpoch: epoch.localEpoch, ownerUserId: userId }
      // Counted for the one session that is about to go, within the present organisation and user.
      const { count, roles, byRole } = store.countActiveSessionBindings(scope, [sessionId])
      return { activeWorks: count, roles, byRole, message: deletionGuardMessage(count, roles) }
    },
  }
}

/**
 * Builds one line for the count and one for each consequence. Two works with the roles execution
 * and report give three lines; origin and report together still give one, as the consequence for
 * the user is the same.
 */
function deletionGuardMessage(count: number, roles: readonly SessionRole[]): string {
  if (count === 0) return ''
  const lines = [`这个会话绑着 ${count} 件还没结束的工作。删除后工作会继续做完：`]
  if (roles.includes('execution')) {
    lines.push(
      '· 它是员工处理工作的会话：删除后，下次处理会开一个新会话接着做。现在正在处理的会先停下，等你说“继续”。',
    )
  }
  if (roles.includes('origin') || roles.includes('report')) {
    lines.push('· 结果原本要送回这里：删除后，结果会以系统说明告诉你在哪里看。')
  }
  return lines.join('\n')
}
