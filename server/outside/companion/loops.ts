import { createComplaints } from '../../base/complaints.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { ItemProjector } from './items/itemProjector.ts'

/** A start has other things to do first. */
const FIRST_FULL_DELAY_MS = 5000
const TICK_MS = 15_000
const FULL_EVERY_MS = 30 * 60_000
/** Sources write their own time a moment before others can read it. */
const TICK_OVERLAP_MS = 5000

export interface Loop {
  /** For the log, when it fails. */
  name: string
  everyMs: number
  firstAfterMs?: number
  run(): unknown
}

/** Repeats each until the answer is called. One that takes longer than its time skips a turn; none keeps the process alive. */
export function startLoops(log: Log, loops: readonly Loop[]): () => void {
  const complaints = createComplaints()
  const stops = loops.map(({ name, everyMs, firstAfterMs = everyMs, run }) => {
    let isBusy = false
    const turn = async () => {
      if (isBusy) return
      isBusy = true
      try {
        await run()
        complaints.settle(name)
      } catch (error) {
        if (complaints.isNew(name, error)) log.warn(`[Touchpoints] ${name} failed:`, messageOf(error))
      } finally {
        isBusy = false
      }
    }
    let repeating: NodeJS.Timeout | undefined
    const first = setTimeout(() => {
      void turn()
      repeating = setInterval(() => void turn(), everyMs).unref()
    }, firstAfterMs).unref()
    return () => {
      clearTimeout(first)
      clearInterval(repeating)
    }
  })
  return () => {
    for (const stop of stops) stop()
  }
}

/** What was nudged is read at once; this finds what nobody has told, and now and then what is gone. */
export function createReconcileLoop(projector: Pick<ItemProjector, 'reconcile'>, now: () => number): Loop {
  /** From when on changes may be unknown. */
  let since = 0
  let lastFull = Number.NEGATIVE_INFINITY
  return {
    name: 'reconcile',
    everyMs: TICK_MS,
    firstAfterMs: FIRST_FULL_DELAY_MS,
    async run() {
      const begun = now()
      const full = performance.now() - lastFull >= FULL_EVERY_MS
      if (full) lastFull = performance.now()
      await projector.reconcile(
        full ? { full } : { sinceIso: new Date(since - TICK_OVERLAP_MS).toISOString() },
      )
      since = begun
    },
  }
}
