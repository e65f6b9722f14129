import { setTimeout as wait } from 'node:timers/promises'

/** Never fails. */
type Task = () => Promise<void>

export interface PacedTasks {
  /** True when the task begins now. Otherwise it takes the place of the one that waits. */
  run(key: string, task: Task): boolean
  end(): void
}

/**
 * One task at a time for each key, and none sooner than an interval after the one before has begun. Of all that
 * come earlier only the newest is kept, and begins as soon as it may.
 */
export function createPacedTasks(intervalMs: number): PacedTasks {
  const waiting = new Map<string, Task | null>()
  let hasEnded = false

  async function start(key: string, first: Task): Promise<void> {
    for (let task: Task | null = first; task && !hasEnded; task = waiting.get(key) ?? null) {
      waiting.set(key, null)
      await Promise.all([task(), wait(intervalMs, undefined, { ref: false })])
    }
    waiting.delete(key)
  }

  return {
    run(key, task) {
      if (hasEnded) return false
      if (waiting.has(key)) {
        waiting.set(key, task)
        return false
      }
      void start(key, task)
      return true
    },
    end() {
      hasEnded = true
    },
  }
}
