/*
 * Assembles the assistant into one object out of an environment and the services it is handed. The
 * store and the audit logger come first, because the organisation's service and the drafts share
 * both, and the standing instructions share the logger. The finished parts are spread into the
 * result, while their route plugins are gathered apart and registered together by `routes`. Code
 * for advice, preset skills and answers in rooms is imported only when it is called for. Answers
 * in rooms also need `answerInRooms` to be called, since creating the assistant registers no
 * executor.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Rooms } from '../../agent/rooms/index.ts'
import { functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import type { Datasets } from '../../records/datasets/index.ts'
import type { Memory } from '../../records/memory/index.ts'
import type { Work } from '../work/index.ts'
import { type AiHealth, createAiHealth } from './aiHealth.ts'
import type { AskNeeds } from './answers/mivoAskExecutor.ts'
import type { ChangeAdviceNeeds, createAdviseOnChange } from './changeAdvice.ts'
import { createDrafts, type DraftNeeds, type Drafts } from './drafts/index.ts'
import { createDuties, type Duties, type DutiesNeeds } from './duties/index.ts'
import { resolveMivoImplementationDir } from './implementationDir.ts'
import { createInstructionRoutes } from './instructions/instructionRoutes.ts'
import {
  createStandingContext,
  type StandingContext,
  type StandingContextNeeds,
} from './instructions/standingContext.ts'
import { createStandingInstructions, type StandingInstructions } from './instructions/standingInstructions.ts'
import {
  createIsInUsersWords,
  type IsInUsersWords,
  type OwnWordsNeeds,
} from './instructions/usersOwnWords.ts'
import { createMivoAuditLogger, type MivoAuditLogger } from './organisation/mivoAuditLogger.ts'
import {
  createMivoGovernanceService,
  type MivoGovernanceService,
} from './organisation/mivoGovernanceService.ts'
import { createMivoStore, type MivoStore } from './organisation/mivoStore.ts'
import { createOrganisationRoutes } from './organisation/organisationRoutes.ts'
import { createOwnTurns, type OwnTurns, type OwnTurnsNeeds } from './ownTurns.ts'
import type { EnsurePresetSkills, PresetSkillsNeeds } from './presetSkills.ts'
import { type RenameNeeds, runAssistantRenameMigration } from './renameAssistant.ts'

export type { PlaybookFact } from './duties/playbookFacts.ts'
export type { MivoAuditLogger } from './organisation/mivoAuditLogger.ts'
export type { MivoStore } from './organisation/mivoStore.ts'
export type { EmployeeRecord } from './organisation/registry.ts'

/**
 * One object has to satisfy the needs of all the parts, so `needs` can be passed on whole and each
 * part sees just its own share of it.
 */
export type AssistantNeeds = AskNeeds &
  ChangeAdviceNeeds &
  DraftNeeds &
  DutiesNeeds &
  OwnTurnsNeeds &
  OwnWordsNeeds &
  PresetSkillsNeeds &
  RenameNeeds &
  StandingContextNeeds & {
    /**
     * What is picked from these four services is used in this module by `answerInRooms` alone, so
     * their members aren't touched here while the assistant is being created.
     */
    rooms: Pick<Rooms, 'registerParticipantExecutor'>
    datasets: Pick<Datasets, 'buildMivoAskOrgFacts'>
    memory: Pick<Memory, 'readQuickAnswerMemories' | 'recordInjections'>
    work: Pick<Work, 'buildRoomWorkFacts' | 'isMivoRoom' | 'takeovers'>
  }

/** Below what the answer waits for all of it, so that a slow memory service costs its own figures alone. */
const RECORDED_MEMORY_TIMEOUT_MS = 1000

/** Oza, the assistant that comes with every installation: who it is, and how it answers. */
export interface Assistant
  extends AiHealth,
    Omit<Drafts, 'routes'>,
    Omit<Duties, 'routes'>,
    OwnTurns,
    Pick<StandingContext, 'prepareOzaStandingTurn'> {
  /** The folder of its persona and of its duties' texts. Fails when it wasn't installed. */
  resolveMivoImplementationDir: typeof resolveMivoImplementationDir
  /** From now on it answers when somebody asks it something beside a conversation. */
  answerInRooms(): void
  /** The organisation that it administers: who is employed and works where. */
  mivoStore: MivoStore
  /** Everything that was done to the organisation, and by whom. */
  mivoAuditLogger: MivoAuditLogger
  /** The workspaces of the organisation. */
  mivoGovernanceService: MivoGovernanceService
  /** What each user wants it to do from now on. */
  standingInstructions: StandingInstructions
  isInUsersWords: IsInUsersWords
  /** Explains what the organisation has changed for its member. */
  adviseOnChange: ReturnType<typeof createAdviseOnChange>
  ensureMivoPresetSkills: EnsurePresetSkills
  /** Its workspace no longer goes by a former name. */
  runAssistantRenameMigration(): Promise<string[]>
  routes: FastifyPluginAsync
}

/**
 * The order of the constants follows what each part takes: whatever is passed to a later `create`
 * call must already exist.
 */
export function createAssistant(env: Environment, needs: AssistantNeeds): Assistant {
  const mivoStore = createMivoStore(env)
  const mivoAuditLogger = createMivoAuditLogger(env)
  const mivoGovernanceService = createMivoGovernanceService(mivoStore, mivoAuditLogger)
  const standingInstructions = createStandingInstructions(env, mivoAuditLogger)
  // Both functions read through the same standing instructions. The first stays inside and feeds
  // the answers in rooms, the second is handed out for conversations.
  const { readOzaStandingBlocks, prepareOzaStandingTurn } = createStandingContext(
    env.log,
    needs,
    standingInstructions,
  )
  const drafts = createDrafts(env, needs, { store: mivoStore, auditLogger: mivoAuditLogger })
  const aiHealth = createAiHealth()
  const ownTurns = createOwnTurns(needs)
  // The duties get the same `ownTurns` and `aiHealth` objects whose members are spread into the
  // result below, so both sides work with one instance.
  const duties = createDuties(env, needs, { ownTurns, aiHealth })
  // The plugins are made once here, but nothing is served before `routes` registers them.
  const routes = [
    createOrganisationRoutes(env, mivoGovernanceService, mivoAuditLogger),
    drafts.routes,
    duties.routes,
    createInstructionRoutes(env, standingInstructions),
  ]
  // In this literal a later key replaces an earlier one of the same name, so the spreads have to
  // stay at the top.
  return {
    ...aiHealth,
    ...ownTurns,
    ...drafts,
    ...duties,
    mivoStore,
    mivoAuditLogger,
    mivoGovernanceService,
    standingInstructions,
    isInUsersWords: createIsInUsersWords(env.log, needs),
    // The module is loaded at the first call, and a failed import rejects that call instead of
    // hindering the start. A new adviser is made for each change, so nothing in its closure lasts
    // from one call to the next.
    async adviseOnChange(change) {
      const { createAdviseOnChange } = await import('./changeAdvice.ts')
      return createAdviseOnChange(needs)(change)
    },
    prepareOzaStandingTurn,
    // Loaded on call as well. The second pair of brackets runs the function that was just made, so
    // the caller gets the promise of its work.
    ensureMivoPresetSkills: async () =>
      (await import('./presetSkills.ts')).createEnsurePresetSkills(env, needs)(),
    runAssistantRenameMigration: () => runAssistantRenameMigration(needs),
    // Has to stand below the spreads, since drafts and duties bring a `routes` of their own that
    // would otherwise take its place. The plugins are registered one after the other, in the order
    // of the list.
    async routes(app) {
      for (const each of routes) await app.register(each)
    },
    resolveMivoImplementationDir,
    answerInRooms() {
      // The import sits inside the callback, so the executor can be registered below without
      // waiting for its module.
      const executor = functionsAtFirstUse(async () => {
        const { createMivoAskExecutor } = await import('./answers/mivoAskExecutor.ts')
        return createMivoAskExecutor(env, needs, {
          orgFacts: (question) =>
            needs.datasets.buildMivoAskOrgFacts(question, { memoryTimeoutMs: RECORDED_MEMORY_TIMEOUT_MS }),
          // Memories are looked up for the user whom the room belongs to, with the incoming text
          // as the query.
          memoryFacts: ({ room, inbound }) =>
            needs.memory.readQuickAnswerMemories({ userId: room.userId, text: inbound.text }),
          recordInjections: (uris, where) => needs.memory.recordInjections(uris, where),
          workFacts: ({ room, inbound }) =>
            needs.work.buildRoomWorkFacts({ room, inbound, isMivoRoom: needs.work.isMivoRoom(room) }),
          // The standing instructions are kept under the user's id as text, hence `String`. A
          // block that can't be read arrives as null and doesn't reject the answer.
          standingFacts: async ({ room }) => readOzaStandingBlocks(String(room.userId)),
          takeover: needs.work.takeovers,
        })
      })
      needs.rooms.registerParticipantExecutor('mivo', executor)
    },
  }
}
