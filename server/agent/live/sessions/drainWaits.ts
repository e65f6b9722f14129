import type { LiveTurnRouter } from './liveTurnRouter.ts'

export interface DrainOutcome {
  drained: boolean
  /** "stopped": everything was stopped. "handler_error": whoever took the frames has failed. */
  reason: 'closed' | 'timeout' | 'aborted' | 'handler_error' | 'stopped' | null
  waitedMs: number
  error?: unknown
}

export interface DrainWaitOptions {
  /** Zero is no limit. */
  timeoutMs?: number
  signal?: AbortSignal | null
  /** Ends the wait instead of the agent having no work left. */
  until?: () => boolean
}

interface Wait {
  until: (() => boolean) | undefined
  finish(outcome: Omit<DrainOutcome, 'waitedMs'>): void
}

type Router = Pick<LiveTurnRouter, 'isDrained' | 'nextNoticeDeadline'>

/** Everybody who waits for an agent's background work. */
export class DrainWaits {
  private readonly router: Router
  private readonly now: () => number
  private readonly waits = new Set<Wait>()
  private recheckTimer: NodeJS.Timeout | null = null

  constructor(router: Router, now: () => number) {
    this.router = router
    this.now = now
  }

  wait({ timeoutMs = 0, signal, until }: DrainWaitOptions): Promise<DrainOutcome> {
    const startedAt = this.now()
    return new Promise((resolve) => {
      const abort = () => wait.finish({ drained: false, reason: 'aborted' })
      const timer =
        timeoutMs > 0
          ? setTimeout(() => wait.finish({ drained: false, reason: 'timeout' }), timeoutMs)
          : undefined
      const wait: Wait = {
        until,
        finish: (outcome) => {
          if (!this.waits.delete(wait)) return
          clearTimeout(timer)
          signal?.removeEventListener('abort', abort)
          if (this.waits.size === 0) this.stopRechecking()
          resolve({ ...outcome, waitedMs: this.now() - startedAt })
        },
      }
      this.waits.add(wait)
      signal?.addEventListener('abort', abort, { once: true })
      this.check()
      if (signal?.aborted) abort()
    })
  }

  check(): void {
    const isDrained = this.router.isDrained()
    for (const { until, finish } of [...this.waits]) {
      if (until ? until() : isDrained) finish({ drained: true, reason: null })
    }
    // At the end of the program's grace period no frame may come that would lead here again.
    const deadline = this.router.nextNoticeDeadline()
    if (this.waits.size === 0 || deadline === null || this.recheckTimer) return
    this.recheckTimer = setTimeout(
      () => {
        this.recheckTimer = null
        this.check()
      },
      Math.max(1, deadline - this.now()),
    )
  }

  finishAll(outcome: Omit<DrainOutcome, 'waitedMs'>): void {
    for (const { finish } of [...this.waits]) finish(outcome)
  }

  private stopRechecking(): void {
    if (this.recheckTimer) clearTimeout(this.recheckTimer)
    this.recheckTimer = null
  }
}
