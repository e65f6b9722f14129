/*
 * Adds the HTTP routes by which people stop and restore memories and look at the audit and the
 * equivalence clusters. Both POST routes go through `read`, which makes one list of addresses and
 * an act out of the body, and refuse an empty list with 400. The decisions are kept in the house's
 * own database; only a restore also asks the memory service, and only after its own work is done.
 */
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { listOf, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { MemoryServices } from '../service/memoryServices.ts'
import type { EquivalenceClusters } from './equivalence.ts'
import { Listed } from './listed.ts'
import { findMissingMemoryEntries } from './missingMemories.ts'
import type { Suppressions } from './suppressions.ts'

interface Parts extends Pick<MemoryServices, 'resolveMemoryGovernanceState'> {
  suppressions: Pick<Suppressions, 'listGovernanceAudit' | 'restoreMemories' | 'suppressMemories'>
  clusters: Pick<EquivalenceClusters, 'listEquivalenceClusters'>
}

const NO_URI = { success: false, error: 'uri 或 uris 必填' }
const SOME_ARE_GONE = '停用已解除,但有的记忆已经不在记忆库里了(可能在之后的整理中被合并或删除),内容无法恢复。'

/** People stop memories, take that back, and see what was decided so far, whether or not the service is there. */
export function addSuppressionRoutes(
  app: FastifyInstance,
  { resolveMemoryGovernanceState, suppressions, clusters }: Parts,
): void {
  // A single `uri` goes before those in `uris`, so it leads the answer as `uri`. Repeated
  // addresses are left in, since the store drops them. The actor comes from the signed-in user,
  // never from the body.
  const read = ({ body, user }: FastifyRequest) => {
    const { uri, uris, conversationId, reason } = recordOf(body)
    const act = { actor: user.username || String(user.id), conversationId: textOf(conversationId) || null }
    return { uris: [uri, ...listOf(uris)].map(textOf).filter(Boolean), act, reason: textOf(reason) || null }
  }

  app.post('/governance/suppress', async (request, reply) => {
    const { uris, act, reason } = read(request)
    if (uris.length === 0) return reply.code(400).send(NO_URI)
    const stopped = suppressions.suppressMemories(uris, { ...act, reason })
    return { success: true, uri: stopped.uris[0], ...stopped }
  })

  app.post('/governance/restore', async (request, reply) => {
    const { uris, act } = read(request)
    if (uris.length === 0) return reply.code(400).send(NO_URI)
    const restored = suppressions.restoreMemories(uris, act)
    const state = resolveMemoryGovernanceState()
    // Without the service nothing is reported as missing; the restore itself has already happened
    // and stands. The question covers all the addresses asked for, even those that weren't
    // stopped.
    const missing = state.ok
      ? await findMissingMemoryEntries(restored.uris, state.services.browseService)
      : []
    // `false` spreads to nothing, so `note` appears in the answer only when something is gone.
    const note = missing.length > 0 && { note: SOME_ARE_GONE }
    return { success: true, uri: restored.uris[0], ...restored, missing, ...note }
  })

  app.get('/governance/audit', async ({ query }) => ({
    success: true,
    audit: suppressions.listGovernanceAudit(parseInput(Listed, query)),
  }))

  app.get('/governance/equivalence', async ({ query }) => ({
    success: true,
    clusters: clusters.listEquivalenceClusters(parseInput(Listed, query)),
  }))
}
