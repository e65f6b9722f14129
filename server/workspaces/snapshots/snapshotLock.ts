import { lockTimeout } from './errors.ts'

const SNAPSHOT_LOCK_TIMEOUT_MS = 20_000

/**
 * Lets one at a time write to a workspace's protection points, in the order in which they came. The wait is
 * limited, the work is not.
 */
export type SnapshotLock = <T>(key: string, work: () => Promise<T>) => Promise<T>

export function createSnapshotLock(waitLimitMs = SNAPSHOT_LOCK_TIMEOUT_MS): SnapshotLock {
  /** Who waits for a lock that is held; a free one has no entry. */
  const snapshotLocks = new Map<string, (() => void)[]>()

  function acquire(key: string): Promise<void> {
    const queue = snapshotLocks.get(key)
    if (!queue) {
      snapshotLocks.set(key, [])
      return Promise.resolve()
    }
    return new Promise((resolve, reject) => {
      const start = () => {
        clearTimeout(timer)
        resolve()
      }
      const timer = setTimeout(() => {
        queue.splice(queue.indexOf(start), 1)
        reject(lockTimeout())
      }, waitLimitMs)
      queue.push(start)
    })
  }

  function release(key: string): void {
    // It passes straight on, so that nobody who comes now can overtake.
    const next = snapshotLocks.get(key)?.shift()
    if (next) next()
    else snapshotLocks.delete(key)
  }

  return async (key, work) => {
    await acquire(key)
    try {
      return await work()
    } finally {
      release(key)
    }
  }
}
