import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { RoutineWorkspace } from '../workspace.ts'

/** One run that waits for its turn or has it. */
export interface QueuedRun extends RoutineWorkspace {
  runId: string
  /** The higher goes first. */
  priority: number
}

/** Carries out one run to its end. The signal tells that it was stopped, or that the server stops. */
export interface RunExecutor {
  execute(run: QueuedRun, signal: AbortSignal): Promise<unknown>
}

/** Why a run that is in flight has to end. */
export type StopReason = 'run-canceled' | 'workspace-gone' | 'server-stopping'

/**
 * Who comes next: by priority, then by arrival, a few at a time and fewer still in one workspace. What a run is and
 * how it ends stands in the run database, which the queue never sees.
 */
export interface RunQueue {
  /** Calls after each run that was in flight, however it has ended. */
  start(onEnd?: (run: QueuedRun) => void): void
  /** Nothing begins any more, and what is in flight is told to end; settles when it has. */
  stop(): Promise<void>
  /** A run that waits or is in flight already stays where it is. */
  enqueue(run: QueuedRun): void
  /** Takes out a run that waits; false when there is none, or when it has begun. */
  cancel(runId: string): boolean
  /** Tells a run in flight to end. */
  interrupt(runId: string): void
  /** Takes out all that wait in a workspace: they are enqueued again when it has its new name. */
  postpone(projectName: string): void
  /** For a workspace whose folder is gone, and the rows with it: none of its runs goes on here. */
  abandon(projectName: string): void
  /** Whether the run waits or is in flight. */
  has(runId: string): boolean
  /** Settles when none of the workspace's runs is in flight. */
  settled(projectName: string): Promise<void>
}

interface Limits {
  /** Runs in flight altogether, and in one workspace; anything but a positive whole number counts as 1. */
  concurrency?: number
  workspaceConcurrency?: number
}

interface Flight {
  run: QueuedRun
  stop: AbortController
  ended: Promise<void>
}

export function createRunQueue(log: Log, executor: RunExecutor, limits: Limits = {}): RunQueue {
  const concurrency = positiveOrOne(limits.concurrency)
  const workspaceConcurrency = positiveOrOne(limits.workspaceConcurrency)
  const waiting: QueuedRun[] = []
  const inFlight = new Map<string, Flight>()
  let isStarted = false
  let tellEnd: (run: QueuedRun) => void = () => {}

  const flightsOf = (projectName: string) =>
    [...inFlight.values()].filter(({ run }) => run.projectName === projectName)

  function dispatch(): void {
    while (isStarted && inFlight.size < concurrency) {
      const next = waiting.findIndex(
        ({ projectName }) => flightsOf(projectName).length < workspaceConcurrency,
      )
      if (next === -1) return
      begin(...(waiting.splice(next, 1) as [QueuedRun]))
    }
  }

  function begin(run: QueuedRun): void {
    const stop = new AbortController()
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    // In the list before it begins: it may look for itself, or enqueue the next one.
    inFlight.set(run.runId, { run, stop, ended })
    Promise.try(() => executor.execute(run, stop.signal))
      .catch((error) => log.error('❌ Run execution failed:', messageOf(error)))
      .finally(() => {
        inFlight.delete(run.runId)
        end()
        tellEnd(run)
        dispatch()
      })
  }

  function postpone(projectName: string): void {
    for (const run of waiting.filter((each) => each.projectName === projectName)) {
      waiting.splice(waiting.indexOf(run), 1)
    }
  }

  const has = (runId: string) => inFlight.has(runId) || waiting.some((run) => run.runId === runId)
  const endOf = async (flights: Flight[]) => void (await Promise.all(flights.map(({ ended }) => ended)))

  return {
    has,
    settled: (projectName) => endOf(flightsOf(projectName)),
    start(onEnd = () => {}) {
      tellEnd = onEnd
      isStarted = true
      dispatch()
    },
    async stop() {
      isStarted = false
      // A run that was canceled has its end written already, and may wait for an agent that doesn't answer.
      const flights = [...inFlight.values()].filter(({ stop }) => !stop.signal.aborted)
      for (const { stop } of flights) stop.abort('server-stopping' satisfies StopReason)
      await endOf(flights)
    },
    enqueue(run) {
      if (has(run.runId)) return
      const behind = waiting.findIndex(({ priority }) => priority < run.priority)
      waiting.splice(behind === -1 ? waiting.length : behind, 0, run)
      dispatch()
    },
    cancel(runId) {
      const place = waiting.findIndex((run) => run.runId === runId)
      if (place !== -1) waiting.splice(place, 1)
      return place !== -1
    },
    postpone,
    abandon(projectName) {
      postpone(projectName)
      for (const { stop } of flightsOf(projectName)) stop.abort('workspace-gone' satisfies StopReason)
    },
    interrupt: (runId) => inFlight.get(runId)?.stop.abort('run-canceled' satisfies StopReason),
  }
}

const positiveOrOne = (value: number | undefined) => (Number.isInteger(value) && value! > 0 ? value! : 1)
