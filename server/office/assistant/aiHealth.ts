const FAILURES_IN_A_ROW = 3
const WINDOW_MS = 10 * 60_000

/**
 * Whether the organisation's AI service refuses its key, which only an administrator can mend. Known to this process
 * alone: a restart begins anew.
 */
export interface AiHealth {
  recordAiAuthFailure(now?: number): void
  /** Whatever the model has answered. */
  recordAiSuccess(now?: number): void
  isAiAuthFailing(now?: number): boolean
}

export function createAiHealth(): AiHealth {
  let failures: number[] = []
  let succeededAt = 0
  const areRecent = (now: number) => failures.filter((failedAt) => now - failedAt < WINDOW_MS)

  return {
    recordAiAuthFailure(now = Date.now()) {
      failures = [...areRecent(now), now]
    },
    recordAiSuccess(now = Date.now()) {
      succeededAt = now
      failures = []
    },
    isAiAuthFailing: (now = Date.now()) =>
      areRecent(now).filter((failedAt) => failedAt > succeededAt).length >= FAILURES_IN_A_ROW,
  }
}
