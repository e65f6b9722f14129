/*
 * Assembles everything about delegated works into one object for the rest of the server. The store
 * is created at once, and listeners keep it in step with workspaces that are renamed or removed.
 * The services proper sit in a layer that is imported only when one of their functions is first
 * needed. Takeovers, background work and that layer refer to one another, so some are passed as
 * functions that look up their target when called. They all share one store, one clock and one
 * writer of notices.
 */
import { basename } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import type { VerifiedRoom } from '../../agent/rooms/index.ts'
import { atFirstUse, functionsAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { systemClock } from '../routines/clock.ts'
import { type BackgroundWork, type BackgroundWorkNeeds, createBackgroundWork } from './backgroundWork.ts'
import {
  createExecutionSessions,
  type ExecutionSessions,
  type ExecutionSessionsNeeds,
} from './executionSessions.ts'
import type { HandoffService } from './handoff/handoffService.ts'
import type { LayerNeeds } from './layer.ts'
import { createIsOthersRun, type IsOthersRun } from './othersRuns.ts'
import { parseWorkBlockerCard, renderWorkBlockerText } from './reports/blockerCard.ts'
import { createNoticeWriter, type NoticeWriterNeeds } from './reports/noticeWriter.ts'
import { parseWorkResultCard, renderWorkResultText } from './reports/resultCard.ts'
import { createWithdrawnResults, type WithdrawnResults } from './reports/withdrawnResults.ts'
import { createResolveWorkNames, type ResolveWorkNames, type WorkNamesNeeds } from './reports/workNames.ts'
import { parseWorkNotice, projectHandoffConfirmNotice, renderWorkNoticeText } from './reports/workNotice.ts'
import { createWorkRoutes, type WorkRoutesNeeds } from './routes.ts'
import type { WorkService } from './service/index.ts'
import { createWorkStore, type WorkStore, type WorkStoreNeeds } from './store/index.ts'
import {
  createReadRoomRequests,
  type ReadRoomRequests,
  type RoomRequestsNeeds,
} from './takeover/roomRequests.ts'
import { type BuildRoomWorkFacts, createBuildRoomWorkFacts } from './takeover/roomWorkFacts.ts'
import { takeoverServiceContext } from './takeover/takeoverContext.ts'
import {
  createTakeoverService,
  type TakeoverService,
  type TakeoverServiceNeeds,
  takeoverClientView,
} from './takeover/takeoverService.ts'
import { workInboxToolDenial } from './workInbox.ts'

export type { ExecutionSessions } from './executionSessions.ts'
export type { HandoffService } from './handoff/handoffService.ts'
export type { WorkContext, WorkService } from './service/index.ts'
export type { ReadRoomRequests } from './takeover/roomRequests.ts'
export type { RoomWorkFacts } from './takeover/roomWorkFacts.ts'
export type { TakeoverService } from './takeover/takeoverService.ts'

/**
 * The sum of what the single parts ask for; `createWork` hands the same object on to them whole.
 */
export type WorkNeeds = BackgroundWorkNeeds &
  ExecutionSessionsNeeds &
  LayerNeeds &
  NoticeWriterNeeds &
  RoomRequestsNeeds &
  TakeoverServiceNeeds &
  WorkNamesNeeds &
  WorkRoutesNeeds &
  WorkStoreNeeds

/** Functions that need no store, also at hand for whoever has the works. */
const pureFunctions = {
  parseWorkResultCard,
  renderWorkResultText,
  parseWorkBlockerCard,
  renderWorkBlockerText,
  parseWorkNotice,
  renderWorkNoticeText,
  projectHandoffConfirmNotice,
  takeoverClientView,
  takeoverServiceContext,
  workInboxToolDenial,
}

type PureFunctions = typeof pureFunctions

/**
 * Delegated works: what a user has asked the assistant to see to, and what a workspace does in their absence until it is
 * done. Every work has a contract, attempts, and a conversation to which it reports.
 */
export interface Work
  extends PureFunctions,
    BackgroundWork,
    ExecutionSessions,
    Pick<WithdrawnResults, 'isResultUndone'> {
  continuousWorkStore: WorkStore
  /**
   * One object with the functions of both services, which is why it can also be passed to the
   * routes as `handoff`.
   */
  continuousWorkService: WorkService & HandoffService
  takeovers: TakeoverService
  resolveWorkNames: ResolveWorkNames
  /** For whoever answers in a room. */
  buildRoomWorkFacts: BuildRoomWorkFacts
  readRoomRequests: ReadRoomRequests
  isMivoRoom(room: VerifiedRoom): boolean
  isOthersRun: IsOthersRun
  routes: FastifyPluginAsync
}

export function createWork(env: Environment, needs: WorkNeeds): Work {
  const store = createWorkStore(env, needs, systemClock)
  env.arrivals.workspace.add(({ projectName, folder, formerly }) => {
    // Without a former place the workspace is simply new, and nothing stored refers to it yet.
    if (!formerly) return
    const name = basename(folder)
    store.followFolderName(projectName, name)
    // Hand-offs know their target by folder name, so both names are needed: a move from `/w/old`
    // to `/w/new` calls this with `old` and `new`.
    store.followHandoffTarget(basename(formerly.folder), name)
  })
  env.departures.workspace.add(({ folder }) => {
    try {
      // Uses the folder's name, the same key by which targets are followed on a rename.
      store.withdrawHandoffDraftsTo(basename(folder))
    } catch (error) {
      // Works that can't be read must keep nobody from deleting a workspace.
      env.log.error('[ContinuousWork] hand-offs to a removed workspace not withdrawn:', messageOf(error))
    }
  })
  const notices = createNoticeWriter(needs)
  const withdrawn = createWithdrawnResults(needs, store)
  const namesOf = createResolveWorkNames(needs)
  // `background` is declared further down, so it may be read only when this is called. Reading it
  // here directly would throw a ReferenceError.
  const executionReady = () => background.executionReady()
  const parts = { store, clock: systemClock, notices, namesOf, executionReady }
  const isMivoRoom = ({ projectPath, displayName }: VerifiedRoom) =>
    needs.permissions.isMivoProject({ fullPath: projectPath, displayName })
  // `hands` is passed as a function because it doesn't exist yet: takeovers need the hands, the
  // hands come from the layer, and the layer is built with the takeovers.
  const takeovers: TakeoverService = createTakeoverService(env, needs, { ...parts, hands: () => hands })
  // The import sits inside the function, so `layer.ts` isn't loaded through here until something
  // asks for it. `hands`, `service` and the background work all go through this one loader.
  const loadLayer = atFirstUse(async () => {
    const { createLayer } = await import('./layer.ts')
    return createLayer(env, needs, { ...parts, takeovers, isMivoRoom })
  })
  const hands = functionsAtFirstUse(async () => (await loadLayer()).hands)
  // Stands in for both services before the layer is there. If the two had a function of the same
  // name, the one from `handoff` would win, as it is spread last.
  const service = functionsAtFirstUse<WorkService & HandoffService>(async () => {
    const layer = await loadLayer()
    return { ...layer.service, ...layer.handoff }
  })
  // Gets the loader and not the layer, so creating it here doesn't require the layer to be loaded.
  const background = createBackgroundWork(env, needs, { loadLayer, takeovers })

  return {
    ...pureFunctions,
    // Must stay below the spread of `pureFunctions`, whose plain parser it replaces. Users of this
    // object get each parsed card after `withdrawn.inCard` has seen it.
    parseWorkResultCard: (content) => withdrawn.inCard(parseWorkResultCard(content)),
    isResultUndone: withdrawn.isResultUndone,
    ...background,
    ...createExecutionSessions(env.log, needs, { store, service }),
    continuousWorkStore: store,
    continuousWorkService: service,
    takeovers,
    resolveWorkNames: namesOf,
    buildRoomWorkFacts: createBuildRoomWorkFacts(env, needs, { service, takeovers }),
    readRoomRequests: createReadRoomRequests(env.log, needs),
    isMivoRoom,
    isOthersRun: createIsOthersRun(env, store),
    routes: createWorkRoutes(env.log, needs, { service, handoff: service, takeovers, isMivoRoom }),
  }
}
