/*
 * Builds everything that deliveries offer and hands it out as one object of functions and route
 * plugins. The stores come first, then the parts that lean on them, then processing, submission,
 * the end of a run, undo and recovery, where later ones are given functions of earlier ones. What
 * has to be common, above all the stores and the owner, is made once per call and passed along.
 * The result is flat: callers see one set of functions and not which part each comes from. When a
 * workspace departs, its previews are forgotten and its store is removed.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { createCapture } from './content/capture.ts'
import { createMemberIndexes, findMember, type MemberIndexNeeds } from './content/memberIndexes.ts'
import { createPlaces, type PlacesNeeds } from './content/places.ts'
import { DELIVERY_DEFAULT_ENTRY } from './declaration/declaration.ts'
import { DELIVERY_TITLE_MAX } from './declaration/texts.ts'
import { createDeliveryEvents, type EventsNeeds } from './events.ts'
import { isSystemMemberPath, normalizeRelativePath } from './paths.ts'
import { createBundlePreviews } from './preview/bundlePreviews.ts'
import { createListings, type Listings } from './reads/listings.ts'
import {
  createReadDeliveryRevision,
  type ReadDeliveryRevision,
  type ReadRevisionNeeds,
} from './reads/readRevision.ts'
import { createGetRevisionAsFile, type GetRevisionAsFile } from './reads/revisionAsFile.ts'
import {
  createRevisionContents,
  type RevisionContentNeeds,
  type RevisionContents,
} from './reads/revisionContent.ts'
import { createRunReads, type RunReads } from './reads/runReads.ts'
import { createRecovery, type Recovery, type RecoveryNeeds } from './recovery.ts'
import { createProcessing, type ProcessingNeeds } from './requests/processing.ts'
import { createStorageGuard, type StorageGuardNeeds } from './requests/storageGuard.ts'
import { createSubmission, type Submission } from './requests/submission.ts'
import { createDeliveryRoutes, type RoutesNeeds } from './routes.ts'
import { createTellLateDeliveries, type LateDeliveriesNeeds } from './runCard/lateDeliveries.ts'
import {
  aggregateProjectDeliverables,
  type DeliverablesLook,
  type DeliverablesNeeds,
} from './runCard/projectDeliverables.ts'
import {
  applyDeliveryRefsToSummary,
  buildDeliveryOnlySummary,
  latestRefPerDelivery,
} from './runCard/runDeliveryProjection.ts'
import { applyRunOutcomeFields, type ChangedFile } from './runCard/runFileClassification.ts'
import { createRunEnd, type RunEnd, type RunEndNeeds } from './runEnd/runEnd.ts'
import { type Capabilities, createCapabilities } from './runtime/capabilities.ts'
import { createRuntimeDeliveryRoutes } from './runtime/routes.ts'
import { createDeliveryStores, DELIVERIES_DAMAGED, type DeliveryStore } from './store/deliveryStores.ts'
import { newOwner } from './store/owner.ts'
import type { PublicationBaseline } from './store/undoOperations.ts'
import { createUndo, type Undo, type UndoNeeds } from './undo/undoRun.ts'

export type { RunDeliveries } from './runCard/runDeliveryProjection.ts'
export type { RunOfSkills } from './runEnd/obligations.ts'

/**
 * One object has to meet the needs of all these parts at once, and createDeliveries passes that
 * same object on to the parts that ask for something. When a part comes to need more, the type
 * error shows where createDeliveries is called.
 */
export type DeliveriesNeeds = MemberIndexNeeds &
  PlacesNeeds &
  StorageGuardNeeds &
  EventsNeeds &
  ProcessingNeeds &
  RunEndNeeds &
  UndoNeeds &
  RecoveryNeeds &
  LateDeliveriesNeeds &
  DeliverablesNeeds &
  RevisionContentNeeds &
  ReadRevisionNeeds &
  RoutesNeeds

/** Functions that need no neighbour, also at hand for whoever has the deliveries. */
const pureFunctions = {
  normalizeRelativePath,
  isSystemMemberPath,
  DELIVERY_DEFAULT_ENTRY,
  DELIVERY_TITLE_MAX,
  findMember,
  applyDeliveryRefsToSummary,
  buildDeliveryOnlySummary,
  latestRefPerDelivery,
}

type PureFunctions = typeof pureFunctions

/**
 * What the runs of a workspace hand over: single files, or folders as a whole. Every revision keeps its exact bytes for
 * good; it can be withdrawn and brought back, and never changes.
 */
export interface Deliveries
  extends Submission,
    RunEnd,
    Listings,
    RunReads,
    RevisionContents,
    Undo,
    Recovery,
    Pick<Capabilities, 'setRuntimeDeliveryEndpoint' | 'issueDeliveryCapability' | 'closeDeliveryRun'>,
    PureFunctions {
  readDeliveryRevision: ReadDeliveryRevision
  getRevisionAsFile: GetRevisionAsFile
  /**
   * The log, which the imported function takes first, is already filled in here. That is why `run`
   * has the type of its third parameter, index 2.
   */
  applyRunOutcomeFields<Summary extends { stat: object }, File extends ChangedFile>(
    summary: Summary,
    run: Parameters<typeof applyRunOutcomeFields<Summary, File>>[2],
  ): Summary
  aggregateProjectDeliverables(
    sessionMetadata: Record<string, object>,
    look: DeliverablesLook,
  ): ReturnType<typeof aggregateProjectDeliverables>
  /** How far the deliveries are, for a protection point. Fails while an undo holds the workspace. */
  capturePublicationBaseline(projectName: string): PublicationBaseline
  /**
   * Also false for a workspace without deliveries, and for one whose deliveries are damaged.
   */
  isHeldByUndo(projectName: string): boolean
  /** For the pages. */
  routes: FastifyPluginAsync
  /** For scripts on this machine, with a credential of their own. */
  runtimeRoutes: FastifyPluginAsync
  /** For shown pages, which have no origin. */
  previewRoutes: FastifyPluginAsync
}

/**
 * The lines stand in the order of dependence. `recovery`, for instance, takes functions of
 * `processing` and `undo` as well as `tellLateDeliveries`, which in turn needs `reads`; moving one
 * up would use a constant before it is set.
 */
export function createDeliveries(env: Environment, needs: DeliveriesNeeds): Deliveries {
  const stores = createDeliveryStores(env)
  const events = createDeliveryEvents(env, needs, stores)
  const places = createPlaces(env, needs)
  const indexes = createMemberIndexes(needs)
  const capture = createCapture(env, indexes)
  const storageGuard = createStorageGuard(env, needs, indexes)
  // newOwner is called once, so whoever gets `parts` acts under the same owner.
  const parts = { owner: newOwner(), stores, events, places, indexes, capture, storageGuard }

  const processing = createProcessing(env, needs, parts)
  const submission = createSubmission(env, { ...parts, ...processing })
  const reads = createRunReads(stores)
  const runEnd = createRunEnd(env, needs, { ...parts, ...processing, ...submission, reads })
  const undo = createUndo(env, needs, parts)
  const tellLateDeliveries = createTellLateDeliveries(needs, { stores, reads })
  const recovery = createRecovery(env, needs, { ...parts, ...processing, ...undo, tellLateDeliveries })
  const listings = createListings(stores)
  const contents = createRevisionContents(needs, stores, indexes)
  const capabilities = createCapabilities()
  // The plugin is split off under its own name because `routes` in the result is the one for the
  // pages. The functions that remain go to the pages' routes below and aren't part of the result.
  const { routes: previewRoutes, ...previews } = createBundlePreviews(env, contents, events)
  // Previews are held in memory, apart from the stores. If only the store were removed, their
  // handles would stay known until they expire.
  env.departures.workspace.add(({ projectName }) => {
    previews.forgetPreviews(projectName)
    // Sealed bytes stay.
    return stores.remove(projectName)
  })

  /** A damaged file costs the workspace its deliveries until somebody mends it, and not its protection points as well. */
  function unlessDamaged<T>(projectName: string, read: (store: DeliveryStore) => T, otherwise: T): T {
    // The store is looked up inside the try as well, so damage that shows on opening it is treated
    // like damage that `read` runs into.
    try {
      const store = stores.existing(projectName)
      return store ? read(store) : otherwise
    } catch (error) {
      // Any other error goes on to the caller, which is how capturePublicationBaseline can still
      // fail while an undo holds the workspace.
      if (codeOf(error) !== DELIVERIES_DAMAGED) throw error
      env.log.error('[Delivery] the deliveries of a workspace are damaged', projectName)
      return otherwise
    }
  }

  // Where two spreads share a name, the later one wins, and the names written out below win over
  // spreads above them.
  return {
    ...pureFunctions,
    ...submission,
    ...runEnd,
    ...undo,
    ...recovery,
    ...listings,
    ...reads,
    ...contents,
    ...capabilities,
    getRevisionAsFile: createGetRevisionAsFile(contents),
    readDeliveryRevision: createReadDeliveryRevision(needs, stores, contents),
    // Inside the arrow the name means the imported function, not this property, so nothing calls
    // itself here or in the next line.
    applyRunOutcomeFields: (summary, run) => applyRunOutcomeFields(env.log, summary, run),
    aggregateProjectDeliverables: (metadata, look) => aggregateProjectDeliverables(needs, metadata, look),
    // Without a readable store the baseline is epoch 0 with no states, so a protection point can
    // be made all the same.
    capturePublicationBaseline: (projectName) =>
      unlessDamaged(projectName, (store) => store.capturePublicationBaseline(), { epoch: 0, states: {} }),
    // An undo counts as holding the workspace for as long as the store names an active one.
    isHeldByUndo: (projectName) =>
      unlessDamaged(projectName, (store) => store.getPublicationControl().activeUndo !== null, false),
    routes: createDeliveryRoutes(env, needs, { ...listings, ...reads, ...contents, ...previews }),
    runtimeRoutes: createRuntimeDeliveryRoutes(env, {
      ...capabilities,
      ...submission,
      ...reads,
      ...events,
      stores,
    }),
    previewRoutes,
  }
}
