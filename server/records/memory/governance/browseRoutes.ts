/*
 * Serves read-only views of memories, joining what the memory service returns with locally held
 * suppressions and traces. The list, entry and content routes first resolve the governance state
 * and answer 503 when it is off; the injections route needs that state only for summaries. Errors
 * thrown in a handler end up in the shared error handler.
 */
import type { FastifyInstance } from 'fastify'
import { textOf } from '../../../base/data/jsonValues.ts'
import { type AppError, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import type { MemoryServices } from '../service/memoryServices.ts'
import type { ContentLevel } from './browsing.ts'
import { normalizeMemoryUri } from './memoryUris.ts'
import type { Suppressions } from './suppressions.ts'
import type { MemoryTraces } from './traces.ts'

interface Parts extends Pick<MemoryServices, 'resolveMemoryGovernanceState'> {
  suppressions: Pick<Suppressions, 'getActiveSuppressedUriSet'>
  traces: Pick<MemoryTraces, 'getInjectionStats' | 'getInjectionsForConversation' | 'getSourcesForUri'>
}

const PAUSED = { 'company-disabled': '企业已暂停记忆', 'memory-disabled': '记忆没有开启' }

export const memoryOff = (reason: keyof typeof PAUSED) => ({ success: false, reason, error: PAUSED[reason] })

/** Memories to look at. Somebody waits for them, and so a failure is told. */
export function addBrowseRoutes(app: FastifyInstance, log: Log, parts: Parts): void {
  const { resolveMemoryGovernanceState, suppressions, traces } = parts

  app.setErrorHandler<Error>(async (error, request, reply) => {
    // An error that carries its own status and code keeps them; others are reported as 502, a
    // failure of the service behind.
    const { code = 'OPENVIKING_ERROR', statusCode = 502 } = error as Partial<AppError>
    // `routeOptions.url` is the route's pattern, so the query isn't logged with it.
    log.warn(`[OpenViking] ${request.routeOptions.url} failed:`, messageOf(error))
    return reply.code(statusCode).send({ success: false, code, error: messageOf(error) })
  })

  app.get<{ Querystring: { types?: string } }>('/browse/list', async (request, reply) => {
    const state = resolveMemoryGovernanceState()
    if (!state.ok) return reply.code(503).send(memoryOff(state.reason))
    // No types must become null, which means all of them. An empty array would match no type and
    // give an empty list.
    const types = commaSeparated(request.query.types)
    const entries = await state.services.browseService.listMemoryEntries({
      types: types.length > 0 ? types : null,
    })
    const suppressed = suppressions.getActiveSuppressedUriSet()
    // Entries carry the URI as the service names it, so it is normalised before the lookup in the
    // set.
    const isSuppressed = (uri: string) => suppressed.has(normalizeMemoryUri(uri))
    return {
      success: true,
      entries: entries.map((entry) => ({ ...entry, suppressed: isSuppressed(entry.uri) })),
    }
  })

  app.get<{ Querystring: { uri?: string } }>('/browse/entry', async (request, reply) => {
    const state = resolveMemoryGovernanceState()
    if (!state.ok) return reply.code(503).send(memoryOff(state.reason))
    const uri = textOf(request.query.uri)
    if (!uri) return reply.code(400).send({ success: false, error: 'uri 参数必填' })
    const entry = await state.services.browseService.getEntryDetail(uri)
    const suppressed = suppressions.getActiveSuppressedUriSet().has(normalizeMemoryUri(uri))
    const known = { sources: traces.getSourcesForUri(uri), injection: traces.getInjectionStats(uri) }
    return { success: true, entry: { ...entry, suppressed, ...known } }
  })

  app.get<{ Querystring: { uri?: string; level?: string } }>('/browse/content', async (request, reply) => {
    const state = resolveMemoryGovernanceState()
    if (!state.ok) return reply.code(503).send(memoryOff(state.reason))
    const uri = textOf(request.query.uri)
    if (!uri) return reply.code(400).send({ success: false, error: 'uri 参数必填' })
    // A missing or unknown level isn't an error: `level=foo` reads the overview, and the reply
    // names the level that was used.
    const level =
      (['abstract', 'full'] as ContentLevel[]).find((each) => each === request.query.level) ?? 'overview'
    return { success: true, uri, level, content: await state.services.browseService.readLevel(uri, level) }
  })

  /** Known here, also while the service is away. */
  app.get<{ Params: { conversationId: string }; Querystring: { enrich?: string } }>(
    '/browse/injections/:conversationId',
    async ({ params: { conversationId }, query }) => {
      const injections = traces.getInjectionsForConversation(conversationId)
      const suppressed = suppressions.getActiveSuppressedUriSet()
      // The state is resolved only for `enrich=true` with something to enrich. If it is off, the
      // reply is no 503: the injections still come, with null for each abstract.
      const state = query.enrich === 'true' && injections.length > 0 ? resolveMemoryGovernanceState() : null
      const found = state?.ok
        ? await state.services.browseService.enrichWithAbstracts(injections.map(({ uri }) => uri))
        : []
      // Keyed by URI, because the same memory may have been injected more than once. A summary
      // that couldn't be read is null here and stays null in the reply.
      const abstracts = new Map(found.map(({ uri, abstract }) => [uri, abstract]))
      return {
        success: true,
        conversationId,
        injections: injections.map((injection) => ({
          ...injection,
          suppressed: suppressed.has(injection.uri),
          abstract: abstracts.get(injection.uri) ?? null,
        })),
      }
    },
  )
}
