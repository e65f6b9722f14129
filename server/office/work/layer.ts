/*
 * Builds the parts that act on works and hands each what it needs from the others. The order of
 * construction follows the dependencies: execution and directory come first, the service is built
 * on them, the handoff on the service and its materials, and the recovery on the handoff. All
 * share the store and the clock that the caller gives.
 */
import type { VerifiedRoom } from '../../agent/rooms/index.ts'
import type { Environment } from '../../base/environment.ts'
import type { Clock } from '../routines/index.ts'
import { type CapabilityDirectoryNeeds, createCapabilityDirectory } from './directory/capabilityDirectory.ts'
import { createExecution, type ExecutionNeeds } from './execution/index.ts'
import { createRecovery, type RecoveryNeeds } from './execution/recovery.ts'
import { createHandoffMaterials, type HandoffMaterialsNeeds } from './handoff/handoffMaterials.ts'
import { createHandoffService, type HandoffServiceNeeds } from './handoff/handoffService.ts'
import { type ClearInboxesNeeds, createClearInboxes } from './inputs/clearInboxes.ts'
import type { NoticeWriter } from './reports/noticeWriter.ts'
import type { ResolveWorkNames } from './reports/workNames.ts'
import { createWorkReporter, type WorkReporterNeeds } from './reports/workReporter.ts'
import { createTakeBackWorks, type ReturnedMemberNeeds } from './returnedMember.ts'
import { createWorkService, type WorkServiceNeeds } from './service/index.ts'
import type { WorkStore } from './store/index.ts'
import { createTakeoverRunBridge, type TakeoverRunBridgeNeeds } from './takeover/takeoverRunBridge.ts'
import type { TakeoverService } from './takeover/takeoverService.ts'

/**
 * One object has to meet the needs of every part, so a new need in one of them shows up as a type
 * error where the layer is created.
 */
export type LayerNeeds = CapabilityDirectoryNeeds &
  ClearInboxesNeeds &
  ExecutionNeeds &
  HandoffMaterialsNeeds &
  HandoffServiceNeeds &
  RecoveryNeeds &
  ReturnedMemberNeeds &
  TakeoverRunBridgeNeeds &
  WorkReporterNeeds &
  WorkServiceNeeds

/**
 * Follows from what is returned below, so a part added there appears here by itself.
 */
export type Layer = ReturnType<typeof createLayer>

/** Whatever does something with works, or for them. It is loaded once the server listens. */
export function createLayer(
  env: Environment,
  needs: LayerNeeds,
  given: {
    store: WorkStore
    clock: Clock
    notices: NoticeWriter
    namesOf: ResolveWorkNames
    takeovers: TakeoverService
    isMivoRoom(room: VerifiedRoom): boolean
    executionReady(): boolean
  },
) {
  const execution = createExecution(env, needs, given)
  const directory = createCapabilityDirectory(env.log, needs, given.store)
  // Later entries win where names are equal: execution over what was given, and the directory over
  // both.
  const parts = { ...given, ...execution, directory }
  const service = createWorkService(env, needs, parts)
  const materials = createHandoffMaterials(env, needs, parts)
  // Service and materials are added for this call alone; parts itself stays without them.
  const handoff = createHandoffService(env, needs, { ...parts, service, materials })
  return {
    execution,
    service,
    handoff,
    hands: createTakeoverRunBridge(env, needs, { ...parts, service }),
    recovery: createRecovery(env, needs, { ...parts, handoff }),
    reporter: createWorkReporter(env, needs, parts),
    takeBackWorks: createTakeBackWorks(env, needs, parts),
    clearInboxes: createClearInboxes(env, needs, parts),
  }
}
