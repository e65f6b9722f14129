/** The time, as whoever plans by it sees it: tests hand in one that they move themselves. */
export interface Clock {
  /** What the wall clock says, in epoch milliseconds; somebody may set it. */
  now(): number
  /** Milliseconds that only ever go on, whatever happens to the wall clock. */
  elapsed(): number
  /** Calls once after so many milliseconds, unless it is taken back. Keeps no process alive. */
  after(milliseconds: number, call: () => void): () => void
}

/** Timers take no longer delay; a longer one would end at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1

export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  after(milliseconds, call) {
    const timer = setTimeout(call, Math.min(milliseconds, MAX_TIMER_MS))
    timer.unref()
    return () => clearTimeout(timer)
  },
}

export const isoOf = (time: number) => new Date(time).toISOString()

/** Whether the time ran out; false as soon as the signal ends the wait. */
export function pause(clock: Clock, milliseconds: number, signal: AbortSignal): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false)
  return new Promise((resolve) => {
    const stop = () => {
      takeBack()
      resolve(false)
    }
    const takeBack = clock.after(milliseconds, () => {
      signal.removeEventListener('abort', stop)
      resolve(true)
    })
    signal.addEventListener('abort', stop, { once: true })
  })
}
