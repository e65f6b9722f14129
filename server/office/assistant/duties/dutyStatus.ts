/*
 * Serves two routes below the administration path: one gives the state of all proactive work, the
 * other marks a session as read. Both fetch the current epoch for each request and compare it with
 * the signed-in user before they touch any data. For the bound user, describe gathers sessions,
 * works, notices and blocks of that epoch and derives the metrics from them; anybody else gets an
 * answer of the same shape, but empty and with a code. Nothing is kept between requests.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Progress } from '../../../agent/progress/index.ts'
import { AppError } from '../../../base/errors.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { RequestUser } from '../../../base/http/requestUser.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { proactiveIdentityBlock } from '../../../host/identity/proactiveIdentityBlock.ts'
import { ADMINISTRATION_PATH } from '../organisation/administration.ts'
import type { DutyWork } from './duty.ts'
import type { DutyConversation, DutyConversations } from './dutyConversations.ts'
import type { Notices } from './notices.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

type Epoch = ReturnType<Identity['currentEpoch']>

export interface DutyStatusNeeds {
  cloud: {
    /** How the organisation's feed of events does. */
    instanceEventStatus(identity: Epoch): { state: string; lastError: string | null }
  }
  identity: Pick<Identity, 'currentEpoch'>
  progress: { telemetry: Pick<Progress['telemetry'], 'getProactiveMetrics'> }
}

const Session = z.object({ id: z.string() })
/**
 * Also bounds what is counted from the list, such as deferredToVoyage; the other must figures have
 * queries of their own.
 */
const MOST_WORKS = 100

/** What the assistant looks after by itself, for the person to whom the installation belongs, and nobody else. */
export function createDutyRoutes(
  needs: DutyStatusNeeds,
  { prepare }: ProactiveDatabase,
  parts: { conversations: DutyConversations; notices: Notices },
): FastifyPluginAsync {
  function readSessions(localEpoch: string) {
    // Reads hidden and replaced rows too, because the aliases come from them. If A and B both have
    // the canonicalId B, only B is listed, with the aliases A and B, so that an old id can still
    // be matched.
    const rows = prepare<DutyConversation>('SELECT * FROM session_visibility WHERE localEpoch = ?').all(
      localEpoch,
    )
    const chains = Map.groupBy(rows, ({ canonicalId }) => canonicalId)
    return rows
      .filter((row) => row.visibility === 'user_visible' && row.canonicalId === row.conversationId)
      .map(({ conversationId, originInstanceId, unreadSince, publishedAt, firstReplyAt }) => {
        // The chain can't be missing: a row that is its own canonical one is a member of it.
        const aliases = chains.get(conversationId)!.map((row) => row.conversationId)
        return { conversationId, originInstanceId, unreadSince, publishedAt, firstReplyAt, aliases }
      })
  }

  const readWorks = (localEpoch: string) =>
    prepare<{ state: string }>(
      `SELECT workKey, catalogId, state, conversationId, visibility, nextWakeAt, updatedAt FROM mivo_work
       WHERE localEpoch = ? ORDER BY updatedAt DESC LIMIT ${MOST_WORKS}`,
    ).all(localEpoch)

  // Measures what the user had to be told. Works with a mustSince are read without a limit, while
  // listed holds only the newest ones.
  function measureMust(localEpoch: string, listed: { state: string }[]) {
    const works = prepare<DutyWork>(
      `SELECT mustSince, mustReason, mustDeliveredAt FROM mivo_work
       WHERE localEpoch = ? AND mustSince IS NOT NULL`,
    ).all(localEpoch)
    // A work not yet delivered has no end time and drops out here, so the length of this list is
    // the number delivered.
    const delays = delaysOf(works.map(({ mustSince, mustDeliveredAt }) => [mustSince, mustDeliveredAt]))
    const notices = prepare<{ reasonCode: string; count: number }>(
      `SELECT reasonCode, COUNT(*) AS count FROM mivo_fallback_notices WHERE localEpoch = ? GROUP BY reasonCode`,
    ).all(localEpoch)
    // SUM over no rows is NULL in SQL; COALESCE makes it 0.
    const { silentRejected } = prepare<{ silentRejected: number }>(
      'SELECT COALESCE(SUM(silentRejected), 0) AS silentRejected FROM mivo_attempts WHERE localEpoch = ?',
    ).get(localEpoch)!
    return {
      open: works.filter(({ mustReason, mustDeliveredAt }) => mustReason && !mustDeliveredAt).length,
      delivered: delays.length,
      deliveryLatencyMs: meanOf(delays),
      deferredToVoyage: listed.filter(({ state }) => state === 'deferred_to_voyage').length,
      fallbackNotices: Object.fromEntries(notices.map(({ reasonCode, count }) => [reasonCode, count])),
      silentRejected,
    }
  }

  function describe(epoch: NonNullable<Epoch>) {
    const { localEpoch } = epoch
    const sessions = readSessions(localEpoch)
    const work = readWorks(localEpoch)
    return {
      enabled: true,
      instanceEvents: needs.cloud.instanceEventStatus(epoch),
      sessions,
      work,
      notices: parts.notices.listOpenFallbackNotices(localEpoch),
      blocks: prepare(
        'SELECT code, recordedAt FROM mivo_identity_blocks WHERE localEpoch = ? AND resolvedAt IS NULL',
      ).all(localEpoch),
      metrics: {
        ...needs.progress.telemetry.getProactiveMetrics({ localEpoch }),
        unanswered: sessions.filter(({ firstReplyAt }) => !firstReplyAt).length,
        firstReplyLatencyMs: meanOf(
          delaysOf(sessions.map(({ publishedAt, firstReplyAt }) => [publishedAt, firstReplyAt])),
        ),
        must: measureMust(localEpoch, work),
      },
    }
  }

  return async (app) => {
    app.get(`${ADMINISTRATION_PATH}/proactive`, async ({ user }) => {
      const epoch = needs.identity.currentEpoch()
      return isBoundUser(epoch, user) ? describe(epoch) : blocked(whyNot(epoch, user))
    })

    app.post(`${ADMINISTRATION_PATH}/proactive/sessions/:id/read`, async ({ user, params }) => {
      const { id } = parseInput(Session, params)
      const epoch = needs.identity.currentEpoch()
      // The epoch is passed along, so only a session of the present binding can be marked. A
      // stranger and an unknown id get the same 404 and can't tell which it was.
      const isRead = isBoundUser(epoch, user) && parts.conversations.markSessionRead(id, epoch.localEpoch)
      if (!isRead) throw new AppError('SESSION_NOT_FOUND', '找不到这个会话', { statusCode: 404 })
      return { success: true }
    })
  }
}

/**
 * Asks for a filled orgId and sub first: otherwise two missing values would compare as equal and
 * let a user without an identity in. As a type guard it also spares the callers the check for
 * null.
 */
const isBoundUser = (epoch: Epoch, user: RequestUser): epoch is NonNullable<Epoch> =>
  Boolean(epoch?.orgId && epoch.sub) && isOfOrganisation(epoch, user) && user.kavro_sub === epoch?.sub

const isOfOrganisation = (epoch: Epoch, user: RequestUser): boolean =>
  user.auth_mode === 'kavro-cloud' && epoch !== null && user.kavro_org_id === epoch.orgId

/** Others learn nothing about the person to whom the installation belongs. */
function whyNot(epoch: Epoch, user: RequestUser): string {
  // The real reason is told only to a member of the same organisation, and only if the epoch names
  // no person yet or names this one. With the epoch's sub a and the user's sub b the answer is
  // PROACTIVE_ACCESS_UNAVAILABLE. The same goes for no epoch at all, which matches no
  // organisation.
  const mayBeTheirs =
    isOfOrganisation(epoch, user) && user.kavro_sub && (!epoch?.sub || epoch.sub === user.kavro_sub)
  return mayBeTheirs
    ? (proactiveIdentityBlock(epoch) ?? 'BOUND_USER_UNAVAILABLE')
    : 'PROACTIVE_ACCESS_UNAVAILABLE'
}

/**
 * Has the same fields as the answer of describe, so a reader needs no second shape; only metrics
 * is null and must be checked.
 */
const blocked = (code: string) => ({
  enabled: true,
  instanceEvents: { state: 'blocked', lastError: code },
  sessions: [],
  work: [],
  notices: [],
  blocks: [{ code, recordedAt: null }],
  metrics: null,
})

/**
 * In milliseconds. A missing time is parsed from the empty text, which gives NaN, and the filter
 * drops the pair: 10:00:00 to 10:00:05 gives 5000, 10:00:00 to null gives nothing.
 */
const delaysOf = (pairs: [string | null, string | null][]): number[] =>
  pairs.map(([from, to]) => Date.parse(to ?? '') - Date.parse(from ?? '')).filter(Number.isFinite)

/**
 * Null instead of 0 without values, since 0 would read as an immediate reply. 100 and 201 give
 * 151.
 */
const meanOf = (values: readonly number[]): number | null =>
  values.length === 0 ? null : Math.round(values.reduce((sum, value) => sum + value, 0) / values.length)
