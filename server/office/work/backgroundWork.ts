import { createComplaints } from '../../base/complaints.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Routines } from '../routines/index.ts'
import type { Layer } from './layer.ts'
import type { TakeoverService } from './takeover/takeoverService.ts'

export interface BackgroundWorkNeeds {
  routines: Pick<Routines, 'registerDelegatedRunExecutor'>
}

/** What goes on for delegated works while nobody looks. */
export interface BackgroundWork {
  /** Whether somebody can carry out a delegated run. */
  executionReady(): boolean
  /** Before the queue of runs starts: one that waits there would find nobody. */
  takeDelegatedRuns(): Promise<void>
  /** Before pages come in: a takeover of the last process keeps a new one away. */
  settleTakeovers(): Promise<void>
  /** Once the queue has taken up its runs; without it only what is finished goes on its way. */
  startBackgroundWork(options: { isQueueRunning: boolean }): Promise<void>
  /** Before the queue stops. */
  stopBackgroundWork(): void
}

const REPORT_MS = 2000
const SWEEP_MS = 5000
const REPAIR_MS = 60_000
const CLEAR_MS = 3_600_000

export function createBackgroundWork(
  { log, closing }: Pick<Environment, 'closing' | 'log'>,
  needs: BackgroundWorkNeeds,
  { loadLayer, takeovers }: { loadLayer(): Promise<Layer>; takeovers: TakeoverService },
): BackgroundWork {
  const complaints = createComplaints()
  const timers = new Set<NodeJS.Timeout>()
  let isRegistered = false
  let isOver = false
  let forgetEnd = () => {}
  let stopWatching = () => {}

  /** Now and from time to time, one round after the other; what fails waits for the next one. */
  function every(milliseconds: number, what: string, round: () => unknown): void {
    let isGoingOn = false
    const begin = async () => {
      if (isGoingOn) return
      isGoingOn = true
      try {
        await round()
        complaints.settle(what)
      } catch (error) {
        if (complaints.isNew(what, error)) log.warn(`[ContinuousWork] ${what}:`, messageOf(error))
      }
      isGoingOn = false
    }
    timers.add(setInterval(() => void begin(), milliseconds).unref())
    void begin()
  }

  function stopBackgroundWork(): void {
    isOver = true
    forgetEnd()
    for (const timer of timers) clearInterval(timer)
    timers.clear()
    stopWatching()
  }

  return {
    executionReady: () => isRegistered,
    async takeDelegatedRuns() {
      const { execution } = await loadLayer()
      needs.routines.registerDelegatedRunExecutor(execution.executor)
      isRegistered = true
    },
    settleTakeovers: takeovers.reconcileOnStartup,

    async startBackgroundWork({ isQueueRunning }) {
      const { execution, recovery, reporter, takeBackWorks, handoff, service, clearInboxes } =
        await loadLayer()
      if (isOver) return
      forgetEnd = closing.add('the care for delegated works', stopBackgroundWork)
      const summary = await recovery.reconcileContinuousWork()
      if (Object.keys(summary).length > 0) log.info('[ContinuousWorkRecovery]', summary)
      if (isOver) return
      every(REPORT_MS, 'works wait for their member', takeBackWorks)
      every(REPORT_MS, 'reports wait', reporter.tick)
      every(REPAIR_MS, 'notices wait', async () => {
        takeovers.sweepExpiredAnswers()
        await service.sweepRevisionNotices()
        await handoff.repairConfirmCards()
      })
      every(CLEAR_MS, 'inboxes wait', clearInboxes)
      if (!isQueueRunning) return
      every(SWEEP_MS, 'works wait', recovery.sweepWorks)
      stopWatching = execution.materialEvents.stopMaterialEventWatch
      await execution.materialEvents.startMaterialEventWatch()
    },
    stopBackgroundWork,
  }
}
