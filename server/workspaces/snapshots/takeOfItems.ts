import { lstat } from 'node:fs/promises'
import type { SnapshotInTime } from './takeInTime.ts'

const MOST_POINTS = 3
/** Files are stamped by a clock that lags behind. */
const CLOCK_LAG_MS = 20

/**
 * Takes a protection point of what is about to go: it takes its time, and what somebody saves there meanwhile would be
 * in none. So it is taken again until nothing has changed. Whoever never stops writing holds up nobody.
 */
export async function takeOfItems(
  take: () => Promise<SnapshotInTime>,
  paths: readonly string[],
): Promise<SnapshotInTime> {
  let newest: SnapshotInTime | null = null
  for (let count = 1; ; count++) {
    const begunAt = Date.now() - CLOCK_LAG_MS
    const point = await take()
    if (newest && !point.committed) return newest
    newest = point
    if (count === MOST_POINTS || !(await mayHaveChanged(paths, begunAt))) return newest
  }
}

/** What a folder holds, git finds out faster. */
async function mayHaveChanged(paths: readonly string[], since: number): Promise<boolean> {
  for (const path of paths) {
    const status = await lstat(path).catch(() => null)
    if (status && (status.isDirectory() || status.ctimeMs >= since)) return true
  }
  return false
}
