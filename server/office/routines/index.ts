/*
 * Wires the routines together: `createRoutines` builds each part once and hands it to the parts
 * that need it, then returns one flat object with the functions of most of them and the HTTP
 * routes. The order of construction follows the needs: stores and definitions come first, then the
 * executor, the dispatcher and queue around it, the triggers and schedules, and last the runtime
 * that holds them. A run's way thus leads from a trigger through the queue and dispatcher to the
 * executor. Two hooks on the environment keep confirmations with a moved workspace and cancel runs
 * when an owner leaves.
 */
import type { FastifyPluginAsync } from 'fastify'
import { functionAtFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import { type Clock, systemClock } from './clock.ts'
import { createConfirmedRoutines } from './definitions/confirmedRoutines.ts'
import { type ContextFiles, type ContextFilesNeeds, createContextFiles } from './definitions/contextFiles.ts'
import { createOutputPaths, type OutputPaths } from './definitions/outputPath.ts'
import { createRoutineMemory, getMemoryFilePath, type RoutineMemory } from './definitions/routineMemory.ts'
import {
  createRoutineService,
  type RoutineService,
  type RoutineServiceNeeds,
} from './definitions/routineService.ts'
import { createRoutineVersions, type RoutineVersions } from './definitions/routineVersions.ts'
import { createTasksFile } from './definitions/tasksFile.ts'
import {
  createRecordMailDelivery,
  createRoutineOutputs,
  type RecordMailDelivery,
  type RoutineOutputsNeeds,
} from './execution/routineOutputs.ts'
import { createBuildRoutinePrompt, type RoutinePromptNeeds } from './execution/routinePrompt.ts'
import { toRunUserFacingError } from './execution/runErrorText.ts'
import { createRunSdkAttempt, type RunSdkAttempt } from './execution/runSdkAttempt.ts'
import { createSessionRunExecutor, type SessionRunExecutorNeeds } from './execution/sessionRunExecutor.ts'
import { createRoutineRoutes, type RoutineRoutesNeeds } from './routes.ts'
import { createRoutineHosting, type RoutineHosting, type RoutineHostingNeeds } from './routineHosting.ts'
import { createRoutineRunUser, type RoutineRunUser, type RoutineRunUserNeeds } from './routineRunUser.ts'
import { createRoutineTrust, type RoutineTrust } from './routineTrust.ts'
import { createRunQueue } from './runtime/runQueue.ts'
import {
  createRunDispatcher,
  createTaskRuntime,
  queueLimits,
  type TaskRuntime,
  type TaskRuntimeNeeds,
} from './runtime/taskRuntime.ts'
import { createRoutineSchedules } from './schedule/routineSchedules.ts'
import { createScheduleKernel, type ScheduleKernel } from './schedule/scheduleKernel.ts'
import { createTriggers } from './schedule/triggers.ts'
import { createRunStores, type RunStoreNeeds, type RunStores } from './store/runStore.ts'
import type { RoutineSuggestionsNeeds } from './suggestions/routineSuggestions.ts'

export type { Clock } from './clock.ts'
export type { RoutinePayload } from './definitions/normalizeRoutine.ts'
export type { StarterRoutine } from './definitions/routineService.ts'
export type { MailSummary } from './execution/routineOutputs.ts'
export type { RunUser } from './routineRunUser.ts'
export type { QueuedRun, RunExecutor, StopReason } from './runtime/runQueue.ts'
export type { RunArtifact, RunRow } from './store/runRows.ts'
export type { RunStore } from './store/runStore.ts'

/**
 * An intersection, so the caller passes one object that meets the needs of each part, and the
 * factories below get that object whole. A new need of a part shows up here as a type error at the
 * caller.
 */
export type RoutinesNeeds = ContextFilesNeeds &
  RoutineHostingNeeds &
  RoutineOutputsNeeds &
  RoutinePromptNeeds &
  RoutineRoutesNeeds &
  RoutineRunUserNeeds &
  RoutineServiceNeeds &
  RoutineSuggestionsNeeds &
  RunStoreNeeds &
  SessionRunExecutorNeeds &
  TaskRuntimeNeeds

/**
 * Work that runs by itself: the duties of a workspace at their times, and the queue and run database that they share
 * with the works that are delegated to a workspace.
 */
export interface Routines
  extends TaskRuntime,
    RunStores,
    RoutineService,
    RoutineVersions,
    RoutineMemory,
    RoutineHosting,
    RoutineRunUser,
    Pick<RoutineTrust, 'resolveRoutineApprovalPreset'>,
    Pick<ContextFiles, 'assertRoutineContextFiles'>,
    Pick<OutputPaths, 'assertRoutineOutputPath'> {
  recordMailDelivery: RecordMailDelivery
  /** With a `RunEventSink` for each turn. */
  runSdkAttempt: RunSdkAttempt
  /** For whoever plans instants of their own. */
  createScheduleKernel(): ScheduleKernel
  /**
   * `typeof` ties the type to the function itself, so that a change of its signature can't leave
   * this interface behind.
   */
  getMemoryFilePath: typeof getMemoryFilePath
  toRunUserFacingError: typeof toRunUserFacingError
  routes: FastifyPluginAsync
}

/**
 * The clock given here reaches the stores, the attempts, the executor, the kernel, the schedules
 * and the runtime. Another clock must go in here rather than into a single part, or these would
 * disagree about the time.
 */
export function createRoutines(
  env: Environment,
  needs: RoutinesNeeds,
  { clock = systemClock }: { clock?: Clock } = {},
): Routines {
  const hosting = createRoutineHosting(env, needs)
  const trust = createRoutineTrust(env)
  const runUser = createRoutineRunUser(needs)
  const stores = createRunStores(env, needs, clock)

  const tasksFile = createTasksFile(env)
  const confirmed = createConfirmedRoutines(env)
  const contextFiles = createContextFiles(needs)
  const outputPaths = createOutputPaths(env)
  const versions = createRoutineVersions(env)
  const memory = createRoutineMemory(env)
  // The service sees the other parts as one flat object. Where two of them had a function of the
  // same name, the later spread would win, so names have to stay distinct across the parts.
  const service = createRoutineService(needs, {
    ...tasksFile,
    ...confirmed,
    ...contextFiles,
    ...outputPaths,
    ...versions,
    ...stores,
  })

  const runSdkAttempt = createRunSdkAttempt(env, clock)
  const executor = createSessionRunExecutor(env, needs, {
    ...tasksFile,
    ...confirmed,
    ...memory,
    ...runUser,
    ...trust,
    ...stores,
    ...createRoutineOutputs(needs, outputPaths),
    buildRoutinePrompt: createBuildRoutinePrompt(env, needs, { ...contextFiles, ...memory }),
    runSdkAttempt,
    clock,
  })
  // Gets the function that finds a store, not a store, because each workspace folder has its own.
  // The executor has to exist by now, and the queue on the next line needs the dispatcher.
  const dispatcher = createRunDispatcher(stores.getRunStore, executor)
  const queue = createRunQueue(env.log, dispatcher, queueLimits(env))
  const kernel = createScheduleKernel(env, clock)
  const triggers = createTriggers(env, { ...stores, ...confirmed, queue, trust })
  const schedules = createRoutineSchedules(env, { ...triggers, ...tasksFile, ...stores, kernel, clock })
  const recordMailDelivery = createRecordMailDelivery(stores)
  // Takes the same kernel, queue and dispatcher that the triggers and schedules were built around.
  // With a second instance of one of them, the runtime would act on another state than the rest.
  const runtime = createTaskRuntime(env, needs, {
    recordMailDelivery,
    ...hosting,
    ...confirmed,
    ...triggers,
    ...stores,
    ...schedules,
    ...tasksFile,
    clock,
    kernel,
    queue,
    dispatcher,
  })

  // Only a workspace that had another folder before matters here. If it moves from `a` to `b`, the
  // tasks are read from `b`, where they are now, and their confirmations are carried over from `a`
  // to `b`.
  env.arrivals.workspace.add(async ({ folder, formerly }) => {
    if (!formerly) return
    const { tasks } = await tasksFile.loadTasksConfig(folder)
    await confirmed.followFolder(tasks, { before: formerly.folder, now: folder })
  })
  // Handed over as a bare function, so `cancelRoutineRuns` can't rely on `this`.
  env.departures.owner.add(runtime.cancelRoutineRuns)
  // Put together once, because both the answer and the routes are made of it.
  const parts = { ...runtime, ...stores, ...service, ...versions, ...memory, ...hosting }
  return {
    ...parts,
    ...runUser,
    recordMailDelivery,
    runSdkAttempt,
    resolveRoutineApprovalPreset: trust.resolveRoutineApprovalPreset,
    assertRoutineContextFiles: contextFiles.assertRoutineContextFiles,
    // Each call makes a kernel of its own with the shared clock, so whoever plans with it doesn't
    // touch the one that drives the schedules.
    createScheduleKernel: () => createScheduleKernel(env, clock),
    assertRoutineOutputPath: outputPaths.assertRoutineOutputPath,
    getMemoryFilePath,
    toRunUserFacingError,
    routes: createRoutineRoutes(env, needs, {
      ...parts,
      ...confirmed,
      ...runUser,
      suggestRoutines: functionAtFirstUse(async () => {
        // Loaded only when somebody asks for suggestions; the import at the top of the module
        // brings in types alone, which are gone at run time. A static import of the function would
        // load it at every start.
        const { createSuggestRoutines } = await import('./suggestions/routineSuggestions.ts')
        return createSuggestRoutines(needs, { ...tasksFile, ...stores })
      }),
    }),
  }
}
