const MOST_FAILURES = 2
const OPEN_MS = 60_000

/** Spares turns the wait for a memory service that hangs. After a minute one of them finds out how it is. */
export type RetrievalBreaker = ReturnType<typeof createRetrievalBreaker>

export function createRetrievalBreaker(now: () => number = () => performance.now()) {
  let failures = 0
  let openUntil = 0
  const remainingMs = () => Math.max(0, Math.round(openUntil - now()))

  return {
    isRetrievalCircuitOpen: () => remainingMs() > 0,
    recordRetrievalFailure(): void {
      failures += 1
      if (failures >= MOST_FAILURES) openUntil = now() + OPEN_MS
    },
    recordRetrievalSuccess(): void {
      failures = 0
      openUntil = 0
    },
    getRetrievalBreakerState: () => ({ open: remainingMs() > 0, failures, remainingMs: remainingMs() }),
  }
}
