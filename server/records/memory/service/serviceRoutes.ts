/*
 * These routes show the state of the memory service and let somebody search it, read one session
 * or archive a turn by hand. Each request asks for the current services anew, so a changed
 * configuration counts without registering the routes again. The health route turns a failed call
 * into an ordinary answer, while errors from the other routes reach the error handler set here. A
 * search or archive that isn't possible still answers with success and gives its reason beside it.
 */
import type { FastifyInstance } from 'fastify'
import { recordOf, stringOf, textOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { MemorySources } from '../governance/memoryDiff.ts'
import { archiveMessages, messagesOfTurn } from './archiveMessages.ts'
import type { CreateConversationSession } from './conversationSession.ts'
import type { MemoryServices } from './memoryServices.ts'
import { type SearchRules, searchRelevantMemories } from './searchMemories.ts'

interface Parts extends Pick<MemoryServices, 'getOpenVikingServices'> {
  /**
   * Called for each search and not once at registration, so that a memory suppressed meanwhile can
   * already be left out.
   */
  searchRules(): SearchRules
  createSession: CreateConversationSession
  backfillSources: MemorySources['backfillSources']
}

/** To see how the memory service does, and to try it by hand. Whose memories they are, the key decides alone. */
export function addServiceRoutes(app: FastifyInstance, log: Log, parts: Parts): void {
  const { getOpenVikingServices, searchRules, createSession, backfillSources } = parts

  // Whatever status an error carries, such as the one an OpenVikingError takes from the service,
  // the answer is 500 with its message.
  app.setErrorHandler<Error>(async (error, request, reply) => {
    log.warn(`[OpenViking] ${request.method} ${request.routeOptions.url} failed:`, messageOf(error))
    return reply.code(500).send({ success: false, error: messageOf(error) })
  })

  app.get<{ Querystring: { deep?: string } }>('/health', async ({ query }) => {
    const { config, client, breaker } = getOpenVikingServices()
    const { tenantId, defaultUserId: userId } = config
    // Taken before the health call: `lastCall` is the call that preceded this request. With
    // `success: false` and no latency it also serves as the answer when the service is disabled or
    // fails.
    const view = {
      success: false,
      enabled: config.enabled,
      memoryEnabled: config.memory.enabled,
      baseUrlConfigured: config.baseUrl !== '',
      apiKeyConfigured: config.apiKey !== '',
      credentialSource: config.credentialSource,
      companyMemoryDisabled: config.companyMemoryDisabled,
      authRevoked: client.isAuthRevoked(),
      identity: tenantId || userId ? { tenantId, userId } : null,
      lastCall: client.getLastCall(),
      counters: client.getCounters(),
      retrievalBreaker: breaker.getRetrievalBreakerState(),
      latencyMs: null,
    }
    if (!config.enabled) return view
    try {
      const data = await client.health({ deep: query.deep === 'true' })
      const textIn = (name: string) => stringOf(data[name]) || null
      const serviceIdentity = {
        accountId: textIn('account_id'),
        userId: textIn('user_id'),
        role: textIn('role'),
        authMode: textIn('auth_mode'),
      }
      // Read again, because the one in `view` is older than the health call just made.
      const call = client.getLastCall()
      return {
        ...view,
        success: true,
        status: call?.status,
        latencyMs: call?.latencyMs,
        serviceIdentity,
        data,
      }
    } catch (error) {
      // Answered and not thrown, so that the configuration and the breaker's state still arrive
      // when the service is down.
      return { ...view, error: messageOf(error) }
    }
  })

  app.post('/memories/search', async ({ body }) => {
    const { query, limit, types } = recordOf(body)
    // 2.7 becomes 2; 0.5, -1 or the string "5" become undefined, and the search then takes its
    // configured limit.
    const most = typeof limit === 'number' && limit >= 1 ? Math.trunc(limit) : undefined
    const search = { query: stringOf(query), limit: most, types }
    const { items, meta } = await searchRelevantMemories(getOpenVikingServices(), searchRules(), search)
    return { success: true, contract: 'search', items, meta }
  })

  app.get<{ Params: { sessionId: string } }>('/sessions/:sessionId', async ({ params: { sessionId } }) => {
    const data = await getOpenVikingServices().client.getSession(sessionId)
    return { success: true, sessionId, contract: 'get_session', data }
  })

  app.post('/memories/archive', async ({ body }) => {
    const given = recordOf(body)
    const services = getOpenVikingServices()
    const skip = (reason: string) => ({ success: true, saved: false, skipped: true, reason })
    if (!services.config.memory.archiveEnabled || !services.client.isConfigured())
      return skip('archive-disabled')
    // A summary of the session stands in where the user's message is empty, and the present time
    // where no end of the run is given.
    const messages = messagesOfTurn({
      userMessage: stringOf(given.userMessage) || stringOf(given.sessionSummary),
      assistantMessage: stringOf(given.assistantMessage),
      runCompletedAt: textOf(given.runCompletedAt) || new Date().toISOString(),
    })
    if (messages.length === 0) return skip('no-candidates')
    const known = textOf(given.sessionRef) || null
    const archived = await archiveMessages(services, createSession, { messages, known })
    if (!archived) return skip('missing-session-ref')
    const { taskId } = archived
    const conversationId = textOf(given.conversationId) || null
    // Not awaited: the answer leaves before the sources are filled in. Without a task id there is
    // nothing to follow, and this is left out.
    if (taskId) void backfillSources({ ...archived, taskId, client: services.client, conversationId })
    return { success: true, saved: true, contract: 'session_commit', ...archived }
  })
}
