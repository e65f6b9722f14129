import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { HostTurnIndex } from './hostTurnIndex.ts'
import { InputCaptures } from './inputCaptures.ts'
import type { LiveSessionRuntime } from './liveSessionRuntime.ts'
import type { LiveSessionState } from './turnSlot.ts'

type Ref = string | null | undefined

export interface RegistrySettings {
  maxEntries?: number
  /** How many sessions more the memory allows, below zero when some have to go. Never fewer than the most above. */
  countAffordable?: () => number
  idleTtlMs?: number
  reapIntervalMs?: number
}

export interface KeptSession {
  providerConversationRef: string
  state: LiveSessionState
  turnCount: number
  backgroundTaskCount: number
  autonomousActive: boolean
  idleMessageCount: number
  ageMs: number
  lastActivityAt: number
}

/**
 * Where live sessions wait between the turns of their conversations, by the agent's session. Rather none than
 * too many for the machine: one that finds no place is ended by its host, and its conversation starts a new process.
 */
export interface SessionRuntimeRegistry<Context = unknown>
  extends Pick<
      HostTurnIndex<Context>,
      'hostTurnCount' | 'trackHostTurn' | 'untrackHostTurn' | 'peekHostTurn'
    >,
    Pick<InputCaptures, 'trackInputCapture' | 'noteTurnTold' | 'waitForInputCapture' | 'claimInputCapture'> {
  readonly size: number
  /** False when there is no place for it. One that was closed for it has left its own, whatever the memory says yet. */
  register(
    ref: Ref,
    runtime: LiveSessionRuntime<Context> | null | undefined,
    options?: { inPlaceOfAnother?: boolean },
  ): boolean
  /** Reserves the session for the caller; none when it is busy. */
  acquire(ref: Ref): LiveSessionRuntime<Context> | null
  /** Whatever it is doing, for who wants to wait for it or to stop it. */
  peekLive(ref: Ref): LiveSessionRuntime<Context> | null
  peek(ref: Ref): LiveSessionRuntime<Context> | null
  /** Only forgets it. */
  remove(ref: Ref, reason?: string): boolean
  closeEntry(ref: Ref, reason?: string): boolean
  /** Forgets a session that has closed, under whatever reference it stands. */
  sessionClosed(runtime: LiveSessionRuntime<Context>, reason: string): void
  /** Ends those that nobody has used for long, and as many more as the memory can't hold any longer; tells which. */
  reapIdle(reason?: string): string[]
  /** Ends those that nobody uses and whose agents have this tool server running. */
  closeWithToolServer(name: string): void
  closeAll(reason?: string): Promise<number>
  listForDiagnostics(): KeptSession[]
  startReaper(): void
  stopReaper(): void
  /** There is a timer exactly while there are sessions. */
  syncReaper(): void
}

interface Entry<Context> {
  runtime: LiveSessionRuntime<Context>
  lastActivityAt: number
}

export function createSessionRuntimeRegistry<Context>(
  settings: RegistrySettings,
  { log, now }: { log: Log; now: () => number },
): SessionRuntimeRegistry<Context> {
  const maxEntries = Math.max(1, settings.maxEntries || 2)
  const idleTtlMs = Math.max(1000, settings.idleTtlMs || 600_000)
  const reapIntervalMs = Math.max(1000, settings.reapIntervalMs || 60_000)
  const entries = new Map<string, Entry<Context>>()
  const hostTurns = new HostTurnIndex<Context>()
  const inputCaptures = new InputCaptures()
  let reaper: NodeJS.Timeout | null = null

  function remove(ref: Ref, reason = 'removed'): boolean {
    if (!entries.delete(String(ref))) return false
    registry.syncReaper()
    log.info('[LiveSessionRegistry] removed', { ref, reason, size: entries.size })
    return true
  }

  /** A run that has a session in hand ends it itself. */
  const isHeld = (runtime: LiveSessionRuntime<Context>) =>
    hostTurns.holds(runtime) ||
    runtime.hasHostActivity ||
    runtime.state === 'active' ||
    runtime.state === 'reserved'

  const idleSince = ({ runtime, lastActivityAt }: Entry<Context>) => runtime.lastActivityAt ?? lastActivityAt

  /** Those that nobody uses, whoever has waited longest first. */
  const unused = () =>
    [...entries]
      .filter(([, { runtime }]) => {
        if (runtime.state === 'active' || runtime.state === 'reserved') return false
        return !runtime.hasBackgroundWork || runtime.isStuck(idleTtlMs)
      })
      .sort(([, one], [, other]) => idleSince(one) - idleSince(other))

  const registry: SessionRuntimeRegistry<Context> = {
    get size() {
      return entries.size
    },
    get hostTurnCount() {
      return hostTurns.hostTurnCount
    },
    trackHostTurn: (aliases, runtime) => hostTurns.trackHostTurn(aliases, runtime),
    untrackHostTurn: (runtime) => hostTurns.untrackHostTurn(runtime),
    peekHostTurn: (alias) => hostTurns.peekHostTurn(alias),
    trackInputCapture: (aliases, boundary) => inputCaptures.trackInputCapture(aliases, boundary),
    noteTurnTold: (boundary) => inputCaptures.noteTurnTold(boundary),
    waitForInputCapture: (aliases, options) => inputCaptures.waitForInputCapture(aliases, options),
    claimInputCapture: (aliases, boundary, options) =>
      inputCaptures.claimInputCapture(aliases, boundary, options),

    register(ref, runtime, { inPlaceOfAnother = false } = {}) {
      if (!ref || !runtime || runtime.isClosed()) return false
      const held = entries.get(ref)?.runtime
      if (held && held !== runtime) {
        // Two processes would write one conversation.
        remove(ref, 'replaced')
        if (!isHeld(held)) held.close('replaced')
      }
      const hasRoom = inPlaceOfAnother || entries.size < maxEntries || (settings.countAffordable?.() ?? 0) > 0
      if (!hasRoom && !entries.has(ref)) return false
      runtime.bindProviderConversationRef(ref)
      entries.set(ref, { runtime, lastActivityAt: runtime.lastActivityAt ?? now() })
      registry.syncReaper()
      log.info('[LiveSessionRegistry] registered', { ref, size: entries.size })
      return true
    },
    acquire(ref) {
      const runtime = registry.peekLive(ref)
      if (!runtime?.tryReserve()) return null
      entries.get(String(ref))!.lastActivityAt = now()
      return runtime
    },
    peekLive(ref) {
      const runtime = registry.peek(ref)
      if (!runtime?.isClosed()) return runtime
      remove(ref, 'closed')
      return null
    },
    peek: (ref) => entries.get(String(ref))?.runtime ?? null,
    remove,
    closeEntry(ref, reason = 'closed') {
      const runtime = registry.peek(ref)
      if (!runtime) return false
      remove(ref, reason)
      runtime.close(reason)
      return true
    },
    sessionClosed(closed, reason) {
      // By now its reference may belong to a successor.
      for (const [ref, { runtime }] of [...entries]) if (runtime === closed) remove(ref, reason)
    },

    reapIdle(reason = 'idle_ttl') {
      const deadline = now() - idleTtlMs
      const excess = entries.size > maxEntries ? -(settings.countAffordable?.() ?? 0) : 0
      const reaped = unused().filter(
        ([, entry], index) =>
          idleSince(entry) <= deadline || index < Math.min(excess, entries.size - maxEntries),
      )
      for (const [ref] of reaped) registry.closeEntry(ref, reason)
      return reaped.map(([ref]) => ref)
    },
    closeWithToolServer(name) {
      for (const [ref, { runtime }] of unused()) {
        if (name in runtime.control.mcpServers) registry.closeEntry(ref, 'tool_server_gone')
      }
    },
    async closeAll(reason = 'shutdown') {
      const runtimes = [...entries.values()].map(({ runtime }) => runtime)
      entries.clear()
      hostTurns.clear()
      registry.stopReaper()
      for (const runtime of runtimes) runtime.close(reason)
      return runtimes.length
    },
    listForDiagnostics: () =>
      [...entries].map(([providerConversationRef, { runtime, lastActivityAt }]) => ({
        providerConversationRef,
        state: runtime.state,
        turnCount: runtime.turnCount,
        backgroundTaskCount: runtime.backgroundTasks().length,
        autonomousActive: runtime.autonomousActive,
        idleMessageCount: runtime.idleMessageCount,
        ageMs: runtime.ageMs,
        lastActivityAt: runtime.lastActivityAt ?? lastActivityAt,
      })),

    startReaper() {
      reaper ??= setInterval(() => {
        try {
          registry.reapIdle()
        } catch (error) {
          log.warn('[LiveSessionRegistry] reapIdle failed', messageOf(error))
        }
      }, reapIntervalMs).unref()
    },
    stopReaper() {
      if (reaper) clearInterval(reaper)
      reaper = null
    },
    syncReaper() {
      if (entries.size > 0) registry.startReaper()
      else registry.stopReaper()
    },
  }
  return registry
}
