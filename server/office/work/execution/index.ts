/*
 * Builds the parts that carry a work from attempt to attempt and wires them over one shared store.
 * Construction order is the dependency order: a part is passed as a plain value to those made
 * later, so moving a line up can hand over something that does not exist yet. What callers use
 * comes back as one object, while the helpers for deliveries and for choosing a session stay
 * inside.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Clock, RunExecutor } from '../../routines/index.ts'
import type { WorkStore } from '../store/index.ts'
import { type AttemptDeliveriesNeeds, createAttemptDeliveries } from './attemptDeliveries.ts'
import { type AttemptEnds, createAttemptEnds } from './attemptEnds.ts'
import { type AwayWorkspaces, type AwayWorkspacesNeeds, createAwayWorkspaces } from './awayWorkspaces.ts'
import { type ChooseSessionNeeds, createChooseSession } from './chooseSession.ts'
import { createDelegatedRunExecutor, type DelegatedRunExecutorNeeds } from './delegatedRunExecutor.ts'
import { createFinalizer, type Finalizer, type FinalizerNeeds } from './finalizer.ts'
import { createMaterialEvents, type MaterialEvents, type MaterialEventsNeeds } from './materialEvents.ts'
import { createNextAttempts, type NextAttempts, type NextAttemptsNeeds } from './nextAttempts.ts'
import { createStopProof, type StopProof } from './stopProof.ts'
import { createUnfinishedWorks, type UnfinishedWorks } from './unfinishedWorks.ts'
import { createWorkRuns, type WorkRuns, type WorkRunsNeeds } from './workRuns.ts'

/**
 * One object has to satisfy all the parts at once, so a new need in one part's type becomes a need
 * of whoever calls createExecution.
 */
export type ExecutionNeeds = AttemptDeliveriesNeeds &
  AwayWorkspacesNeeds &
  ChooseSessionNeeds &
  DelegatedRunExecutorNeeds &
  FinalizerNeeds &
  MaterialEventsNeeds &
  NextAttemptsNeeds &
  WorkRunsNeeds

/** How works are carried through, attempt by attempt. */
export interface Execution {
  runs: WorkRuns
  nextAttempts: NextAttempts
  ends: AttemptEnds
  stopProof: StopProof
  finalizer: Finalizer
  away: AwayWorkspaces
  unfinished: UnfinishedWorks
  materialEvents: MaterialEvents
  executor: RunExecutor
}

/** Each after those on which it builds. */
export function createExecution(
  env: Environment,
  needs: ExecutionNeeds,
  { store, clock }: { store: WorkStore; clock: Clock },
): Execution {
  const runs = createWorkRuns(env, needs)
  const nextAttempts = createNextAttempts(env, needs, { store, runs })
  const ends = createAttemptEnds(env, { store, runs, nextAttempts })
  const away = createAwayWorkspaces(needs, { store, runs, ends, nextAttempts })
  // Holds only what exists by now; whatever is made further down has to be passed beside it by
  // name.
  const parts = { store, clock, runs, nextAttempts, ends, away }
  const stopProof = createStopProof(parts)
  const deliveries = createAttemptDeliveries(needs, parts)
  const finalizer = createFinalizer(env, needs, { ...parts, deliveries })
  // Takes both the stop proof and the finalizer, so it can't move above either.
  const unfinished = createUnfinishedWorks({ ...parts, stopProof, finalizer })
  const chooseSession = createChooseSession(needs, parts)
  const executor = createDelegatedRunExecutor(env, needs, {
    ...parts,
    chooseSession,
    stopProof,
    finalizer,
    unfinished,
  })
  // Creating it subscribes to nothing; the watch begins with startMaterialEventWatch.
  const materialEvents = createMaterialEvents(env, needs, parts)
  return { runs, nextAttempts, ends, away, stopProof, finalizer, unfinished, materialEvents, executor }
}
