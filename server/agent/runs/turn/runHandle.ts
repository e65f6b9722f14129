import type { Query, SpawnedProcess } from '../../live/agentSdk.ts'
import {
  escalateChildTermination,
  FORCE_KILL_DELAY_MS,
} from '../../live/processes/escalateChildTermination.ts'

type Timer = NodeJS.Timeout

interface RunHandleOptions {
  runId?: string | null
  conversationId?: string | null
  abortController?: AbortController
}

/**
 * What one run holds that has to end with it, and the one place where its process is ended. A process and an
 * abort belong to a run and not to its conversation, whose next turn may already wait under the same ids.
 */
export class RunHandle {
  readonly runId: string | null
  readonly conversationId: string | null
  readonly abortController: AbortController
  /** Every id under which the run can be addressed. */
  readonly aliases = new Set<string>()
  readonly timers = new Set<Timer>()
  query: Pick<Query, 'interrupt'> | null = null
  /** None for a turn in a live session, which ends its process itself. */
  process: SpawnedProcess | null = null
  /** When the run was first asked to stop, in epoch milliseconds. */
  abortedAt: number | null = null
  /** Only its reply was stopped, and what it has begun in the background goes on. */
  private worksOn = false
  forceKillTimer: Timer | null = null
  cleaned = false

  constructor({ runId, conversationId, abortController }: RunHandleOptions) {
    this.runId = runId ?? null
    this.conversationId = conversationId ?? null
    this.abortController = abortController ?? new AbortController()
    this.addAlias(conversationId)
  }

  addAlias(alias: string | null | undefined): this {
    if (alias) this.aliases.add(alias)
    return this
  }

  setQuery(query: Pick<Query, 'interrupt'>): this {
    this.query = query
    return this
  }

  setProcess(process: SpawnedProcess): this {
    this.process = process
    return this
  }

  /** The timer is stopped with the run. */
  addTimer<Given extends Timer | null | undefined>(timer: Given): Given {
    if (timer) this.timers.add(timer)
    return timer
  }

  /** Forgets a timer without stopping it. */
  clearTimer(timer: Timer | null | undefined): void {
    if (timer) this.timers.delete(timer)
  }

  /** For stops that leave the agent's process alone. */
  markAborted(): void {
    this.abortedAt ??= Date.now()
    this.worksOn = false
  }

  markReplyAborted(): void {
    this.worksOn ||= !this.isAborted()
    this.abortedAt ??= Date.now()
  }

  isAborted(): boolean {
    return this.abortedAt !== null || this.abortController.signal.aborted
  }

  /** Whether anything may still be done in its name. */
  mayAct(): boolean {
    return !this.isAborted() || (this.worksOn && !this.abortController.signal.aborted)
  }

  async abort({ forceKillDelayMs = FORCE_KILL_DELAY_MS }: { forceKillDelayMs?: number } = {}): Promise<true> {
    this.markAborted()
    void this.interrupt()
    this.abortController.abort()
    // Not among the timers: a process that ignores the request has to be ended after its run, too.
    this.forceKillTimer ??= escalateChildTermination(this.process, { forceKillDelayMs })
    return true
  }

  cleanup(): void {
    for (const timer of this.timers) clearTimeout(timer)
    this.timers.clear()
    this.query = null
    this.process = null
    this.cleaned = true
  }

  /** Only a courtesy to the agent; the signal is what stops the run. */
  private async interrupt(): Promise<void> {
    try {
      await this.query?.interrupt()
    } catch {
      // It has ended already, or can't be interrupted now.
    }
  }
}

export const createRunHandle = (options: RunHandleOptions = {}) => new RunHandle(options)
