import type { CommandLifecycleMessage } from './liveTurnRouter.ts'

/**
 * How long the agent program may take to report that it has got a message. It never does for one whose id it
 * has seen before.
 */
const REPORT_LIMIT_MS = 10_000

/**
 * What the user has added to running turns and the agent program has not dealt with yet. Words can reach it just
 * after it has ended the turn that they were meant for: then it says that it is idle, and answers them next.
 */
export class AddedWords {
  private readonly now: () => number
  /** Until when each is waited for; without a limit once the program has it. */
  private readonly limits = new Map<string, number>()

  constructor(now: () => number) {
    this.now = now
  }

  add(uuid: string): void {
    this.limits.set(uuid, this.now() + REPORT_LIMIT_MS)
  }

  noteCommand(uuid: string, state: CommandLifecycleMessage['state']): void {
    if (state === 'completed' || state === 'cancelled') this.limits.delete(uuid)
    else if (this.limits.has(uuid)) this.limits.set(uuid, Number.POSITIVE_INFINITY)
  }

  answered(uuids: readonly string[]): void {
    for (const uuid of uuids) this.limits.delete(uuid)
  }

  /** It falls idle only after it has dealt with all that it had got by then. */
  programIsIdle(): void {
    for (const [uuid, limit] of this.limits) {
      if (!Number.isFinite(limit) || limit <= this.now()) this.limits.delete(uuid)
    }
  }

  /** Also those that a program which hangs has never reported on. */
  unanswered(): string[] {
    return [...this.limits.keys()]
  }

  areAwaited(): boolean {
    return [...this.limits.values()].some((limit) => limit > this.now())
  }

  /** When the program has to have reported on all of them; null when it has. */
  reportDeadline(): number | null {
    const open = [...this.limits.values()].filter((limit) => Number.isFinite(limit) && limit > this.now())
    return open.length > 0 ? Math.max(...open) : null
  }
}
