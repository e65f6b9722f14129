/*
 * Stops, pauses and resumes works for their user, and ends the unfinished works of a workspace
 * that is gone. The stored state is changed first and a running agent is told to stop after that,
 * so a stop that can't be delivered doesn't undo what was recorded. A spoken room command goes
 * through the same three operations, with their refusals turned into notes. Resuming sets no phase
 * here: it hands a supplement without material to `away.supply`, which reports whether the work
 * was queued.
 */
import { DISPLAY_STATUS_LABELS } from '../../../../contracts/work/displayStatus.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase, WORK_PHASES } from '../../../../contracts/work/workPhases.ts'
import type { Runs } from '../../../agent/runs/index.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Routines } from '../../routines/index.ts'
import type { AttemptEnds } from '../execution/attemptEnds.ts'
import type { AwayWorkspaces } from '../execution/awayWorkspaces.ts'
import { buildPausedBlocker, isAway, waitExpiresAt } from '../execution/blockers.ts'
import type { StopProof } from '../execution/stopProof.ts'
import type { WorkRuns } from '../execution/workRuns.ts'
import { WORKSPACE_REMOVED } from '../reports/resultCard.ts'
import type { Work, WorkStore } from '../store/index.ts'
import type { NewSupplement } from '../store/supplements.ts'
import { type BrakeAction, hasExplicitStopIntent } from '../words/userIntent.ts'
import type { Callers } from './callers.ts'
import type { WorkContext } from './context.ts'
import { awayNote, continueTrigger, type Display, isContinuable, type WorkViews } from './workViews.ts'

export interface SteeringNeeds {
  routines: Pick<Routines, 'cancelTaskRun'>
  runs: Pick<Runs, 'abortConversation'>
}

/** A work, and the state of it that the user has seen. */
export interface Steered {
  workId: string
  expectedSeq?: number | null | undefined
}

export interface Steering {
  ok: true
  status: string
  workId: string
  /** What the assistant says of it, word by word if it likes. */
  note: string
}

/** Ends, holds and takes up works, at the word of their user. */
export interface SteeringOperations {
  cancelWork(
    ctx: WorkContext,
    work: Steered,
    by: { source: string; requireUserIntent?: boolean },
  ): Promise<Steering & Display & { status: 'canceled' | 'cancel_requested' | 'already_finished' }>
  pauseWork(ctx: WorkContext, work: Steered, by?: { source?: string }): Promise<Steering & Display>
  continueWork(ctx: WorkContext, work: Steered, by?: { source?: string }): Promise<Steering>
  /** A short command said in a conversation whose work it means; null for anything else. Never fails the talk there. */
  applyRoomBrake(
    ctx: WorkContext,
    brake: { conversationId: string; workId: string | null; action: string | null; source?: string },
  ): Promise<{ action: BrakeAction; status: string; note: string } | null>
  /** The workspace has been deleted: a later one in its place has nothing to do with what was to be done. Never fails. */
  endWorksOf(projectName: string): Promise<void>
  /** Tells a run that its attempt is to stop, and sees to it in the background that this comes to an end. */
  stopAttempt(work: Work, run: { runId: string }, reason: string): void
}

const CANCELED_WAITING =
  '已停止。这件工作不会再接着做，之后到的材料也不会让它重新开始；已经形成的部分结果会保留。'
const CANCELED_UNBEGUN = '已停止。这件工作还没开始，不会再执行；还要做的话需要重新交代一件。'
const CANCEL_REQUESTED =
  '已请求停止，等执行确认停下后才算停止；已经产生的结果会保留，已经发生的操作不会回滚。停下后这件工作就结束了，不能再说“继续”接着做；还要做的话需要重新交代一件。'
const NEEDS_MATERIAL = '补上材料或缩小范围后才会接着做。'
const ALREADY_FINISHED = '这件工作已经结束，停止不改变结果；结果仍会送回原会话。'

/** How long a stop waits for the proof that an earlier attempt is gone, before it says that it is under way. */
const PROOF_MS = 5000

export function createSteering(
  log: Log,
  needs: SteeringNeeds,
  parts: {
    store: WorkStore
    callers: Callers
    views: WorkViews
    runs: WorkRuns
    ends: AttemptEnds
    stopProof: StopProof
    away: Pick<AwayWorkspaces, 'supply'>
  },
): SteeringOperations {
  const { store, callers, views, runs } = parts

  // A failed request is logged and not thrown, so a caller that has already changed the stored
  // state can still answer.
  async function cancelRun(work: Work, reason: string): Promise<void> {
    if (!work.run) return
    const { projectName } = work.target
    try {
      await needs.routines.cancelTaskRun({ projectName, runId: work.run.runId, reason })
    } catch (error) {
      log.warn('[ContinuousWork] stop request not delivered', work.workId, messageOf(error))
      // One that is at work would go on for as long as it likes.
      if (work.phase === 'attempt_stopping' || work.phase === 'cancel_requested') await abortAgent(work)
    }
  }

  async function abortAgent({ workId, providerSessionRef }: Work): Promise<void> {
    if (!providerSessionRef) return
    await needs.runs.abortConversation(providerSessionRef).catch((error) => {
      log.warn('[ContinuousWork] agent not told to stop', workId, messageOf(error))
    })
  }

  /** Nobody had confirmed that the last attempt was over, so it may still be at work. */
  async function endForgottenAgent(work: Work): Promise<void> {
    // The agent is told first, then its end is awaited. The work must have a run: both callers
    // come here after a stop requested while the work was waiting.
    await abortAgent(work)
    const settled = runs.endOfAgent(work.run!.runId).then(() => {
      // Read afresh, since seconds may have passed: only a work that still stands at
      // `cancel_requested` is closed here, so one that was ended some other way meanwhile is not
      // ended twice.
      const present = store.getWorkForHost(work.workId)
      if (present?.phase === 'cancel_requested') parts.ends.endStopped(present)
    })
    // The wait below may give up while `settled` goes on. If the proof comes after 8 seconds, the
    // caller has had its answer at 5, yet the work is still closed then; this separate handler
    // logs a failure that nobody waits for any more.
    settled.catch((error) => log.warn('[ContinuousWork] stop not settled', work.workId, messageOf(error)))
    await withTimeout(settled, PROOF_MS).catch(() => {})
  }

  const steering: SteeringOperations = {
    stopAttempt(work, { runId }, reason) {
      // Neither promise is awaited, so the caller goes on at once. The watch is started before the
      // request goes out, so the stop is followed even when the request fails.
      void parts.stopProof.watchStopProof(work.workId, { runId }).catch((error) => {
        log.warn('[ContinuousWorkStop] watchdog failed', work.workId, messageOf(error))
      })
      // The agent itself may have asked for it, and would never hear the answer.
      void cancelRun(work, reason)
    },

    async cancelWork(ctx, { workId, expectedSeq }, { source, requireUserIntent = false }) {
      if (requireUserIntent) {
        callers.requireInteractive(ctx)
        if (!hasExplicitStopIntent(ctx.userMessage ?? '')) {
          throw new WorkError(
            'WORK_PERMISSION_REQUIRED',
            '需要用户明确提出停止这件工作；停止后不再续接。用户只是想等一等的话，在等补充的工作本来就在等，不用停止',
          )
        }
      }
      const scope = callers.requireScope(ctx)
      const stop = store.requestCancel(scope, workId, { source, expectedSeq })
      if (stop.status !== 'already_finished') {
        // What has to be stopped depends on where the work stood. Outside `waiting_input` its run
        // is asked to cancel. A waiting work that only got to `cancel_requested` may have an agent
        // still going, which is aborted and waited for. One canceled at once needs neither.
        if (stop.previousPhase !== 'waiting_input') await cancelRun(stop.work, 'delegated-work-canceled')
        else if (stop.status === 'cancel_requested') await endForgottenAgent(stop.work)
      }
      // Read again because the wait above can finish the stop: `stop.status` may say
      // `cancel_requested`, but if the proof came after 2 seconds and the phase is now `canceled`,
      // the user is told `canceled`.
      const work = store.getWork(scope, workId)!
      const { previousPhase } = stop
      const isCanceled = stop.status !== 'already_finished' && work.phase === 'canceled'
      const status = isCanceled ? 'canceled' : stop.status
      const notes = {
        already_finished: ALREADY_FINISHED,
        cancel_requested: CANCEL_REQUESTED,
        canceled:
          previousPhase === 'queued' || previousPhase === 'handover_pending'
            ? CANCELED_UNBEGUN
            : CANCELED_WAITING,
      }
      return { ok: true, status, workId, ...views.displayOf(work), note: notes[status] }
    },

    async pauseWork(ctx, { workId, expectedSeq }, { source = 'user_button' } = {}) {
      callers.requireInteractive(ctx)
      const { work } = callers.requireWork(ctx, workId)
      const { phase } = work
      // Reads the work when the answer is built, after the change, so the display shows the new
      // state.
      const answer = (status: string, note: string) => ({
        ok: true as const,
        status,
        workId,
        ...views.displayOf(store.getWorkForHost(workId)!),
        note,
      })
      // A requested cancel can't be turned into a pause, so it is answered like a finished work
      // although the agent may not have stopped yet.
      if (isTerminalWorkPhase(phase) || phase === 'cancel_requested') {
        return answer('already_finished', '这件工作已经结束，不用暂停。')
      }
      switch (phase) {
        // Nothing is changed here; only the hint differs. A missing blocker is treated like one
        // that needs material.
        case 'waiting_input': {
          const blocker = views.blockerOf(work)
          const isHeld = blocker !== null && isContinuable(blocker)
          const next = isHeld
            ? '要接着做时说“继续”。'
            : blocker && isAway(blocker)
              ? awayNote(blocker)
              : NEEDS_MATERIAL
          return answer('already_waiting', `这件工作现在没有在做，正在等；${next}`)
        }
        case 'handover_pending':
          return answer('not_started', 'Oza 还没开始接手这件工作；不想要了可以停止。')
        case 'attempt_stopping':
          return answer('stopping', '正在停下当前这次处理，停下后再说暂停或继续。')
        case 'finalizing':
          throw new WorkError(
            'WORK_STATE_CONFLICT',
            '这件工作已经做完，正在核对成果，马上就有结果，不用暂停',
            {
              workId,
            },
          )
        case 'running': {
          // The work is only marked, not parked, while its attempt is still running. The stop goes
          // out only if this call made the change and a run is named; otherwise the same answer is
          // given without another request.
          const stopping = store.markAttemptStopping(workId, { reason: 'pause', expectedSeq })
          if (stopping.changed && stopping.stoppingRun) {
            steering.stopAttempt(stopping.work, stopping.stoppingRun, 'delegated-work-paused')
          }
          return answer(
            'pausing',
            '正在暂停：这次处理停下后不会再继续，已经形成的部分会保留；说“继续”就接着做。',
          )
        }
        default: {
          const previous = store.listBlockers(workId).at(-1) ?? null
          store.parkWaiting(workId, {
            expectedSeq: expectedSeq ?? work.stateSeq,
            attemptEndState: 'paused',
            blocker: buildPausedBlocker({ source, previous }),
            expiresAt: waitExpiresAt(),
          })
          // `work` is the copy from before the parking, and its phase is neither
          // `attempt_stopping` nor `cancel_requested` here. So if this request fails, `cancelRun`
          // logs it and does not abort the agent.
          await cancelRun(work, 'delegated-work-paused')
          return answer('paused', '已暂停：这件工作先不做了，已经形成的部分会保留；说“继续”就接着做。')
        }
      }
    },

    async continueWork(ctx, { workId, expectedSeq }, { source = 'user_button' } = {}) {
      callers.requireInteractive(ctx)
      callers.requireHosting(ctx)
      const { work, scope } = callers.requireWork(ctx, workId)
      // Nothing waits from here to the change.
      if (expectedSeq != null && expectedSeq !== work.stateSeq) {
        // With the work at state 8, a caller that saw 7 is refused; one that names no number is
        // let through. An `await` put between this check and the supply would let the state change
        // after it was compared.
        throw new WorkError('WORK_STATE_CONFLICT', '工作状态已变化，请刷新后再继续', { workId })
      }
      const answer = (status: string, note: string) => ({ ok: true as const, status, workId, note })
      const blocker = views.blockerOf(work)
      if (!blocker) {
        const { displayStatus } = views.displayOf(work)
        const label = DISPLAY_STATUS_LABELS[displayStatus]
        const isOver = isTerminalWorkPhase(work.phase) || work.phase === 'cancel_requested'
        return answer(
          'not_waiting',
          isOver
            ? `这件工作${label}，不能再接着做；还要做的话需要重新交代一件（可以说明沿用这件的要求）。`
            : `这件工作现在${label}，不用说继续。`,
        )
      }
      // The user's word can't lift this kind of blocker, so its note is returned and no supplement
      // is made.
      if (isAway(blocker)) return answer('recorded', awayNote(blocker))
      if (!isContinuable(blocker)) {
        return answer('needs_material', `这件工作在等材料，${NEEDS_MATERIAL}`)
      }
      // Going on is recorded like other additions, only without material. The request id makes a
      // repeated press recognisable, and the source in front keeps equal ids from different places
      // apart: `a1` from the button becomes `user_button:a1`.
      const word: NewSupplement = {
        workId,
        scope,
        source: source === 'execution_session' ? 'execution_session' : 'mivo_turn',
        body: { material: false, items: [], continue: true, via: source },
        messageRef: ctx.clientRequestId ? `${source}:${ctx.clientRequestId}` : null,
      }
      const supplied = await parts.away.supply(word, continueTrigger(blocker))
      if (supplied.queued) return answer('continued', '好的，接着做；做完或再遇到问题会告诉你。')
      // Not queued after all: the work as the supply returned it tells why, since its blocker may
      // be a different one by now.
      const held = views.blockerOf(supplied.work)
      return answer('recorded', held && isAway(held) ? awayNote(held) : '记下了。')
    },

    async endWorksOf(projectName) {
      const unfinished = WORK_PHASES.filter((phase) => !isTerminalWorkPhase(phase))
      try {
        store.noteRemovedWorkspace(projectName)
        for (const work of store.listWorksByPhaseForHost(unfinished)) {
          if (work.target.projectName !== projectName) continue
          // There is no caller here, so the work itself serves as the scope, and no state number
          // is passed.
          const stop = store.requestCancel(work, work.workId, { source: WORKSPACE_REMOVED })
          const mayBeAtWork = stop.status === 'cancel_requested' && stop.previousPhase === 'waiting_input'
          if (mayBeAtWork) await endForgottenAgent(stop.work)
        }
      } catch (error) {
        log.error('[ContinuousWork] works of a removed workspace not ended', projectName, messageOf(error))
      }
    },

    async applyRoomBrake(ctx, { conversationId, workId, action, source = 'room_brake' }) {
      const isKnown = action === 'stop' || action === 'pause' || action === 'continue'
      if (!isKnown || !workId) return null
      callers.requireInteractive(ctx)
      const inRoom = { ...ctx, sessionId: conversationId }
      const by = { source }
      // Functions, so that only the chosen one runs. No state number goes along: a spoken command
      // is meant for the work as it stands now.
      const carryOut = {
        stop: () => steering.cancelWork(inRoom, { workId }, by),
        pause: () => steering.pauseWork(inRoom, { workId }, by),
        continue: () => steering.continueWork(inRoom, { workId }, by),
      }
      try {
        const { status, note } = await carryOut[action]()
        return { action, status, note }
      } catch (error) {
        // The message of a `WorkError` is passed on as the note; other errors are logged and
        // answered with a general sentence.
        if (error instanceof WorkError) return { action, status: 'rejected', note: error.message }
        log.error('[ContinuousWork] room brake failed', workId, error)
        return { action, status: 'rejected', note: '这次没有办成，可以点状态条上的按钮再试。' }
      }
    },
  }
  return steering
}
