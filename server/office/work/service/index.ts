import type { Environment } from '../../../base/environment.ts'
import type { Clock } from '../../routines/index.ts'
import type { CapabilityDirectory } from '../directory/capabilityDirectory.ts'
import type { AttemptEnds } from '../execution/attemptEnds.ts'
import type { AwayWorkspaces } from '../execution/awayWorkspaces.ts'
import type { NextAttempts } from '../execution/nextAttempts.ts'
import type { StopProof } from '../execution/stopProof.ts'
import type { WorkRuns } from '../execution/workRuns.ts'
import { createResolveWorkInputs, type WorkInputsNeeds } from '../inputs/workInputs.ts'
import type { NoticeWriter } from '../reports/noticeWriter.ts'
import { createWithdrawnResults, type WithdrawnResultsNeeds } from '../reports/withdrawnResults.ts'
import type { ResolveWorkNames } from '../reports/workNames.ts'
import type { WorkStore } from '../store/index.ts'
import { type Acceptance, type AcceptanceNeeds, createAcceptance } from './acceptance.ts'
import { type AssistantViews, createAssistantViews } from './assistantViews.ts'
import { type Callers, type CallersNeeds, createCallers } from './callers.ts'
import { type Claiming, type ClaimingNeeds, createClaiming } from './claiming.ts'
import { type ClientViews, type ClientViewsNeeds, createClientViews } from './clientViews.ts'
import { createDeclaring, type Declaring } from './declaring.ts'
import { createReportPlace, type ReportPlaceNeeds, type ReportPlaceOperations } from './reportPlace.ts'
import { createRevising, type Revising, type RevisingNeeds } from './revising.ts'
import { createSteering, type SteeringNeeds, type SteeringOperations } from './steering.ts'
import { createSupplying, type Supplying, type SupplyingNeeds } from './supplying.ts'
import { createWorkResults, type WorkResults, type WorkResultsNeeds } from './workResults.ts'
import { createWorkViews, type WorkViewsNeeds } from './workViews.ts'

export type { BrakeAction } from '../words/userIntent.ts'
export type { AcceptanceReceipt } from './acceptance.ts'
export type { RoomWorkSnapshot } from './clientViews.ts'
export type * from './context.ts'
export type { WorkBrief } from './workViews.ts'

export type WorkServiceNeeds = AcceptanceNeeds &
  CallersNeeds &
  ClaimingNeeds &
  ClientViewsNeeds &
  ReportPlaceNeeds &
  RevisingNeeds &
  SteeringNeeds &
  SupplyingNeeds &
  WithdrawnResultsNeeds &
  WorkInputsNeeds &
  WorkResultsNeeds &
  WorkViewsNeeds

/** Everything that people, agents and buttons do with delegated works. Refusals are `WorkError`s. */
export interface WorkService
  extends Acceptance,
    AssistantViews,
    Claiming,
    ClientViews,
    Declaring,
    ReportPlaceOperations,
    Pick<Revising, 'reviseWork' | 'reviseWorkFromExecution' | 'sweepRevisionNotices'>,
    Omit<SteeringOperations, 'stopAttempt'>,
    Supplying,
    Pick<WorkResults, 'readWorkResult'> {}

interface Parts {
  store: WorkStore
  directory: CapabilityDirectory
  runs: WorkRuns
  ends: AttemptEnds
  nextAttempts: NextAttempts
  away: AwayWorkspaces
  stopProof: StopProof
  notices: Pick<NoticeWriter, 'writeNotice'>
  namesOf: ResolveWorkNames
  clock: Pick<Clock, 'now'>
  /** Whether somebody can carry out the runs of works. */
  executionReady(): boolean
}

export function createWorkService(
  { log }: Pick<Environment, 'log'>,
  needs: WorkServiceNeeds,
  given: Parts,
): WorkService & Pick<Callers, 'requireHosting' | 'requireScope'> {
  const { store } = given
  const callers = createCallers(needs, store)
  const withdrawn = createWithdrawnResults(needs, store)
  const views = createWorkViews(needs, store, withdrawn)
  const parts = { ...given, callers, views, withdrawn, resolveInputs: createResolveWorkInputs(needs) }
  const results = createWorkResults(needs, parts)
  const { stopAttempt, ...steering } = createSteering(log, needs, parts)
  const { publishRevisionNotice, ...revising } = createRevising(log, needs, {
    ...parts,
    steering: { stopAttempt },
  })
  return {
    requireScope: callers.requireScope,
    requireHosting: callers.requireHosting,
    ...createAcceptance(log, needs, parts),
    ...createAssistantViews({ ...parts, results }),
    ...createDeclaring(parts),
    ...createClientViews(needs, { ...parts, results }),
    ...createReportPlace(log, needs, parts),
    ...createSupplying(needs, parts),
    ...createClaiming(log, needs, { ...parts, revising: { publishRevisionNotice } }),
    ...steering,
    ...revising,
    readWorkResult: results.readWorkResult,
  }
}
