import { isTerminalWorkPhase, type WorkPhase } from '../../../contracts/work/workPhases.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Log } from '../../base/log.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { WorkService } from './service/index.ts'
import type { Outcome, Work, WorkStore } from './store/index.ts'
import { roomBrakeIntent } from './words/userIntent.ts'

export interface ExecutionSessionsNeeds {
  identity: Pick<Identity, 'currentEpoch'>
}

export interface RoutedWords {
  /** "pass" leaves them to the conversation. */
  route: 'pass' | 'supplement_only' | 'supplement_and_resume'
  workId?: string
  title?: string
  queued?: boolean
  replayed?: boolean
  /** Nobody is at work, and only the user's word lets it go on. */
  isHeld?: boolean
  /** What has come of an order, which is no material for anybody. */
  note?: string
}

interface Sessions {
  /** By every id under which the conversation is known. */
  sessionIds: readonly string[]
  userId: UserId | null
}

/**
 * What a user does in the conversation in which a work of theirs is carried out. The work has one driver, so that
 * words become something for its next attempt and no turn of their own. Nobody's words are ever lost by it.
 */
export interface ExecutionSessions {
  routeExecutionSessionCommand(words: {
    sessionId: string | null
    userId: UserId | null
    text: string
    images?: readonly unknown[] | null | undefined
    clientRequestId: string | null
  }): Promise<RoutedWords>
  /** The receipt for the page. */
  workSupplementRecordedEvent(receipt: {
    routed: { route: string; workId?: unknown; title?: unknown; isHeld?: unknown; note?: unknown }
    sessionId: string | null
    projectName: string | null
    clientRequestId: string | null
  }): object
  /** Words that go into the running turn are kept for the work as well. Never fails. */
  recordExecutionSessionSupplement(
    words: Sessions & { messageRef: string; text: string },
  ): Outcome<'user_supplement'> | null
  /** Before the run is stopped, or its end would count as a failure. Never fails. */
  recordExecutionSessionStop(stop: Sessions): ReturnType<WorkStore['requestCancel']> | null
}

/** In these nobody waits for words, and the next attempt reads them. */
const RECORDING: readonly WorkPhase[] = [
  'queued',
  'resume_queued',
  'running',
  'finalizing',
  'attempt_stopping',
]

export function createExecutionSessions(
  log: Log,
  needs: ExecutionSessionsNeeds,
  {
    store,
    service,
  }: { store: WorkStore; service: Pick<WorkService, 'applyRoomBrake' | 'supplyFromExecutionSession'> },
): ExecutionSessions {
  function findOwnWork({ sessionIds, userId }: Sessions): Work | null {
    if (userId === null || userId === undefined) return null
    const work = store.findActiveWorkBySessionForHost(sessionIds)
    return work?.ownerUserId === String(userId) ? work : null
  }

  /** "停下" to the employee stops the work, as it does to the assistant. Null for whatever is no such order. */
  function obey(work: Work, conversationId: string, text: string): Promise<{ note: string } | null> | null {
    const action = roomBrakeIntent(text)
    // To go on is the business of whoever takes what the work has waited for.
    if (action !== 'stop' && action !== 'pause') return null
    // A claimed job still belongs to its conversation: there is nothing yet that could be paused.
    if (action === 'pause' && work.phase === 'handover_pending') return null
    const { ownerUserId: userId, workId, target } = work
    const ctx = { userId, projectName: target.projectName, userMessage: text }
    const brake = { conversationId, workId, action, source: 'execution_session' }
    return service.applyRoomBrake(ctx, brake)
  }

  return {
    async routeExecutionSessionCommand({ sessionId, userId, text, images, clientRequestId }) {
      if (!sessionId || userId === null || userId === undefined) return { route: 'pass' }
      let work: Work | null
      try {
        work = findOwnWork({ sessionIds: [sessionId], userId })
        // Whoever the installation belongs to now has nothing to do with works of before.
        if (work && work.localEpoch !== needs.identity.currentEpoch()?.localEpoch) work = null
      } catch (error) {
        log.warn('[ContinuousWork] execution session route unavailable', messageOf(error))
        return { route: 'pass' }
      }
      if (!work) return { route: 'pass' }
      const { workId, title } = work
      const obeyed = await obey(work, sessionId, text)
      // The turn in which a claimed job goes on is the user's own, and has to hear of it as well.
      if (obeyed && work.phase !== 'handover_pending') {
        return { route: 'supplement_only', workId, title, note: obeyed.note }
      }
      const isHeard = work.phase === 'waiting_input' || RECORDING.includes(work.phase)
      if (!isHeard || (!text.trim() && !images?.length)) return { route: 'pass', workId }
      try {
        const words = { userId, work, text, images: images ?? [], clientRequestId }
        const { queued, replayed, phase } = await service.supplyFromExecutionSession(words)
        const route = queued ? 'supplement_and_resume' : 'supplement_only'
        return { route, workId, title, queued, replayed, isHeld: phase === 'waiting_input' }
      } catch (error) {
        // The work has ended at this very moment: this is ordinary talk again.
        const isOver = codeOf(error) === 'WORK_STATE_CONFLICT' && isEnded(workId)
        if (isOver) return { route: 'pass', workId }
        throw error
      }
    },

    workSupplementRecordedEvent({ routed, sessionId, projectName, clientRequestId }) {
      const { route, workId, title, isHeld, note: told } = routed
      const name = title ? `「${String(title)}」` : '这件工作'
      const next = isHeld
        ? '；这件工作现在停着，你说“继续”后会一并核对。'
        : '；员工正在处理的这一步用不上，下一次处理时会一并核对。'
      const isGoingOn = route === 'supplement_and_resume'
      const note = told ?? `已记为${name}的补充${isGoingOn ? '，员工会接着做。' : next}`
      return {
        type: 'work-supplement-recorded',
        sessionId,
        projectName,
        clientRequestId,
        workId,
        route,
        note,
      }
    },

    recordExecutionSessionSupplement({ messageRef, text, ...sessions }) {
      if (!messageRef) return null
      try {
        const work = findOwnWork(sessions)
        if (!work) return null
        const obeyed = obey(work, sessions.sessionIds[0] ?? '', text)
        if (obeyed) {
          // Whoever steers is answered at once.
          void obeyed
          return null
        }
        const runId = work.run?.runId ?? null
        return store.appendUserSupplement({ workId: work.workId, runId, messageRef, text })
      } catch (error) {
        log.warn('[ContinuousWork] supplement not recorded', messageOf(error))
        return null
      }
    },

    recordExecutionSessionStop(sessions) {
      try {
        const work = findOwnWork(sessions)
        if (!work) return null
        return store.requestCancel(work, work.workId, { source: 'execution_session' })
      } catch (error) {
        log.warn('[ContinuousWork] stop intent not recorded', messageOf(error))
        return null
      }
    },
  }

  function isEnded(workId: string): boolean {
    const phase = store.getWorkForHost(workId)?.phase
    return !phase || isTerminalWorkPhase(phase) || phase === 'cancel_requested'
  }
}
