const MAX_TRACKED = 500
const WAIT_MS = 60_000

/**
 * Lets whoever sends a run's results wait until the run's deliveries are registered, which happens after the
 * run has returned.
 */
export interface RunDeliveryBarrier {
  markRunDeliveryFinalizing(runId: string, work: PromiseLike<unknown>): void
  /** "none" when nothing is under way, which is as good as "settled". */
  awaitRunDeliveryFinalization(
    runId: string,
    options?: { timeoutMs?: number },
  ): Promise<'settled' | 'timeout' | 'none'>
}

export function createRunDeliveryBarrier(): RunDeliveryBarrier {
  const pending = new Map<string, Promise<unknown>>()

  return {
    markRunDeliveryFinalizing(runId, work) {
      if (!runId || typeof work?.then !== 'function') return
      // A retry keeps its run's id, and the first attempt's deliveries count as well.
      const both = Promise.allSettled([pending.get(runId), work]).then(() => {
        if (pending.get(runId) === both) pending.delete(runId)
      })
      pending.set(runId, both)
      if (pending.size > MAX_TRACKED) pending.delete(pending.keys().next().value!)
    },

    async awaitRunDeliveryFinalization(runId, { timeoutMs = WAIT_MS } = {}) {
      const work = pending.get(runId)
      if (!work) return 'none'
      let timer: NodeJS.Timeout | undefined
      const limit = new Promise<'timeout'>((resolve) => {
        timer = setTimeout(resolve, timeoutMs, 'timeout')
      })
      const outcome = await Promise.race([work.then(() => 'settled' as const), limit])
      clearTimeout(timer)
      return outcome
    },
  }
}
