/*
 * Answers HTTP requests for a workspace's sessions, whole or as a summary, and for the use of a
 * user's session rooms. Both lists go through one handler, which repeats a failed read a few times
 * and puts a single deadline over all the attempts. The metrics route turns the wanted number of
 * days into a starting point, fetches the rows since then and joins them with the population of
 * the rooms. Known failures leave as refusals with a code of their own.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import type { Rooms } from '../../agent/rooms/index.ts'
import { withTimeout } from '../../base/async/withTimeout.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { refusal } from './errors.ts'
import type { SessionList } from './sessionList.ts'

const DEADLINE_MS = 10_000
/**
 * The first try counts, so there are at most two pauses, 150 ms in all, and they use up part of
 * the deadline.
 */
const ATTEMPTS = 3
const PAUSE_MS = 75

interface ListRequest {
  Params: { projectName: string }
  Querystring: { limit?: string; offset?: string; archived?: string }
}

type Load = SessionList['getSessionsSummary'] | SessionList['getSessions']

/** The two lists of a workspace's sessions, each answered once and in time. */
export function createListRoutes(
  env: Environment,
  { getSessions, getSessionsSummary }: SessionList,
  { deadlineMs = DEADLINE_MS }: { deadlineMs?: number } = {},
): FastifyPluginAsync {
  // Makes the handler for one list; `label` appears just in the log.
  function createSessionListHandler(load: Load, defaultLimit: number, label: string) {
    return async (request: FastifyRequest<ListRequest>, reply: FastifyReply) => {
      const { projectName } = request.params
      const { limit = String(defaultLimit), offset = '0', archived } = request.query
      // Shared by the handler and its read, which may outlive the answer: once it is true, a
      // failing read ends instead of trying again.
      let answered = false
      const read = async () => {
        // Has no condition because each round ends in a return, a throw or a pause before the next
        // one.
        for (let attempt = 1; ; attempt++) {
          try {
            return await load(
              projectName,
              Number.parseInt(limit, 10),
              Number.parseInt(offset, 10),
              String(request.user.id),
              archived === 'only' ? { archived } : undefined,
            )
          } catch (error) {
            // Nobody waits for a further attempt.
            if (answered || reply.raw.destroyed) throw error
            if (attempt === ATTEMPTS) {
              env.log.error(`${label} failed after retries:`, error)
              throw error
            }
            env.log.info(`🔄 ${label} retry ${attempt} for project: ${projectName}`)
            await wait(PAUSE_MS)
          }
        }
      }
      const code = 'SESSIONS_TIMEOUT'
      try {
        // A read that takes longer runs on, and the next request finds what it has learned.
        return await withTimeout(read(), deadlineMs, { code })
      } catch (error) {
        // Errors of the read itself pass through unchanged; just the deadline's own code becomes a
        // refusal.
        if (codeOf(error) !== code) throw error
        env.log.warn(`⏰ ${label} timeout for project: ${projectName}`)
        throw refusal(code)
      } finally {
        // Set on every way out. After a success the read is over and it changes nothing; after a
        // timeout it stops further attempts.
        answered = true
      }
    }
  }

  return async (app) => {
    answerErrors(app, 'plain', env.log)
    app.get<ListRequest>(
      '/api/projects/:projectName/sessions/summary',
      createSessionListHandler(getSessionsSummary, 20, 'Sessions summary'),
    )
    app.get<ListRequest>(
      '/api/projects/:projectName/sessions',
      createSessionListHandler(getSessions, 5, 'Sessions'),
    )
  }
}

const DAY_MS = 24 * 60 * 60 * 1000
const DEFAULT_DAYS = 7
const MAX_DAYS = 90

export interface RoomMetricsNeeds {
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'readRoomPopulation' | 'summarizeRoomMetrics'> & {
    sessionRoomStore: Pick<Rooms['sessionRoomStore'], 'listMetricRows'>
  }
}

/** How much the rooms of a user's sessions were used. */
export function createRoomMetricsRoute(env: Environment, needs: RoomMetricsNeeds): FastifyPluginAsync {
  return async (app) => {
    answerErrors(app, 'plain', env.log)

    app.get<{ Querystring: { days?: string } }>('/api/session-room/metrics', async (request) => {
      const userId = String(request.user.id)
      // A missing or unreadable number, and 0 too, becomes 7. The next line keeps the rest in
      // range: -3 becomes 1 and 400 becomes 90.
      const given = Number.parseInt(request.query.days ?? '', 10) || DEFAULT_DAYS
      const days = Math.min(Math.max(given, 1), MAX_DAYS)
      // Midnight in UTC, as the division drops what has passed of the day.
      const today = Math.floor(Date.now() / DAY_MS) * DAY_MS
      // Today counts as one of the days: 7 reaches back to midnight six days ago, and 1 to last
      // midnight.
      const since = new Date(today - (days - 1) * DAY_MS).toISOString()

      // Failure comes back as a value here, not as an exception, and is refused before the
      // population is read.
      const found = needs.rooms.sessionRoomStore.listMetricRows({ userId, since })
      if (!found.ok) throw refusal('ROOM_METRICS_UNAVAILABLE')
      try {
        const { sessions, asOf } = await needs.rooms.readRoomPopulation(userId)
        return {
          enabled: needs.rooms.isSessionRoomEnabled(),
          since,
          days,
          populationAsOf: asOf,
          ...needs.rooms.summarizeRoomMetrics(found.rows, sessions, found.deliveries),
        }
      } catch (error) {
        // An error while summarizing ends here as well, since that happens inside the same try.
        env.log.error('The sessions of a user could not be counted:', error)
        throw refusal('POPULATION_UNAVAILABLE', error)
      }
    })
  }
}
