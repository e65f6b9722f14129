/*
 * Tells a user how much the rooms of their sessions were used over the last days. The query
 * becomes a window of whole UTC days; the metric rows since its start are read first, then the
 * population, and both go into one summary. Rows that can't be read and a population that can't be
 * counted are refused with different codes.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Rooms } from '../../agent/rooms/index.ts'
import type { SessionRoomStore } from '../../agent/rooms/store/sessionRoomStore.ts'
import type { Environment } from '../../base/environment.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { refusal } from './errors.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const DEFAULT_DAYS = 7
const MAX_DAYS = 90

export interface RoomMetricsNeeds {
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'readRoomPopulation' | 'summarizeRoomMetrics'> & {
    sessionRoomStore: Pick<SessionRoomStore, 'listMetricRows'>
  }
}

/** How much the rooms of a user's sessions were used. */
export function createRoomMetricsRoute(env: Environment, needs: RoomMetricsNeeds): FastifyPluginAsync {
  return async (app) => {
    answerErrors(app, 'plain', env.log)

    app.get<{ Querystring: { days?: string } }>('/api/session-room/metrics', async (request) => {
      const userId = String(request.user.id)
      // Text that is no number falls back to 7, and so does 0; -3 passes here and is raised to 1
      // by the next line.
      const given = Number.parseInt(request.query.days ?? '', 10) || DEFAULT_DAYS
      const days = Math.min(Math.max(given, 1), MAX_DAYS)
      const today = Math.floor(Date.now() / DAY_MS) * DAY_MS
      // Today is one of the days, so 7 reaches back six midnights before today's.
      const since = new Date(today - (days - 1) * DAY_MS).toISOString()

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
        env.log.error('The sessions of a user could not be counted:', error)
        throw refusal('POPULATION_UNAVAILABLE', error)
      }
    })
  }
}
