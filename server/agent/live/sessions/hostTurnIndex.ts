import type { LiveSessionRuntime } from './liveSessionRuntime.ts'

/** One id or several; what is empty doesn't count. */
export type Aliases = string | null | undefined | Iterable<string | null | undefined>

export function aliasesOf(aliases: Aliases): string[] {
  const given = typeof aliases === 'string' ? [aliases] : [...(aliases ?? [])]
  return [...new Set(given)].filter((alias) => alias != null && alias !== '').map(String)
}

/**
 * The sessions that runs hold while their turn is under way, under every id of the run. It only finds them:
 * a first turn is here before its session is known to anybody else.
 */
export class HostTurnIndex<Context> {
  private readonly runtimes = new Map<string, LiveSessionRuntime<Context>>()

  get hostTurnCount(): number {
    return new Set(this.runtimes.values()).size
  }

  /** How many ids lead there now that didn't before. */
  trackHostTurn(aliases: Aliases, runtime: LiveSessionRuntime<Context> | null | undefined): number {
    if (!runtime || runtime.isClosed()) return 0
    const added = aliasesOf(aliases).filter((alias) => this.runtimes.get(alias) !== runtime)
    for (const alias of added) this.runtimes.set(alias, runtime)
    return added.length
  }

  untrackHostTurn(runtime: LiveSessionRuntime<Context> | null | undefined): number {
    const tracked = [...this.runtimes].filter(([, held]) => held === runtime)
    for (const [alias] of tracked) this.runtimes.delete(alias)
    return tracked.length
  }

  peekHostTurn(alias: string | null | undefined): LiveSessionRuntime<Context> | null {
    const runtime = this.runtimes.get(String(alias))
    if (!runtime?.isClosed()) return runtime ?? null
    this.untrackHostTurn(runtime)
    return null
  }

  holds(runtime: LiveSessionRuntime<Context>): boolean {
    return [...this.runtimes.values()].includes(runtime)
  }

  clear(): void {
    this.runtimes.clear()
  }
}
