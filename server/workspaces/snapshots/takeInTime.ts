import { withTimeout } from '../../base/async/withTimeout.ts'
import type { SnapshotResult, TakenSnapshot } from './takeSnapshot.ts'

/** Nobody notices such a wait, and most large files are read by then. */
const PATIENCE_MS = 1000
/** What the second point takes, which only has to note what has been read. */
const LAST_STEP_MS = 1000

export interface TimeToTake {
  /** What is about to change, by its path in the workspace: of the large files only these have to be in the point. */
  items?: readonly string[] | undefined
  /** How long somebody waits. After that git is ended, and large files are read on. */
  limitMs?: number | undefined
}

/** With the large files that the point doesn't hold: whoever goes back to it finds them as they are then. */
export type SnapshotInTime = SnapshotResult & { leftOut?: string[] }

type Take = (options: { patienceMs: number; signal: AbortSignal | undefined }) => Promise<TakenSnapshot>

/**
 * Takes a protection point of everything that is read quickly, and a second one when the large files have been read,
 * too. Nobody else has to wait for those: the workspace is free in between.
 */
export async function takeInTime(
  take: Take,
  { items, limitMs, origin }: TimeToTake & { origin?: string | null | undefined },
): Promise<SnapshotInTime> {
  const deadline = limitMs === undefined ? undefined : performance.now() + limitMs
  const signal = limitMs === undefined ? undefined : AbortSignal.timeout(limitMs)
  const timeout = { code: 'SNAPSHOT_TIMEOUT', message: `${origin ?? 'manual'} snapshot timeout` }
  const inTime = <T>(work: Promise<T>, reserveMs = 0) =>
    deadline === undefined
      ? work
      : withTimeout(work, Math.max(deadline - reserveMs - performance.now(), 0), timeout)

  const first = await inTime(take({ patienceMs: PATIENCE_MS, signal }))
  const awaited = first.unread.filter(({ path }) => !items || items.some((item) => isIn(item, path)))
  let isAnyRead = false
  const reading = awaited.map(({ note }) =>
    note.then(
      () => {
        isAnyRead = true
      },
      () => {},
    ),
  )
  // Without the rest, what has been secured is still a protection point.
  await inTime(Promise.all(reading), LAST_STEP_MS).catch(() => {})
  if (!isAnyRead) return tell(first)
  const second = await inTime(take({ patienceMs: 0, signal })).catch((error) => {
    if (deadline === undefined) throw error
    return first
  })
  const { unread, unreadable } = second
  return tell(second.committed ? second : { ...first, unread, unreadable })
}

const isIn = (item: string, path: string) => path === item || path.startsWith(`${item}/`)

function tell({ unread, unreadable, ...result }: TakenSnapshot): SnapshotInTime {
  const leftOut = [...unread.map(({ path }) => path), ...unreadable].map((path) => path.toWellFormed())
  return leftOut.length === 0 ? result : { ...result, leftOut }
}
