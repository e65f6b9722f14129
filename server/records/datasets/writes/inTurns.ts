import { setImmediate as nextTurn } from 'node:timers/promises'

/** How long everybody else waits at most, but for a single step that takes longer. */
const SLICE_MS = 10

/** Work that pauses after each of its steps, done without a pause. */
export function withoutPause<Result>(work: Generator<void, Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}

/** The same work, between which everybody else has a turn. */
export async function inTurns<Result>(work: Generator<void, Result>): Promise<Result> {
  for (let pauseAt = performance.now() + SLICE_MS; ; ) {
    const step = work.next()
    if (step.done) return step.value
    if (performance.now() < pauseAt) continue
    await nextTurn()
    pauseAt = performance.now() + SLICE_MS
  }
}
