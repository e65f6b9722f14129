import type { FastifyPluginAsync } from 'fastify'
import type { Rooms } from '../../agent/rooms/index.ts'
import type { Environment } from '../../base/environment.ts'
import type { Datasets } from '../../records/datasets/index.ts'
import type { Work } from '../work/index.ts'
import { type AskNeeds, createMivoAskExecutor } from './answers/mivoAskExecutor.ts'
import { resolveMivoImplementationDir } from './implementationDir.ts'
import { createMivoAuditLogger, type MivoAuditLogger } from './organisation/mivoAuditLogger.ts'
import {
  createMivoGovernanceService,
  type MivoGovernanceService,
} from './organisation/mivoGovernanceService.ts'
import { createMivoStore, type MivoStore } from './organisation/mivoStore.ts'
import { createOrganisationRoutes } from './organisation/organisationRoutes.ts'

export type { MivoAuditLogger } from './organisation/mivoAuditLogger.ts'
export type { MivoStore } from './organisation/mivoStore.ts'
export type { EmployeeRecord } from './organisation/registry.ts'

export interface AssistantNeeds extends AskNeeds {
  rooms: AskNeeds['rooms'] & Pick<Rooms, 'registerParticipantExecutor'>
  datasets: Pick<Datasets, 'buildMivoAskOrgFacts'>
  work: Pick<Work, 'buildRoomWorkFacts' | 'isMivoRoom' | 'takeovers'>
}

/** Below what the answer waits for all of it, so that a slow memory service costs its own figures alone. */
const RECORDED_MEMORY_TIMEOUT_MS = 1000

/** Oza, the assistant that comes with every installation: who it is, and how it answers. */
export interface Assistant {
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
  routes: FastifyPluginAsync
}

export function createAssistant(env: Environment, needs: AssistantNeeds): Assistant {
  const mivoStore = createMivoStore(env)
  const mivoAuditLogger = createMivoAuditLogger(env)
  const mivoGovernanceService = createMivoGovernanceService(mivoStore, mivoAuditLogger)
  return {
    mivoStore,
    mivoAuditLogger,
    mivoGovernanceService,
    routes: createOrganisationRoutes(env, mivoGovernanceService, mivoAuditLogger),
    resolveMivoImplementationDir,
    answerInRooms() {
      // Memories and standing instructions join here as soon as somebody offers them.
      const executor = createMivoAskExecutor(env, needs, {
        orgFacts: (question) =>
          needs.datasets.buildMivoAskOrgFacts(question, { memoryTimeoutMs: RECORDED_MEMORY_TIMEOUT_MS }),
        workFacts: ({ room, inbound }) =>
          needs.work.buildRoomWorkFacts({ room, inbound, isMivoRoom: needs.work.isMivoRoom(room) }),
        takeover: needs.work.takeovers,
      })
      needs.rooms.registerParticipantExecutor('mivo', executor)
    },
  }
}
