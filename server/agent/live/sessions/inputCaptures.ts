import { type Aliases, aliasesOf } from './hostTurnIndex.ts'

type Boundary = PromiseLike<unknown>

export interface CaptureWait {
  ok: boolean
  /** "busy": too many wait already. */
  reason: 'aborted' | 'busy' | 'timeout' | null
}

interface WaitOptions {
  /** Zero is no limit. */
  timeoutMs?: number
  signal?: AbortSignal | null
  /** How many turns may be unfinished before the caller is refused; zero is no limit. */
  maxPending?: number
  /** Called once when the caller has to wait. */
  onWait?: () => void
}

/** One turn that runs and one that waits. */
const TURNS_OF_A_CONVERSATION = 2

/**
 * What has to be done with before a conversation's next words may reach the agent: the last turn is still
 * fixing the state of the workspace, also when its process is gone already.
 */
export class InputCaptures {
  private readonly pending = new Map<string, Set<Boundary>>()
  private readonly told = new WeakSet<Boundary>()

  trackInputCapture(aliases: Aliases, boundary: Boundary | null | undefined): void {
    if (typeof boundary?.then !== 'function') return
    for (const alias of aliasesOf(aliases)) {
      const boundaries = this.pending.get(alias) ?? new Set()
      if (boundaries.has(boundary)) continue
      this.pending.set(alias, boundaries.add(boundary))
      const leave = () => {
        boundaries.delete(boundary)
        if (boundaries.size === 0 && this.pending.get(alias) === boundaries) this.pending.delete(alias)
      }
      boundary.then(leave, leave)
    }
  }

  /** The user has heard of the turn's end: its place among the unfinished ones is free, though others still wait for it. */
  noteTurnTold(boundary: Boundary): void {
    this.told.add(boundary)
  }

  /** The same for a turn that is itself one to wait for. Without a limit given, one may wait behind one. */
  claimInputCapture(aliases: Aliases, boundary: Boundary, options: WaitOptions = {}): Promise<CaptureWait> {
    return this.waitForInputCapture(aliases, {
      maxPending: TURNS_OF_A_CONVERSATION,
      ...options,
      currentBoundary: boundary,
    })
  }

  /** Up to its first wait it is one synchronous step, so that no two turns pass the same boundary together. */
  async waitForInputCapture(
    aliases: Aliases,
    options: WaitOptions & { currentBoundary?: Boundary | null } = {},
  ): Promise<CaptureWait> {
    const { timeoutMs = 0, signal, maxPending = 0, currentBoundary, onWait } = options
    if (signal?.aborted) return { ok: false, reason: 'aborted' }
    const found = aliasesOf(aliases).flatMap((alias) => [...(this.pending.get(alias) ?? [])])
    const earlier = new Set(found.filter((boundary) => boundary !== currentBoundary))
    if (currentBoundary) {
      const unfinished = [...earlier].filter((boundary) => !this.told.has(boundary))
      if (maxPending > 0 && unfinished.length >= maxPending) return { ok: false, reason: 'busy' }
      this.trackInputCapture(aliases, currentBoundary)
    }
    if (earlier.size === 0) return { ok: true, reason: null }

    onWait?.()
    return new Promise((resolve) => {
      const finish = (wait: CaptureWait) => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', abort)
        resolve(wait)
      }
      const abort = () => finish({ ok: false, reason: 'aborted' })
      const timer =
        timeoutMs > 0 ? setTimeout(() => finish({ ok: false, reason: 'timeout' }), timeoutMs) : undefined
      signal?.addEventListener('abort', abort, { once: true })
      void Promise.allSettled(earlier).then(() => finish({ ok: true, reason: null }))
    })
  }
}
