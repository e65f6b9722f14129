import { withTimeout } from '../../../../base/async/withTimeout.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { WorkspaceSnapshotService } from '../../../../workspaces/snapshots/index.ts'
import type { SpawnedProcess } from '../../../live/agentSdk.ts'
import type { LiveSessions } from '../../../live/index.ts'
import {
  escalateChildTermination,
  FORCE_KILL_DELAY_MS,
} from '../../../live/processes/escalateChildTermination.ts'
import type { Progress } from '../../../progress/index.ts'
import type { Decisions } from '../../decisions/index.ts'
import type { TellPage } from '../../request/runEvents.ts'
import type { ActiveRuns } from '../activeRuns.ts'
import type { LiveTurns } from '../dispatch/liveTurns.ts'
import type { OwnProcesses } from '../dispatch/ownProcess.ts'
import { captureLiveSessionRunData, type OpenRun, type Turn } from '../openRun.ts'
import type { ProtectionPoints } from '../protectionPoints.ts'
import type { TurnProgress } from '../turnProgress.ts'
import type { ConversationTexts } from './conversationTexts.ts'
import { type ClosedRun, describeEnd, type EndedRuns } from './endedRuns.ts'
import type { InterruptedRuns, UnfinishedRun } from './interruptedRuns.ts'
import {
  archiveTurn,
  carryRuntimeHints,
  type MemoryArchiveNeeds,
  type PersistLedgerCitations,
  type RuntimeHintsNeeds,
} from './memories.ts'
import type { RunEnd } from './outcome.ts'
import type { EmitRunChangeSummary } from './runChangeSummary.ts'
import { type RunRecordNeeds, recordRun } from './runRecord.ts'
import type { KeepFailedTurn, ReturnWords, TellEnd } from './tellEnd.ts'

export type FinishNeeds = MemoryArchiveNeeds &
  RunRecordNeeds &
  RuntimeHintsNeeds & {
    progress: Pick<Progress, 'markRunDeliveryFinalizing'>
    catalogue: Pick<Catalogue, 'broadcastProjectsUpdated'>
    snapshots: Pick<WorkspaceSnapshotService, 'rotateDaily'>
    live: { sessionRuntimeRegistry: Pick<LiveSessions['sessionRuntimeRegistry'], 'noteTurnTold'> }
  }

interface Parts
  extends ConversationTexts,
    Pick<Decisions, 'clearPendingRequestsForConversation'>,
    Pick<EndedRuns, 'writeDown'>,
    Pick<InterruptedRuns, 'finishLater'>,
    Pick<LiveTurns, 'keepOrClose'>,
    Pick<OwnProcesses, 'releaseWarmProcess'>,
    Pick<ProtectionPoints, 'captureRunPostSnapshot'> {
  activeRuns: ActiveRuns
  progress: TurnProgress
  tellPage: TellPage
  tellEnd: TellEnd
  keepFailedTurn: KeepFailedTurn
  returnWords: ReturnWords
  stopLiveness(run: OpenRun): void
  emitRunChangeSummary: EmitRunChangeSummary
  persistLedgerCitations: PersistLedgerCitations
}

/** Ends a run on every one of its ways out. What only adds to the answer goes on without anybody waiting for it. */
export type FinishRun = (run: OpenRun, end: RunEnd) => Promise<void>

const PROGRESS_OUTCOMES = {
  completed: 'completed',
  aborted: 'cancelled',
  timed_out: 'failed',
  failed: 'failed',
}

/** A process that was told to end may still write until it is gone. */
const PROCESS_END_LIMIT_MS = FORCE_KILL_DELAY_MS + 1000

export function createFinishRun(
  { log, closing }: Pick<Environment, 'closing' | 'log'>,
  needs: FinishNeeds,
  parts: Parts,
): FinishRun {
  return async (run, end) => {
    const { conversationId, handle, runtime30 } = run
    parts.stopLiveness(run)
    // A page that hears of the end reads the history anew.
    await parts.keepFailedTurn(run, end)
    if (isTurn(run) && !isRetainable(run)) await parts.returnWords(run)
    // Whoever hears of the end may rely on what comes after it.
    const ended = isTurn(run) && run.protection.runPromptDispatched ? await writeDown(run) : null
    // One that has only waited has none, and those of the conversation belong to the turn in front.
    if (run.protection.runPromptDispatched) {
      attempt('its cards', () => parts.clearPendingRequestsForConversation(conversationId, 'run-ended'))
    }
    attempt('the progress', () => parts.progress.end(run, PROGRESS_OUTCOMES[end.status]))
    needs.live.sessionRuntimeRegistry.noteTurnTold(run.protection.runPostCaptureSettled)
    attempt('the page', () => parts.tellEnd(run, end))
    const leaving = attempt('the process', () => leaveProcess(run)) ?? null
    attempt('the record', () => recordRun(needs, run, end))
    runtime30.telemetry.mark('cleanup')
    parts.activeRuns.remove(run)
    handle.cleanup()

    const finished = finishTurn(run, end, { ended, window: closeWindow(run, leaving, ended) })
    const forget = closing.add(`the end of run ${run.runId}`, () => finished)
    void finished.finally(() => {
      forget()
      run.finished.resolve()
    })
  }

  async function writeDown(turn: Turn): Promise<UnfinishedRun | null> {
    const run = describeEnd(turn, parts.activeRuns.hasConcurrentSnapshotRun(turn))
    if (!run) return null
    // Also for a question without one: what its agent still does in the background is no new run.
    turn.note = parts.writeDown(run, await turn.note)
    return { run, note: await turn.note }
  }

  /** Decides once whether the turn's process lives on; answers the one that doesn't. */
  function leaveProcess(run: OpenRun): SpawnedProcess | null {
    const { handle } = run
    parts.releaseWarmProcess(run)
    if (!isTurn(run)) return null
    const session = parts.keepOrClose(run, isRetainable(run))
    captureLiveSessionRunData(run)
    if (run.live.runtime) return session
    escalateChildTermination(handle.process)
    return handle.process
  }

  /** Fixes what the run has left in the workspace; the conversation's next turn waits for nothing else. */
  async function closeWindow(
    run: OpenRun,
    leaving: SpawnedProcess | null,
    ended: UnfinishedRun | null,
  ): Promise<ClosedRun | null> {
    const { protection } = run
    try {
      if (!isTurn(run) || !protection.runPromptDispatched) return null
      await isGone(leaving)
      if (!ended) return null
      const postRef = protection.runPreSnapshotRef && (await parts.captureRunPostSnapshot(run))
      const concurrentRuns = parts.activeRuns.hasConcurrentSnapshotRun(run)
      if (protection.runPreSnapshotRef && !postRef) {
        parts.finishLater({ ...ended, run: { ...ended.run, concurrentRuns } })
        return null
      }
      const closed = { ...ended.run, postRef, concurrentRuns }
      await ended.note.update(closed)
      return closed
    } finally {
      parts.activeRuns.untrackSnapshotRun(run)
      protection.settlePostCapture()
    }
  }

  /** What only adds to the answer. */
  async function finishTurn(
    run: OpenRun,
    end: RunEnd,
    { ended, window }: { ended: UnfinishedRun | null; window: Promise<ClosedRun | null> },
  ): Promise<void> {
    if (!isTurn(run) || !run.protection.runPromptDispatched) return
    const changeSummary = window.then(async (closed) => {
      if (!ended || !closed) return
      const isWhole = await parts.emitRunChangeSummary(closed, (event) => parts.tellPage(run, event))
      // The next start tries once more.
      await (isWhole ? ended.note.remove() : ended.note.update({ ...closed, hasFailed: true }))
    })
    needs.progress.markRunDeliveryFinalizing(run.runId, changeSummary)
    const rest: Promise<unknown>[] = [
      carryRuntimeHints(needs, run),
      changeSummary,
      parts.persistLedgerCitations(run, changeSummary),
    ]
    // What somebody has stopped was not meant.
    if (!run.endedByShutdown && !run.isForgotten && end.status !== 'aborted') {
      attempt('the memory', () => archiveTurn(needs, run))
    }
    // No model is asked any more when the server stops, nor about what stands in no list.
    if (!run.endedByShutdown && !run.isForgotten && !run.sink.internalProactive) {
      rest.push(parts.scheduleCurrentSessionTitle(run), parts.scheduleCurrentSessionProgress(run))
      // Only the page that began the conversation knows of it.
      if (run.marks.sessionCreatedSent) {
        // A renamed workspace waits for the end of the run, and whoever asks for the list waits for that.
        rest.push(window.then(() => void needs.catalogue.broadcastProjectsUpdated('session-created')))
      }
    }
    const complain = (error: unknown) =>
      log.warn('[AgentDiag] The end of a run was not complete:', messageOf(error))
    // What fails is no reason to leave the others: whoever deletes or stops relies on their end.
    await Promise.all(rest.map((work) => work.catch(complain)))
    // By now nobody reads the run's own protection points any more.
    if (run.projectName && !run.endedByShutdown) await needs.snapshots.rotateDaily(run.projectName)
  }

  /** Whatever fails, the run has to end: the conversation's next turn waits for it. */
  function attempt<T>(what: string, act: () => T): T | undefined {
    try {
      return act()
    } catch (error) {
      log.error(`[AgentDiag] The end of a run did not reach ${what}:`, messageOf(error))
      return undefined
    }
  }
}

const isTurn = (run: OpenRun): run is Turn => run.built !== null

/** It ended by itself, or by a stop that the agent has answered. */
function isRetainable({ handle, live, protection, livenessTimedOut, finalResult }: Turn): boolean {
  if (!protection.runPromptDispatched) return live.hit
  if (live.runtime?.isClosed()) return false
  if (livenessTimedOut || handle.abortController.signal.aborted) return false
  return handle.isAborted() ? live.runtime?.lastAbortInterrupt?.ok === true : finalResult !== null
}

async function isGone(child: SpawnedProcess | null): Promise<void> {
  if (!child || child.exitCode !== null || (child.signalCode ?? null) !== null) return
  const exit = new Promise((resolve) => child.once('exit', resolve))
  await withTimeout(exit, PROCESS_END_LIMIT_MS).catch(() => {})
}
