/*
 * Serves what a page asks about one session: its messages, changes to its name, model or archive
 * mark, a fork, a deletion and its participants. Each handler takes project, session and user from
 * the request, leaves the work to the injected parts and needs, and throws a refusal when it can't
 * go on. Handlers that change something send their answer first and broadcast to the project lists
 * afterwards, so a failed change is never announced. Reading messages is a chain instead: history,
 * run change cards, room timeline and progress each build on the step before.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { Progress } from '../../agent/progress/index.ts'
import type { Rooms } from '../../agent/rooms/index.ts'
import { textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { forkError, refusal } from './errors.ts'
import { streamHistory } from './replay.ts'
import type { RunChangeSummaries, RunChangeSummary } from './runChangeSummaries.ts'
import { roomScope, type SessionDeletion } from './sessionDeletion.ts'
import type { Branching } from './sessionFork.ts'
import type { SessionHistory } from './sessionHistory.ts'
import type { SessionIdentity } from './sessionIdentity.ts'
import type { SessionMetadata, SessionMetadataStore } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'
import type { TranscriptEntry } from './transcriptEntry.ts'

/** By characters as people count them. */
const SESSION_DISPLAY_NAME_MAX_CHARS = 200
/**
 * In UTF-16 units, as `slice` counts them. A longer title is cut, not refused, unlike a display
 * name in a change.
 */
const FORK_TITLE_MAX_LENGTH = 200

export interface SessionRoutesNeeds {
  catalogue: Pick<Catalogue, 'broadcastProjectsUpdated'>
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'mergeRoomTimeline' | 'createSessionRoomResolver'>
  progress: Pick<Progress, 'restoreProgressHistory'>
  work: {
    continuousWorkService: {
      /** The unfinished works that would lose the session, and what the user should know about that. */
      originDeletionGuard(
        user: { userId: string },
        session: { sessionId: string },
      ): BoundWorks | Promise<BoundWorks>
    }
  }
}

interface BoundWorks {
  activeWorks: number
  roles: string[]
  message?: string
}

interface Parts
  extends Pick<SessionIdentity, 'findSessionOfPage'>,
    Pick<SessionMetadataStore, 'updateSessionMetadata'>,
    Pick<SessionTranscripts, 'getSessionTranscriptFiles'>,
    Pick<SessionHistory, 'getSessionHistory'>,
    Pick<RunChangeSummaries, 'getSessionRunChangeSummaries'>,
    Pick<SessionDeletion, 'deleteSession'>,
    Branching {}

interface OfSession {
  Params: { projectName: string; sessionId: string }
}

/** Everything the page does with one session. */
export function createSessionRoutes(
  env: Environment,
  needs: SessionRoutesNeeds,
  parts: Parts,
): FastifyPluginAsync {
  // The order of the three is what the handlers destructure by, and `as const` keeps it a fixed
  // tuple. `request.user` has to be set before a handler runs, and its id goes on as a string.
  const sessionOf = (request: FastifyRequest<OfSession>) => {
    const { projectName, sessionId } = request.params
    return [projectName, sessionId, String(request.user.id)] as const
  }

  /** What a deletion would take from unfinished works; null when there are none, or nobody can tell. */
  async function findBoundWorks(sessionId: string, userId: string): Promise<BoundWorks | null> {
    try {
      const works = await needs.work.continuousWorkService.originDeletionGuard({ userId }, { sessionId })
      return works.activeWorks > 0 ? works : null
    } catch (error) {
      // A failed count ends like a count of zero: the deletion goes ahead without asking the user.
      env.log.warn('The works of a session could not be counted:', messageOf(error))
      return null
    }
  }

  return async (app) => {
    answerErrors(app, 'plain', env.log)

    app.get<OfSession>('/api/projects/:projectName/sessions/:sessionId/messages', async (request, reply) => {
      const [projectName, id, userId] = sessionOf(request)
      // The id in the address may be one that only the page goes by; when nothing is found for it,
      // it is taken as the session id itself. The other routes use the id as it comes.
      const sessionId = (await parts.findSessionOfPage(projectName, id, userId)) ?? id
      const history = await parts.getSessionHistory(projectName, sessionId, userId)
      const summaries = await parts.getSessionRunChangeSummaries(projectName, sessionId, userId)
      // The cards have to be in the timeline before the progress is restored, because
      // `restoreProgressHistory` gets the merged timeline and its messages are the ones sent.
      const timeline = await needs.rooms.mergeRoomTimeline(
        history.messages,
        summaries.map(toRunChangeCard),
        roomScope(projectName, sessionId, userId),
      )
      const restored = await needs.progress.restoreProgressHistory(sessionId, userId, timeline)
      const { messages, progressSnapshots } = restored
      const answer = streamHistory({ messages, progressSnapshots, historyOmitted: history.omitted })
      // The type is set by hand, since Fastify chooses JSON by itself for objects that it
      // serialises, not for strings or streams.
      return reply.type('application/json; charset=utf-8').send(answer)
    })

    app.patch<OfSession>('/api/projects/:projectName/sessions/:sessionId', async (request, reply) => {
      const [projectName, sessionId, userId] = sessionOf(request)
      // `archived` is split off because the metadata hold a time, `archivedAt`, and no flag.
      const { archived, ...fields } = readChange(request.body)
      // Only a change of the archive mark has to prove here that the session belongs to the
      // project; a new name or model goes straight to the store.
      if (archived !== undefined) {
        const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
        if (files.length === 0) throw refusal('SESSION_NOT_IN_PROJECT')
        // Null is written out to clear an earlier time; leaving the field away would say nothing
        // about it.
        fields.archivedAt = archived ? new Date().toISOString() : null
      }
      const metadata = await parts.updateSessionMetadata(projectName, sessionId, fields, userId)
      // The page gets its answer before the lists are told. Returning `reply` at the end tells
      // Fastify that the answer has already been sent.
      reply.send({ success: true, metadata })
      // 'renamed' also stands for a change of the model alone: `{ model: 'x' }` has no
      // `displayName`, so nothing is broadcast. When a name and `archived: false` come together,
      // the broadcast is `session-unarchived`.
      const change = archived === undefined ? 'renamed' : archived ? 'archived' : 'unarchived'
      // No list shows the model.
      if (change !== 'renamed' || fields.displayName) {
        await needs.catalogue.broadcastProjectsUpdated(`session-${change}`)
      }
      return reply
    })

    app.post<OfSession>('/api/projects/:projectName/sessions/:sessionId/fork', async (request, reply) => {
      const [projectName, sessionId, userId] = sessionOf(request)
      // Any other body counts as an empty one, so that it is refused for its missing fields and
      // doesn't fail while they are read.
      const body = isRecord(request.body) ? request.body : {}
      const upToMessageId = textOf(body.upToMessageId)
      const title = textOf(body.title).slice(0, FORK_TITLE_MAX_LENGTH)
      if (!upToMessageId || !title) throw refusal('FORK_INPUT_REQUIRED')
      try {
        const branch = { upToMessageId, title }
        reply.send(await parts.forkProjectSession(projectName, sessionId, branch, userId))
      } catch (error) {
        throw toForkRefusal(env, error)
      }
      // Stands outside the `try`, so that a failing broadcast isn't taken for a failed fork.
      await needs.catalogue.broadcastProjectsUpdated('session-forked')
      return reply
    })

    app.delete<OfSession & { Querystring: { acknowledgeActiveWork?: string } }>(
      '/api/projects/:projectName/sessions/:sessionId',
      async (request, reply) => {
        const [projectName, sessionId, userId] = sessionOf(request)
        // Only the exact text '1' skips the question; 'true' still has the works counted.
        const isAcknowledged = request.query.acknowledgeActiveWork === '1'
        const works = isAcknowledged ? null : await findBoundWorks(sessionId, userId)
        if (works) {
          const { activeWorks, roles, message } = works
          const error = message || `这个会话绑着 ${activeWorks} 件还没结束的工作。删除后工作会继续做完。`
          // Returned and not thrown, because the page needs the count and the roles beside the
          // code. Nothing has been deleted yet; the same request with `acknowledgeActiveWork=1`
          // goes through.
          reply.code(409)
          return { code: 'SESSION_HAS_ACTIVE_WORK', activeWorks, roles, error }
        }
        await parts.deleteSession(projectName, sessionId, userId)
        reply.send({ success: true })
        await needs.catalogue.broadcastProjectsUpdated('session-deleted')
        return reply
      },
    )

    app.get<OfSession>('/api/projects/:projectName/sessions/:sessionId/participants', async (request) => {
      const { projectName, sessionId } = request.params
      const resolveRoom = needs.rooms.createSessionRoomResolver()
      // A room that can't be read and one that doesn't exist both end as ROOM_NOT_FOUND; only the
      // log tells them apart.
      const room = await resolveRoom({ projectName, sessionId }, String(request.user.id)).catch((error) => {
        env.log.warn(`The room of session ${sessionId} could not be read:`, messageOf(error))
        return null
      })
      if (!room) throw refusal('ROOM_NOT_FOUND')
      // While session rooms are switched off, a room with a founder and two others answers with
      // the founder alone.
      const withGuests = needs.rooms.isSessionRoomEnabled()
      return { participants: room.participants.filter(({ role }) => withGuests || role === 'founder') }
    })
  }
}

/** The checks stand in the order in which the page expects to be told. */
function readChange(body: unknown): SessionMetadata & { archived?: boolean } {
  const { displayName, model, archived } = isRecord(body) ? body : {}
  if (displayName !== undefined && typeof displayName !== 'string') throw refusal('DISPLAY_NAME_NOT_TEXT')
  const name = textOf(displayName)
  // A name that was sent but is empty is refused even beside a valid model; a name that wasn't
  // sent is no mistake.
  if (displayName !== undefined && !name) throw refusal('DISPLAY_NAME_BLANK')
  // Spreading counts code points and not UTF-16 units: '😀' has a `length` of 2 but counts once.
  if ([...name].length > SESSION_DISPLAY_NAME_MAX_CHARS) {
    const message = `会话名称最多 ${SESSION_DISPLAY_NAME_MAX_CHARS} 个字`
    throw new AppError('DISPLAY_NAME_TOO_LONG', message, { statusCode: 400 })
  }
  // `archived` counts only as a real boolean, so `{ archived: 'yes' }` alone changes nothing and
  // is refused, as is an empty model.
  if (!name && !model && typeof archived !== 'boolean') throw refusal('NOTHING_TO_CHANGE')
  // Spreading an empty string or false adds no key, so the result names only the fields to be
  // changed. The source 'user' marks the name as the user's own choice.
  return {
    ...(name && { displayName: name, displayNameSource: 'user' }),
    ...(model ? { model: String(model) } : {}),
    ...(typeof archived === 'boolean' && { archived }),
  }
}

function toRunChangeCard(summary: RunChangeSummary): TranscriptEntry {
  // A summary without usable figures still gets its card, with 0 files.
  const { totalFiles = 0 } = isRecord(summary.stat) ? summary.stat : {}
  return {
    type: 'system',
    isRunChangeSummary: true,
    content: `本次任务修改了 ${totalFiles} 个文件`,
    runChangeSummary: summary,
    timestamp: summary.createdAt || new Date().toISOString(),
  }
}

/** The page knows the codes; what went wrong inside a branching is only for the log. */
function toForkRefusal(env: Environment, error: unknown): AppError {
  const code = codeOf(error)
  // These two codes reach the page as they are. Every other failure is logged and becomes
  // SESSION_FORK_FAILED, with the cause handed along.
  if (code === 'SESSION_FORK_SOURCE_NOT_FOUND' || code === 'SESSION_FORK_POINT_NOT_FOUND') {
    return forkError(code, code, error)
  }
  env.log.error('A session could not be branched:', error)
  return forkError('SESSION_FORK_FAILED', 'SESSION_FORK_FAILED', error)
}
