import type { Closing } from '../../../base/closing.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { TaskExecutionSnapshot } from './taskExecutionSnapshot.ts'

/** The frame in which a conversation's pages get its tasks. */
export interface TaskExecutionsMessage {
  type: 'task-executions'
  data: TaskExecutionSnapshot
}

export type EmitTaskExecutions = (message: TaskExecutionsMessage) => void

/** Progress comes many times a second; the pages are told this often. */
export const SNAPSHOT_THROTTLE_MS = 500

interface SnapshotPushes {
  bind(conversationId: string, emit: EmitTaskExecutions): void
  unbind(conversationId: string): void
  /** Sends what is so now, or soon, when more is likely to follow. Nothing happens without a page. */
  push(conversationId: string, options?: { immediate?: boolean }): void
}

export function createSnapshotPushes(
  env: Environment,
  timers: NamedTimers,
  read: (conversationId: string) => TaskExecutionSnapshot,
): SnapshotPushes {
  const emitters = new Map<string, EmitTaskExecutions>()
  const timerOf = (conversationId: string) => `task snapshot of ${conversationId}`

  function send(conversationId: string): void {
    try {
      emitters.get(conversationId)?.({ type: 'task-executions', data: read(conversationId) })
    } catch (error) {
      env.log.warn('[TaskExecutions] snapshot not sent:', messageOf(error))
    }
  }

  return {
    bind: (conversationId, emit) => void emitters.set(conversationId, emit),
    unbind(conversationId) {
      emitters.delete(conversationId)
      timers.cancel(timerOf(conversationId))
    },
    push(conversationId, { immediate = false } = {}) {
      if (!emitters.has(conversationId)) return
      const timer = timerOf(conversationId)
      if (immediate) {
        timers.cancel(timer)
        send(conversationId)
      } else if (!timers.has(timer)) {
        timers.set(timer, SNAPSHOT_THROTTLE_MS, () => send(conversationId))
      }
    },
  }
}

/** One timer a name. They end with the server and don't keep it running. */
export interface NamedTimers {
  has(name: string): boolean
  /** Takes the place of the timer of that name. */
  set(name: string, milliseconds: number, run: () => void): void
  cancel(name: string): void
}

export function createNamedTimers(closing: Closing): NamedTimers {
  const timers = new Map<string, { timer: NodeJS.Timeout; forget: () => void }>()

  function cancel(name: string): void {
    const entry = timers.get(name)
    timers.delete(name)
    clearTimeout(entry?.timer)
    entry?.forget()
  }

  return {
    has: (name) => timers.has(name),
    cancel,
    set(name, milliseconds, run) {
      cancel(name)
      const timer = setTimeout(() => {
        cancel(name)
        run()
      }, milliseconds).unref()
      timers.set(name, { timer, forget: closing.add(`the timer ${name}`, () => cancel(name)) })
    },
  }
}
