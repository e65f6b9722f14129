/*
 * Puts the memory feature together and hands it out as one object. createMemory builds the parts
 * in the order in which they need each other, all on one governance database, and passes functions
 * rather than results between them, so that owner, configuration and suppressions are read at the
 * time of use. Before a turn, memories are looked up and turned into text for the prompt; after
 * it, the turn goes to the archive. Two departure handlers clear what is kept of deleted
 * conversations and workspaces, and the routes offer the same parts over HTTP to the memory owner.
 */
import type { FastifyPluginAsync } from 'fastify'
import { userWordsOf } from '../../../contracts/conversation/injectedPromptContext.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import type { SessionState } from '../../workspaces/sessions/index.ts'
import { createExperiences, type ExperiencesNeeds } from './experiences/experiences.ts'
import type { RoutineExperiences } from './experiences/routineExperiences.ts'
import { type AdjudicationNeeds, createAdjudication } from './governance/adjudication.ts'
import { addBrowseRoutes, memoryOff } from './governance/browseRoutes.ts'
import { createEquivalenceClusters } from './governance/equivalence.ts'
import { createGovernanceDatabase, type GovernanceDatabase } from './governance/governanceDatabase.ts'
import { createIsKeyOf } from './governance/keyOwners.ts'
import { createMemorySources } from './governance/memoryDiff.ts'
import { governedMemoryType, normalizeMemoryUri } from './governance/memoryUris.ts'
import { addSuppressionRoutes } from './governance/suppressionRoutes.ts'
import { createSuppressions, type Suppressions } from './governance/suppressions.ts'
import { createMemoryTraces, type MemoryTraces } from './governance/traces.ts'
import { type BlockNeeds, createBuildMemoryBlock, moveKeptBlock } from './recall/memoryBlock.ts'
import { createPromptContext, type PromptContext, type PromptContextNeeds } from './recall/promptContext.ts'
import { createReadQuickAnswerMemories } from './recall/quickAnswers.ts'
import { createRoutineArchive, type RoutineArchive } from './routineArchive/routineArchive.ts'
import type { RoutineArchiveNeeds } from './routineArchive/routineRuns.ts'
import { shouldSkipArchiveForPureRetrieval } from './service/archivePolicy.ts'
import { createConversationSessions } from './service/conversationSession.ts'
import { createDiscoveryMemory } from './service/discoveryMemory.ts'
import { createMemoryAccess, type MemoryAccess, type MemoryAccessNeeds } from './service/memoryAccess.ts'
import { createMemoryConfig } from './service/memoryConfig.ts'
import { createMemoryServices, type MemoryServices } from './service/memoryServices.ts'
import { addServiceRoutes } from './service/serviceRoutes.ts'
import { createTurnArchive, type FinishedTurn, type TurnArchiveNeeds } from './service/turnArchive.ts'

/**
 * Several parts want a field of the same name, each with its own methods. The intersections ask
 * for one object that serves them all, so a new need of a part shows up here as a type error at
 * the caller.
 */
export interface MemoryNeeds extends MemoryAccessNeeds, AdjudicationNeeds {
  catalogue: ExperiencesNeeds['catalogue'] & RoutineArchiveNeeds['catalogue']
  models: AdjudicationNeeds['models'] & ExperiencesNeeds['models']
  routines: ExperiencesNeeds['routines'] & RoutineArchiveNeeds['routines']
  runs: PromptContextNeeds['runs'] & TurnArchiveNeeds['runs']
  /**
   * Covers the kept memory block, the prompt context, the routine archive and the deletion of a
   * session's context when its conversation goes.
   */
  sessions: BlockNeeds['sessions'] &
    PromptContextNeeds['sessions'] &
    Pick<SessionState, 'deleteSessionContext'> &
    RoutineArchiveNeeds['sessions']
}

/**
 * What was said once is there again when it helps. Memories lie in a service outside; the house keeps whose they are,
 * where they came from and went, and what their owner has stopped. Without the service everything else works.
 */
export interface Memory
  extends PromptContext,
    RoutineExperiences,
    Pick<RoutineArchive, 'presentRoutineArchive' | 'startRoutineArchive'>,
    Pick<GovernanceDatabase, 'getMemoryGovernanceDbPath'>,
    Pick<MemoryAccess, 'isOfMemoryOwner'>,
    Pick<MemoryServices, 'invalidateOpenVikingServices' | 'resolveMemoryGovernanceState'>,
    Pick<MemoryTraces, 'aliasInjectionConversation' | 'getInjectionsForConversation' | 'recordInjections'>,
    Pick<Suppressions, 'getActiveSuppressedUriSet' | 'listSuppressions' | 'suppressMemories'> {
  normalizeMemoryUri: typeof normalizeMemoryUri
  governedMemoryType: typeof governedMemoryType
  /** What is remembered for the words; empty when nothing is. */
  buildSessionMemoryBlock(request: { userId?: string; query?: string }): Promise<{ text: string }>
  readQuickAnswerMemories: ReturnType<typeof createReadQuickAnswerMemories>
  /** What `publishMasterDataDiscovery` of the datasets needs. */
  discoveryMemory: ReturnType<typeof createDiscoveryMemory>
  /** Tells the memory service of a turn that is over. Nobody waits for it, and it never fails. */
  archiveConversationMemory(turn: FinishedTurn & { userId: string; memoryInjected: boolean }): void
  routes: FastifyPluginAsync
}

export function createMemory(env: Environment, needs: MemoryNeeds): Memory {
  const { log, departures } = env
  // Database and access need each other. The arrow puts off reading `access` until the owner is
  // asked for; passing access.memoryOwner directly would throw, because the constant is not yet
  // initialized on this line.
  const database = createGovernanceDatabase(env, () => access.memoryOwner())
  const access = createMemoryAccess(env, needs, createIsKeyOf(env, database))
  const services = createMemoryServices(env, createMemoryConfig(env, access))
  // Taken out for use on their own. getOpenVikingServices is called again at each use below, and
  // its result is not stored here, so an invalidation is not bypassed by an old reference.
  const { getOpenVikingServices, resolveMemoryGovernanceState } = services

  const suppressions = createSuppressions(env, database, access.memoryOwner)
  const traces = createMemoryTraces(env, database, access.memoryOwner)
  const clusters = createEquivalenceClusters(env, database, access.memoryOwner)
  // Built on the traces, and shared by the turn archive, the routine archive and the backfill
  // route.
  const sources = createMemorySources(env, traces)
  const createSession = createConversationSessions(log)
  const adjudicateMemoryEquivalence = createAdjudication(env, needs, clusters)
  const parts = { suppressions, clusters, adjudicateMemoryEquivalence }
  const buildMemoryBlock = createBuildMemoryBlock(env, needs, parts)
  // One flat object for both the prompt context and the quick answers. Where two parts had a
  // function of the same name, the later spread would win, so the order matters when a part gains
  // a method.
  const recall = { ...access, ...services, ...suppressions, ...traces, buildMemoryBlock, createSession }
  const { archiveTurn } = createTurnArchive(env, needs, createSession, sources)

  // Reads the configuration at each call and renames its fields: tenantId becomes accountId,
  // defaultUserId becomes ovUserId.
  const binding = () => {
    const { tenantId: accountId, defaultUserId: ovUserId } = getOpenVikingServices().config
    return { accountId, ovUserId }
  }
  const experiences = createExperiences(env, needs, database, {
    identity: binding,
    // Unlike identity, this gives null while the governance state is not ok, so a reader has to
    // cope with having no identity.
    readableIdentity: () => (resolveMemoryGovernanceState().ok ? binding() : null),
  })
  const routineArchive = createRoutineArchive(
    env,
    needs,
    { ...experiences, ...sources, getOpenVikingServices },
    database,
  )

  // Works from the inside out: first the traces of all sessions, then each session's context in
  // turn, then the routine archive. Each step is awaited, so a deletion that rejects ends the
  // handler before the steps after it.
  departures.conversation.add(async ({ projectName, sessionIds }) => {
    database.unlessDamaged(() => {
      for (const sessionId of sessionIds) traces.forgetTraces('conversation_id', sessionId)
    })
    for (const sessionId of sessionIds) await needs.sessions.deleteSessionContext(sessionId)
    await routineArchive.forgetConversations({ projectName, sessionIds })
  })
  // The project name is the workspace id here. Traces are found again only if they were recorded
  // with that same name as their workspaceId.
  departures.workspace.add(({ projectName }) =>
    database.unlessDamaged(() => {
      experiences.forgetWorkspace(projectName)
      traces.forgetTraces('workspace_id', projectName)
    }),
  )

  return {
    getMemoryGovernanceDbPath: database.getMemoryGovernanceDbPath,
    isOfMemoryOwner: access.isOfMemoryOwner,
    // The order counts: the routine archive holds getOpenVikingServices too, and whatever it reads
    // while noting its binding should come after the old services were dropped.
    invalidateOpenVikingServices() {
      services.invalidateOpenVikingServices()
      routineArchive.noteArchiveBinding()
    },
    resolveMemoryGovernanceState,
    // Two things move to the new id: the kept block, which nobody waits for, and the injection
    // log. The number answered counts log rows alone and may be there before the block has moved.
    aliasInjectionConversation(fromId, toId) {
      void moveKeptBlock(needs, fromId, toId)
      return traces.aliasInjectionConversation(fromId, toId)
    },
    getInjectionsForConversation: traces.getInjectionsForConversation,
    recordInjections: traces.recordInjections,
    getActiveSuppressedUriSet: suppressions.getActiveSuppressedUriSet,
    listSuppressions: suppressions.listSuppressions,
    suppressMemories: suppressions.suppressMemories,
    normalizeMemoryUri,
    governedMemoryType,
    ...experiences,
    presentRoutineArchive: routineArchive.presentRoutineArchive,
    startRoutineArchive: routineArchive.startRoutineArchive,
    ...createPromptContext(env, needs, recall),
    readQuickAnswerMemories: createReadQuickAnswerMemories(recall),
    discoveryMemory: createDiscoveryMemory(services, createSession),

    // A blank query or another user gets an empty text without the service being asked. No
    // conversationId is passed on, so the block is neither looked up among the kept ones nor kept.
    async buildSessionMemoryBlock({ userId, query = '' }) {
      if (query.trim() === '' || !access.isOfMemoryOwner(userId)) return { text: '' }
      return buildMemoryBlock(getOpenVikingServices(), { query })
    },

    // userId and memoryInjected serve the checks alone and are taken out here; the rest of the
    // turn goes on to the archive.
    archiveConversationMemory({ userId, memoryInjected, ...turn }) {
      try {
        // The checks and the archive both get these extracted words in place of the raw message,
        // so a message that holds nothing else ends as an empty string and is not archived.
        const userMessage = userWordsOf(turn.userMessage)
        // What the host has said and got to hear stays at home.
        if (userMessage === '' || !access.isOfMemoryOwner(userId)) return
        if (shouldSkipArchiveForPureRetrieval({ userMessage, memoryInjected })) return
        archiveTurn({ ...turn, userMessage }, getOpenVikingServices())
      } catch (error) {
        log.warn('[OpenViking] A turn was not archived:', messageOf(error))
      }
    },

    // The inner register gives these routes a Fastify scope of their own. The error answers and
    // the owner check below hold for everything under the prefix and do not reach the routes of
    // the rest of the app.
    routes: async (app) => {
      await app.register(
        async (routes) => {
          answerErrors(routes, 'settings', log)
          // One key is one person: for everybody else there is no memory here.
          routes.addHook('preHandler', async (request, reply) => {
            // Returning nothing lets the request go on to its handler. For others the reply is
            // sent and returned, which tells Fastify that the request is finished.
            if (access.isOfMemoryOwner(request.user.id)) return
            return reply.code(503).send(memoryOff('memory-disabled'))
          })
          addSuppressionRoutes(routes, { suppressions, clusters, resolveMemoryGovernanceState })
          // Each group gets a nested scope: it inherits the owner check, while hooks it adds
          // itself stay with it.
          await routes.register(async (own) => experiences.addRoutes(own))
          await routes.register(async (own) =>
            addBrowseRoutes(own, log, { suppressions, traces, resolveMemoryGovernanceState }),
          )
          await routes.register(async (own) =>
            addServiceRoutes(own, log, {
              getOpenVikingServices,
              createSession,
              backfillSources: sources.backfillSources,
              // A function, so that a search sees the suppressions and clusters of that moment and
              // not those of the time when the routes were registered.
              searchRules: () => ({
                suppressed: suppressions.getActiveSuppressedUriSet(),
                clusters: clusters.getEquivalenceClusterMap(),
              }),
            }),
          )
        },
        { prefix: '/api/openviking' },
      )
    },
  }
}
