/*
 * Maps HTTP requests about delegated works onto the work, hand-off and takeover services, and
 * their answers and errors onto replies. `createWorkRoutes` builds a Fastify plugin; its handlers
 * take the user from `request.user` and everything else from params, query or body, and then leave
 * ownership and state to the service they call. Only `followSession` has steps of its own: it
 * resolves the room, answers a repeated press, judges the takeover and then opens it. Handlers
 * throw rather than build failure replies, and one error handler gives these a common shape.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { WorkError } from '../../../contracts/work/workError.ts'
import type { Rooms, VerifiedRoom } from '../../agent/rooms/index.ts'
import { recordOf, stringOf } from '../../base/data/jsonValues.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { HandoffService } from './handoff/handoffService.ts'
import type { WorkService } from './service/index.ts'
import { evaluateTakeover } from './takeover/evaluateTakeover.ts'
import { menuRequestId, type TakeoverService, takeoverClientView } from './takeover/takeoverService.ts'

export interface WorkRoutesNeeds {
  rooms: Pick<Rooms, 'createSessionRoomResolver'>
}

interface OfWork {
  Params: { workId: string }
}
interface OfDraft {
  Params: { draftId: string }
}

const CLAIM_UNAVAILABLE = '这个会话现在不能交给 Oza 跟进'

/**
 * What the pages show of delegated works, and their buttons. Works are only ever made in a conversation, and whatever
 * a request says about its user or its source counts for nothing.
 */
export function createWorkRoutes(
  log: Log,
  needs: WorkRoutesNeeds,
  parts: {
    service: WorkService
    handoff: Pick<HandoffService, 'confirmHandoff' | 'declineHandoff'>
    takeovers: Pick<TakeoverService, 'findActive' | 'openFromMenu' | 'undo'>
    isMivoRoom(room: VerifiedRoom): boolean
  },
): FastifyPluginAsync {
  const { service, handoff, takeovers } = parts
  // The id becomes text here, once, because every handler passes this same context on to the
  // services.
  const callerOf = ({ user }: FastifyRequest) => ({ userId: String(user.id) })

  /** The assistant takes over the job of a conversation, from the menu of the conversation. */
  async function followSession(request: FastifyRequest): Promise<object> {
    // A field that is too long comes back from `shortTextOf` as empty text, so the check below
    // refuses it just like a missing one.
    const [projectName, sessionId, requestRef] = ['projectName', 'sessionId', 'clientRequestId'].map(
      (field) => shortTextOf(recordOf(request.body)[field]),
    )
    if (!projectName || !sessionId || !requestRef) {
      throw new WorkError('WORK_BINDING_FAILED', '缺少会话或请求标识')
    }
    // All refusals after the input check share this code, so a client can tell them apart only by
    // the note.
    const unavailable = (note: string) => new WorkError('WORK_CLAIM_UNAVAILABLE', note)
    const { userId } = callerOf(request)
    const room = await needs.rooms.createSessionRoomResolver()({ projectName, sessionId }, userId)
    if (!room) throw unavailable(CLAIM_UNAVAILABLE)
    // The snapshot describes the works around this conversation and is evidence for the verdict
    // below; the conversation itself serves as origin and its project as workspace.
    const snapshot = await service.roomWorkSnapshot(
      { userId, projectName, sessionId },
      { conversationId: sessionId, workspaceId: projectName, isMivoRoom: parts.isMivoRoom(room) },
    )
    // Looked up after the snapshot has been awaited: from here to the call of `openFromMenu`
    // nothing is awaited, so no other request can slip in between the lookup and the verdict.
    const activeTakeover = takeovers.findActive(room)
    // The answer to this very press was lost.
    if (activeTakeover?.inboundMessageId === menuRequestId(requestRef)) {
      return { ok: true, takeover: takeoverClientView(activeTakeover) }
    }
    // Reached only by a press that isn't a repeat. A repeat has to be answered above, since here
    // its own takeover would count as one already active.
    const verdict = evaluateTakeover({ kind: 'follow', snapshot, activeTakeover })
    if (!verdict.ok) throw unavailable(verdict.note ?? CLAIM_UNAVAILABLE)
    // A good verdict is no promise: opening can still fail, and only `takeover-busy` gets a reason
    // of its own.
    const opened = await takeovers.openFromMenu({ room, requestRef })
    if (opened.ok) return { ok: true, takeover: takeoverClientView(opened.takeover) }
    throw unavailable(
      opened.reason === 'takeover-busy' ? 'Oza 还在办这个会话里的上一件事' : '这次没交成，请稍后再试',
    )
  }

  return async (app) => {
    // The order of the tests matters. An `AppError` keeps its code and message whatever its
    // status; other errors show their message only below 500, as with a malformed body; the rest
    // is logged and answered with a fixed text. `executed` is false unless a `WorkError` says
    // otherwise.
    app.setErrorHandler<Error & { statusCode?: number }>(async (error, _request, reply) => {
      const status = error.statusCode ?? 500
      if (error instanceof AppError) {
        const executed = error instanceof WorkError && error.executed
        return reply.code(status).send({ ok: false, code: error.code, error: error.message, executed })
      }
      if (status < 500) return reply.code(status).send({ ok: false, error: error.message })
      log.error('[ContinuousWork] route failed', messageOf(error))
      return reply.code(500).send({ ok: false, error: '读取委托工作失败' })
    })

    app.get('/api/mivo/works', async (request, reply) => {
      const { before, limit, ...query } = recordOf(request.query)
      const page = { before: stringOf(before) || null, limit }
      const ctx = callerOf(request)
      // The first session id that is given decides, in the order origin, execution, source. A
      // request with both an origin and an execution session gets the origin list, and `before`
      // and `limit` count for that list alone.
      const [originSessionId, executionSessionId, sourceSessionId] = [
        stringOf(query.originSessionId),
        stringOf(query.executionSessionId),
        stringOf(query.handedOffSessionId),
      ]
      if (originSessionId) return service.listOriginWorksForClient(ctx, { originSessionId, ...page })
      if (executionSessionId) return service.findExecutionWorkForClient(ctx, { executionSessionId })
      if (sourceSessionId) return service.listHandedOffWorksForClient(ctx, { sessionId: sourceSessionId })
      // Nobody gets them all.
      return reply.code(404).send({ ok: false, error: '要说明是哪个会话的工作' })
    })
    app.post('/api/mivo/works/follow-session', followSession)
    app.post<OfDraft>('/api/mivo/works/handoff-drafts/:draftId/confirm', (request) =>
      handoff.confirmHandoff(callerOf(request), request.params.draftId),
    )
    app.post<OfDraft>('/api/mivo/works/handoff-drafts/:draftId/decline', (request) =>
      handoff.declineHandoff(callerOf(request), request.params.draftId),
    )
    app.post<{ Params: { takeoverId: string } }>(
      '/api/mivo/works/takeovers/:takeoverId/undo',
      async (request, reply) => {
        // The params are spread last, but this route declares only `takeoverId`, so they can't
        // replace the `userId` of the caller.
        const answer = await takeovers.undo({ ...callerOf(request), ...request.params })
        return reply.code({ undone: 200, window_closed: 409, not_found: 404 }[answer.status]).send(answer)
      },
    )

    app.get<OfWork>('/api/mivo/works/:workId', (request) =>
      service.getWorkForClient(callerOf(request), request.params.workId),
    )
    // Ties a button press to the state that the page was showing, for the three actions that steer
    // a work. A malformed number throws here, before the service is called.
    const steeredOf = (request: FastifyRequest<OfWork>) => ({
      workId: request.params.workId,
      expectedSeq: stateSeqOf(recordOf(request.body).expectedStateSeq),
    })
    const byButton = { source: 'user_button' }
    app.post<OfWork>('/api/mivo/works/:workId/cancel', (request) =>
      service.cancelWork(callerOf(request), steeredOf(request), byButton),
    )
    app.post<OfWork>('/api/mivo/works/:workId/pause', (request) =>
      service.pauseWork(callerOf(request), steeredOf(request), byButton),
    )
    app.post<OfWork>('/api/mivo/works/:workId/continue', (request) =>
      service.continueWork(callerOf(request), steeredOf(request), byButton),
    )
    // This and the next route take no expected state; the params are handed over whole and hold
    // just the `workId`.
    app.post<OfWork>('/api/mivo/works/:workId/retry-report', (request) =>
      service.retryReport(callerOf(request), request.params),
    )
    app.post<OfWork>('/api/mivo/works/:workId/acknowledge-notice', (request) =>
      service.acknowledgeWorkNotice(callerOf(request), request.params),
    )
  }
}

const shortTextOf = (value: unknown) => {
  // The length is measured before trimming, so 195 characters with ten spaces around them are 205
  // and give empty text. Text that is too long is dropped, not cut: two long request ids with the
  // same beginning must not become one.
  const text = stringOf(value)
  return text.length <= 200 ? text.trim() : ''
}

/** Missing means that the caller doesn't mind. */
function stateSeqOf(value: unknown): number | null {
  // 0 and 7 pass as they are, while "7" and 7.5 are refused with 400, so that a garbled number
  // isn't mistaken for having no expectation.
  if (value === undefined || value === null) return null
  if (Number.isInteger(value)) return value as number
  throw new AppError('INVALID_STATE_SEQ', 'expectedStateSeq 要是整数', { statusCode: 400 })
}
