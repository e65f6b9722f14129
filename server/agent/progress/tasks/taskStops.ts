import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { TaskControlRequest } from './taskControls.ts'
import {
  ACTIVE_CONTROL_STATES,
  type TaskControlState,
  type TaskExecutionRecord,
} from './taskExecutionRecord.ts'
import type { StopAvailability, StopBlocker, TaskExecutionSnapshot } from './taskExecutionSnapshot.ts'
import type { TaskExecutionStore } from './taskExecutionStore.ts'
import type { NamedTimers } from './taskTimers.ts'

type StopRefusal = StopBlocker | 'invalid_request' | 'not_found' | 'conflict' | 'failed'

const REFUSALS: Readonly<Record<StopRefusal, string>> = {
  process_gone: '任务所在的进程已经结束。',
  closed_input: '任务所在的进程不再接收指令。',
  stop_unsupported: '这个任务不能单独停止。',
  attempt_unknown: '无法确认要停止的是哪一次执行。',
  stopping: '正在停止这个任务。',
  ended: '任务已经结束。',
  unavailable: '暂时不能停止这个任务。',
  invalid_request: '停止请求不完整。',
  not_found: '找不到这个任务。',
  conflict: '这个请求编号已经用于另一个停止请求。',
  failed: '停止请求没有记录下来，请重试。',
}

/** The answer to a `task-stop`, for the page that sent it. What comes of the request is in the snapshots. */
type TaskStopAnswer = { type: 'task-stop-result'; requestId: string | null } & (
  | { ok: true; state: TaskControlState }
  | { ok: false; reason: StopRefusal; message: string }
)

const StopMessage = z.object({
  requestId: z.string().min(1).max(200),
  conversationId: z.string().min(1),
  taskId: z.string().min(1),
  attemptId: z.string().default(''),
})
type StopRequest = z.infer<typeof StopMessage>

/** The engine ends a task at once; one that is still there after this long is reported as not confirmed. */
export const STOP_CONFIRMATION_MS = 10_000

interface Parts {
  store: TaskExecutionStore
  processes: LiveTaskProcesses
  timers: NamedTimers
  canonicalId(conversationId: string): string
  readSnapshot(conversationId: string): TaskExecutionSnapshot
  push(conversationId: string): void
}

export interface TaskStops {
  /** Takes the chat connection's `task-stop`; only the conversation's owner may stop its tasks. */
  handleTaskStop(message: Record<string, unknown>, caller: { userId: string | number }): TaskStopAnswer
  /** The end of the task has answered these. */
  settled(controls: readonly TaskControlRequest[]): void
}

export function createTaskStops(env: Environment, parts: Parts): TaskStops {
  const { store, processes, timers } = parts
  const timerOf = (requestId: string) => `confirmation of the stop ${requestId}`

  /** The request may have been settled meanwhile: then the task's end stands. */
  function move(
    control: TaskControlRequest,
    from: readonly TaskControlState[],
    to: TaskControlState,
    reason?: string | null,
  ): void {
    try {
      if (store.transitionControl(control.requestId, from, to, reason)) parts.push(control.conversationId)
    } catch (error) {
      env.log.warn(`[TaskExecutions] stop request not moved to ${to}:`, messageOf(error))
    }
  }

  async function dispatch(control: TaskControlRequest): Promise<void> {
    timers.set(timerOf(control.requestId), STOP_CONFIRMATION_MS, () =>
      move(control, ['requested', 'dispatched'], 'unconfirmed', 'not_confirmed'),
    )
    const outcome = await askEngine(control)
    if (outcome.dispatched) return move(control, ['requested'], 'dispatched')
    timers.cancel(timerOf(control.requestId))
    env.log.warn('[TaskExecutions] stop failed:', outcome)
    move(control, ACTIVE_CONTROL_STATES, 'failed', outcome.reason)
  }

  async function askEngine({ processEpoch, taskId }: TaskControlRequest) {
    try {
      const outcome = await processes.get(processEpoch)?.runtime.stopTask?.(taskId)
      return outcome ?? { dispatched: false, reason: 'closed' }
    } catch (error) {
      return { dispatched: false, reason: 'stop_failed', error }
    }
  }

  /** The process that has the task, or why the task can't be stopped. */
  function findProcess(conversationId: string, request: StopRequest): { processEpoch: string } | StopRefusal {
    // The snapshot holds a task's latest attempt, which alone the engine can stop.
    const task = parts
      .readSnapshot(conversationId)
      .tasks.find(({ taskId, attemptId }) => taskId === request.taskId && attemptId === request.attemptId)
    if (!task) return 'not_found'
    const { available, reason } = task.actions.stop
    return available ? task.diagnostics : (reason ?? 'unavailable')
  }

  function accept(request: StopRequest, userId: string): TaskControlRequest | StopRefusal {
    const conversationId = parts.canonicalId(request.conversationId)
    if (store.conversation(conversationId)?.userId !== userId) return 'not_found'
    const process = store.control(request.requestId) ?? findProcess(conversationId, request)
    if (typeof process === 'string') return process
    const { processEpoch } = process
    const asked = { ...request, conversationId, processEpoch, userId }
    const { created, conflict, control } = store.acceptControl(asked)
    if (conflict) return 'conflict'
    if (created) {
      parts.push(conversationId)
      void dispatch(control)
    }
    return control
  }

  return {
    handleTaskStop(message, caller) {
      const request = StopMessage.safeParse(message)
      const requestId = request.data?.requestId ?? null
      const refuse = (reason: StopRefusal): TaskStopAnswer => ({
        type: 'task-stop-result',
        requestId,
        ok: false,
        reason,
        message: REFUSALS[reason],
      })
      if (!request.success) return refuse('invalid_request')
      try {
        const accepted = accept(request.data, String(caller.userId))
        if (typeof accepted === 'string') return refuse(accepted)
        return { type: 'task-stop-result', requestId, ok: true, state: accepted.state }
      } catch (error) {
        env.log.warn('[TaskExecutions] stop request failed:', messageOf(error))
        return refuse('failed')
      }
    },
    settled(controls) {
      for (const control of controls) timers.cancel(timerOf(control.requestId))
    },
  }
}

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
