import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'

export interface OpenBreaker {
  /** The kind of the last failure. */
  reason: string
  at: number
  consecutiveFailures: number
}

/** Opens after too many failures in a row, and stays open until the server starts anew. */
export class FailureBreaker {
  open: OpenBreaker | null = null
  consecutiveFailures = 0
  failures = 0
  private readonly log: Log
  private readonly threshold: number
  private readonly now: () => number

  constructor(log: Log, threshold: number, now: () => number) {
    this.log = log
    this.threshold = threshold
    this.now = now
  }

  /** True when this failure has opened it. */
  recordFailure(reason: string, error: unknown): boolean {
    this.failures++
    this.consecutiveFailures++
    const { consecutiveFailures } = this
    const message = error === undefined ? null : messageOf(error)
    this.log.warn('[SparePool] failure', { kind: reason, consecutiveFailures, message })
    if (this.open || consecutiveFailures < this.threshold) return false
    this.open = { reason, at: this.now(), consecutiveFailures }
    this.log.error('[SparePool] breaker opened until process restart', this.open)
    return true
  }
}
