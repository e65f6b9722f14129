/** Why a call gives no full answer: a short tag on which callers act, and what the log may tell besides. */
export class Degradation extends Error {
  readonly reason: string
  readonly details: Record<string, unknown>

  constructor(reason: string, details: Record<string, unknown> = {}, cause?: unknown) {
    super(reason, { cause })
    this.name = 'Degradation'
    this.reason = reason
    this.details = details
  }
}

/** A call of several steps that can be ended from outside at any moment, in the middle of a step too. */
export interface StoppableCall {
  /** For whatever can be aborted; its reason is the degradation. */
  signal: AbortSignal
  /** Ends the call with this reason; the first one counts. */
  stop(reason: string): void
  /** Takes a step unless the call has ended, and waits for it no longer than until it ends. */
  during<T>(step: () => T | Promise<T>): Promise<T>
}

export function createStoppableCall(): StoppableCall {
  const controller = new AbortController()
  const { signal } = controller
  const stopped = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  stopped.catch(() => {})
  return {
    signal,
    stop: (reason) => controller.abort(new Degradation(reason)),
    async during(step) {
      signal.throwIfAborted()
      try {
        return await Promise.race([step(), stopped])
      } finally {
        // What a step still yields after the end is a consequence of the end.
        signal.throwIfAborted()
      }
    },
  }
}
