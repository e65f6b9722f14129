import type { TaskExecutionRecord } from './taskExecutionRecord.ts'
import type { StopAvailability, StopBlocker } from './taskExecutionSnapshot.ts'

/** What the conversation's engine process can do for its tasks. */
export interface LiveTaskProcess {
  runtime: {
    /** Asks the engine to stop a task, whose end is reported later. */
    stopTask?(taskId: string): Promise<{ dispatched: boolean; reason: string | null; error?: unknown }>
    isClosed(): boolean
  }
  /** Whether it still takes input, without which no stop reaches it. */
  openInput: boolean
  /** Whether it was started so that tasks are stopped one by one. */
  perTaskStop: boolean
}

/** The engine processes that are there now, each under its own epoch. */
export interface LiveTaskProcesses {
  add(processEpoch: string, process: LiveTaskProcess): void
  get(processEpoch: string): LiveTaskProcess | undefined
  /** Forgets the process, and remembers why it closed: facts that were under way still arrive. */
  close(processEpoch: string, reason: string): void
  closeReason(processEpoch: string | null | undefined): string | undefined
  stopAvailabilityFor(record: Pick<TaskExecutionRecord, 'processEpoch' | 'attemptId'>): StopAvailability
}

const MAX_CLOSED = 500

export function createLiveTaskProcesses(): LiveTaskProcesses {
  const live = new Map<string, LiveTaskProcess>()
  const closed = new Map<string, string>()

  function stopBlocker({ processEpoch, attemptId }: { processEpoch: string; attemptId: string }) {
    const process = live.get(processEpoch)
    if (!process) return 'process_gone'
    if (!process.openInput) return 'closed_input'
    if (!process.perTaskStop || !process.runtime.stopTask) return 'stop_unsupported'
    if (process.runtime.isClosed()) return 'process_gone'
    return attemptId ? null : 'attempt_unknown'
  }

  return {
    add: (processEpoch, process) => void live.set(processEpoch, process),
    get: (processEpoch) => live.get(processEpoch),
    close(processEpoch, reason) {
      live.delete(processEpoch)
      closed.set(processEpoch, reason)
      const [oldest] = closed.keys()
      if (closed.size > MAX_CLOSED && oldest !== undefined) closed.delete(oldest)
    },
    closeReason: (processEpoch) => (processEpoch ? closed.get(processEpoch) : undefined),
    stopAvailabilityFor(record) {
      const reason: StopBlocker | null = stopBlocker(record)
      return { available: reason === null, reason }
    },
  }
}
