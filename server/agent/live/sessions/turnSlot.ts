import { slotNotOwned } from './errors.ts'
import type { HostTurn } from './hostTurns.ts'

export type LiveSessionState = 'starting' | 'idle' | 'reserved' | 'active' | 'closed'

export interface SlotWait {
  ok: boolean
  /** "busy": somebody waits already. "unavailable": the session has not had its first turn. */
  reason: 'closed' | 'busy' | 'unavailable' | 'timeout' | 'aborted' | null
  waitedMs: number
}

interface SlotWaitOptions {
  timeoutMs?: number
  signal?: AbortSignal
}

interface Options {
  now: () => number
  /** While the agent runs a turn of its own, it would only queue the user's words behind it. */
  isOwnTurnRunning: () => boolean
}

/**
 * Who may write into a live session: one turn at a time, and one caller may wait for it. After its end a turn
 * keeps the slot until its host has done with the workspace too. Every decision is a single synchronous step.
 */
export class TurnSlot {
  state: LiveSessionState = 'starting'
  private readonly options: Options
  /** The turn that has ended and still keeps the slot. */
  private holder: HostTurn | null = null
  private finishWait: ((outcome: Omit<SlotWait, 'waitedMs'>) => void) | null = null

  constructor(options: Options) {
    this.options = options
  }

  tryReserve(): boolean {
    if (this.state !== 'idle' || this.finishWait || this.options.isOwnTurnRunning()) return false
    this.state = 'reserved'
    return true
  }

  async waitForTurnSlot({ timeoutMs = 0, signal }: SlotWaitOptions = {}): Promise<SlotWait> {
    if (signal?.aborted) return { ok: false, reason: 'aborted', waitedMs: 0 }
    if (this.state === 'closed') return { ok: false, reason: 'closed', waitedMs: 0 }
    if (this.tryReserve()) return { ok: true, reason: null, waitedMs: 0 }
    if (this.finishWait) return { ok: false, reason: 'busy', waitedMs: 0 }
    if (this.state === 'starting') return { ok: false, reason: 'unavailable', waitedMs: 0 }

    const { now } = this.options
    const startedAt = now()
    return new Promise((resolve) => {
      const timer = setTimeout(
        () => {
          this.finishWait?.({ ok: false, reason: 'timeout' })
          // A session whose host never hands over could not be reaped either.
          this.releaseHold()
        },
        Math.max(1, timeoutMs),
      )
      // Whoever comes next may wait at once.
      const abort = () => this.finishWait?.({ ok: false, reason: 'aborted' })
      signal?.addEventListener('abort', abort, { once: true })
      this.finishWait = (outcome) => {
        this.finishWait = null
        clearTimeout(timer)
        signal?.removeEventListener('abort', abort)
        resolve({ ...outcome, waitedMs: now() - startedAt })
      }
    })
  }

  /** Begins a turn. The run that holds the slot may go on with a further one. */
  occupy(turn: HostTurn): void {
    const isFree =
      this.holder === null || (turn.hostBoundary && turn.hostBoundary === this.holder.hostBoundary)
    if (!isFree || (this.state !== 'reserved' && this.state !== 'starting')) throw slotNotOwned(this.state)
    this.holder = null
    this.state = 'active'
  }

  /** Ends a turn. With somebody waiting, its host decides first whether the session lives on. */
  vacate(turn: HostTurn): void {
    if (this.state === 'closed') return
    const keepsSlot = this.finishWait !== null || turn.isBoundaryPending
    this.holder = keepsSlot ? turn : null
    this.state = keepsSlot ? 'reserved' : 'idle'
  }

  boundarySettled(turn: HostTurn): void {
    turn.isBoundaryPending = false
    if (this.holder === turn) this.releaseTurnSlot()
  }

  /** Hands the slot of an ended turn over; true when somebody got it. */
  releaseTurnSlot(): boolean {
    // A reservation belongs to the run that took it, and not to the one that has ended.
    if (this.holder?.isBoundaryPending || (this.state === 'reserved' && !this.holder)) return false
    return this.free()
  }

  /** Gives back a reservation that will not be used. */
  releaseReservation(): void {
    if (this.state === 'reserved' && !this.holder) this.free()
  }

  markIdle(): void {
    if (this.state === 'starting') this.state = 'idle'
  }

  /** For whoever waits for the end of the agent's own turn. */
  handOffAfterAutonomous(): void {
    if (this.state === 'idle') this.free()
  }

  close(): void {
    this.state = 'closed'
    this.holder = null
    this.finishWait?.({ ok: false, reason: 'closed' })
  }

  private free(): boolean {
    if (this.state !== 'idle' && this.state !== 'reserved') return false
    this.holder = null
    this.state = 'idle'
    if (!this.finishWait || this.options.isOwnTurnRunning()) return false
    this.state = 'reserved'
    this.finishWait({ ok: true, reason: null })
    return true
  }

  private releaseHold(): void {
    if (this.holder && !this.holder.isBoundaryPending) this.free()
  }
}
