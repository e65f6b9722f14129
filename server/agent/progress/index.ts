/*
 * Joins the records in the database, the conversations in memory, the decisions and the runtime of
 * turns into one object. The parts get a function that opens progress.db instead of an open file,
 * and its first successful call also ends what earlier processes waited for. Events go through the
 * conversations, which write them and pass them on to the touchpoint nudges; readings come from
 * the same conversations. One executor id is shared by decisions, snapshots, history and recovery,
 * so that they can tell this process from others.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { createDecisionClock, type DecisionClock } from './decisions/decisionClock.ts'
import { type AssertDecisionOwnership, createAssertDecisionOwnership } from './decisions/decisionOwnership.ts'
import { createDecisionRuntime } from './decisions/decisionRuntime.ts'
import { createRunDeliveryBarrier, type RunDeliveryBarrier } from './runDeliveryBarrier.ts'
import { createConversations } from './sessions/conversations.ts'
import { createLostDecisions, type LostDecisionNeeds } from './sessions/lostDecisions.ts'
import { createProgressDeletion, type ProgressDeletion } from './sessions/progressDeletion.ts'
import { createRestoreProgressHistory, type RestoreProgressHistory } from './sessions/progressHistory.ts'
import { createProgressReading, type ProgressReading } from './sessions/progressReading.ts'
import { createOpenProgressSession, type OpenProgressSession } from './sessions/progressSession.ts'
import { createSnapshotOf } from './sessions/progressSnapshot.ts'
import { createNudgeProgressTouchpoints, type TouchpointNeeds } from './sessions/touchpointNudges.ts'
import { type ConfirmationRecords, createConfirmationRecords } from './store/confirmationRecords.ts'
import { createProgressRecords, createProgressSchema, type ProgressRecords } from './store/progressRecords.ts'
import { createReplay } from './store/replay.ts'
import { createSentMessages, type SentMessages } from './store/sentMessages.ts'
import { createTaskExecutions, type TaskExecutions } from './tasks/index.ts'
import { createTelemetry, type Telemetry } from './telemetry/index.ts'
import { createAttachProgressPromise, type ProgressPromiseNeeds } from './turn/progressPromise.ts'
import {
  createProgressRuntime,
  type ProgressRuntime,
  type ProgressRuntimeOptions,
} from './turn/progressRuntime.ts'

export type { DecisionClock } from './decisions/decisionClock.ts'
export type { AssertDecisionOwnership, DecisionCaller } from './decisions/decisionOwnership.ts'
export type { WaitRefusal } from './decisions/decisionRuntime.ts'
export type { ProgressReading } from './sessions/progressReading.ts'
export type { ProgressSnapshot } from './sessions/progressSnapshot.ts'
export type {
  DecisionOwner,
  DecisionRequest,
  DecisionResolution,
  ProgressCapabilities,
  WaitResult,
} from './state/progressEvent.ts'
export type { Decision } from './state/progressState.ts'
export type { SentMessages } from './store/sentMessages.ts'
export type { TaskExecutions } from './tasks/index.ts'
export type { Telemetry } from './telemetry/index.ts'
export type { ProgressRuntime, ProgressRuntimeOptions } from './turn/progressRuntime.ts'

/**
 * One object serves three parts, each of which declares what it takes, so that a new need of
 * theirs shows up here by itself.
 */
export type ProgressNeeds = LostDecisionNeeds & TouchpointNeeds & ProgressPromiseNeeds

/** What happens in a turn, what it waits for, and what is known of it afterwards. */
export interface Progress
  extends ProgressReading,
    ConfirmationRecords,
    DecisionClock,
    RunDeliveryBarrier,
    SentMessages {
  /** Opened at first use, when the decisions of earlier server processes are ended too. */
  progressEventStore: ProgressDeletion &
    Pick<ProgressRecords, 'hasPromise' | 'recentConversations'> & {
      /**
       * The same function as readProgressOwner of the whole.
       */
      owner: ProgressReading['readProgressOwner']
      /**
       * Takes an alias as well as the conversation's own id: it is resolved first.
       */
      aliasesOf(id: string): string[]
    }
  openProgressSession: OpenProgressSession
  createProgressRuntime(options: ProgressRuntimeOptions): ProgressRuntime
  restoreProgressHistory: RestoreProgressHistory
  assertDecisionOwnership: AssertDecisionOwnership
  telemetry: Telemetry
  taskExecutions: TaskExecutions
  taskExecutionStore: TaskExecutions['taskExecutionStore']
}

/**
 * The clock in `now` reaches conversations, decisions, sent messages and promises. The delivery
 * barrier doesn't get it and waits on real timers, so a test's clock can't shorten that.
 */
export function createProgress(
  env: Environment,
  needs: ProgressNeeds,
  { now = Date.now }: { now?: () => number } = {},
): Progress {
  const { log } = env
  /** Names this server process: nobody else can take up what it waits for. */
  const executor = randomUUID()

  // Becomes true when the file has been opened for the first time. If opening throws, it stays
  // false, and the next call still owes the recovery.
  let isInUse = false
  function database() {
    const file = env.databases.open(join(env.paths.getSorvaneDir(), 'progress.db'), createProgressSchema)
    if (!isInUse) {
      // Set before the recovery, which reads and writes through this same function: set
      // afterwards, the recovery would start itself again without end.
      isInUse = true
      try {
        // `lostDecisions` is declared further down, so database() mustn't be called before
        // createProgress has got past that line. The error would be caught here, and with isInUse
        // already set the recovery would never be made up for.
        lostDecisions.recoverProgressDecisions()
      } catch (error) {
        // Only logged: whoever came first gets the file all the same, and this process doesn't try
        // the recovery again.
        log.error('[TaskProgress] decisions could not be recovered:', codeOf(error) ?? 'failed')
      }
    }
    return file
  }

  const prepare = prepareOnce(database)
  const records = createProgressRecords(prepare, database)
  const replay = createReplay(records)
  // Called by the conversations for each recorded event, also for one that couldn't be written
  // yet.
  const onEvent = createNudgeProgressTouchpoints(needs)
  const conversations = createConversations({ records, replay, log, onEvent, now })
  const lostDecisions = createLostDecisions({ needs, conversations, records, executor, log, now })
  const snapshotOf = createSnapshotOf(executor)
  const reading = createProgressReading({ conversations, records, snapshotOf })
  const aliasesOf = (id: string) => conversations.aliasesOf(conversations.resolve(id))

  const taskExecutions = createTaskExecutions(env, { progress: reading })

  // The spread parts share one flat object: if two of them had a member of the same name, the
  // later one would silently win.
  return {
    ...reading,
    ...createConfirmationRecords(prepare, database),
    ...createDecisionClock(reading, log, now),
    ...createRunDeliveryBarrier(),
    ...createSentMessages(prepare, now),
    progressEventStore: {
      ...createProgressDeletion({ conversations, records, replay }),
      owner: reading.readProgressOwner,
      aliasesOf,
      recentConversations: records.recentConversations,
      hasPromise: records.hasPromise,
    },
    openProgressSession: createOpenProgressSession({
      env,
      conversations,
      snapshotOf,
      endLostDecisions: lostDecisions.endLostDecisions,
      attachPromise: createAttachProgressPromise(env, needs, aliasesOf, now),
    }),
    // Each runtime gets a decision runtime of its own, tied to the session in its options and to
    // this process's executor.
    createProgressRuntime: (options) =>
      createProgressRuntime(options, createDecisionRuntime(env, records, executor, options.session, now)),
    restoreProgressHistory: createRestoreProgressHistory({ conversations, records, executor, log }),
    assertDecisionOwnership: createAssertDecisionOwnership(conversations.resolve),
    telemetry: createTelemetry(env),
    taskExecutions,
    taskExecutionStore: taskExecutions.taskExecutionStore,
  }
}
