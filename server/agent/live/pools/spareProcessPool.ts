import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { SpareProcess } from '../agentSdk.ts'
import { diffFingerprints, type Fingerprint } from '../fingerprint.ts'
import { readAvailableMemoryMb } from './availableMemory.ts'

export const SPARE_DEFAULTS = {
  /** Waiting or being prepared, in the whole server. */
  maxEntries: 1,
  maxPerUser: 1,
  /** How long a process waits for a conversation. */
  idleTtlMs: 60_000,
  /** What a waiting process takes. */
  spareEstimateMb: 260,
  /** What has to stay free for the sessions at work and the server. */
  headroomMb: 512,
  /** So many failures in a row end the attempts. */
  breakerThreshold: 3,
}

export interface SpareSettings extends Partial<typeof SPARE_DEFAULTS> {
  readMemoryMb?: () => number | null
  now?: () => number
}

const OUTCOMES = { prepared: 0, claimed: 0, expired: 0, exited: 0, mismatched: 0, rejected: 0 }

interface SpareStatistics extends Readonly<typeof OUTCOMES> {
  failures: number
  consecutiveFailures: number
  size: number
  preparing: number
  breaker: OpenBreaker | null
}

/** Whether a process waits now, and why it doesn't. */
export interface SpareResult {
  prepared: boolean
  reason: string | null
  availableMb?: number
  requiredMb?: number
}

/**
 * Agent processes that were started before their conversations began. Only a shortcut: every reason to have none
 * sends the caller to the normal start, and nothing here ever throws.
 */
export interface SpareProcessPool<Prepared extends PreparedSpare = PreparedSpare> {
  readonly size: number
  readonly breakerOpen: boolean
  canPrepare(owner: SpareOwner): Omit<SpareResult, 'prepared'> & { ok: boolean }
  prepare(
    owner: SpareOwner,
    create: () => Promise<Partial<Prepared>>,
  ): Promise<SpareResult & { entry?: ParkedSpare<Prepared> }>
  /** Hands out a process at most once. From then on it is the caller's, who also ends it. */
  take(
    owner: SpareOwner,
    fingerprint: Fingerprint,
  ): { entry: ParkedSpare<Prepared>; reason: null } | { entry: null; reason: string }
  /** After a change of what a user's processes were started with. Answers how many were waiting. */
  discardForUser(userId: SpareOwner['userId'], reason?: string): number
  recordSuccess(): void
  /** For a process in an unclear state. A claim that was refused before anything happened is only noted. */
  recordFailure(kind: string, error?: unknown): void
  noteRejected(): void
  /** Ends every process, and one that is still being prepared as soon as it is ready; for good. */
  closeAll(reason?: string): void
  stats(): SpareStatistics
}

export function createSpareProcessPool<Prepared extends PreparedSpare = PreparedSpare>(
  log: Log,
  { readMemoryMb = readAvailableMemoryMb, now = Date.now, ...given }: SpareSettings = {},
): SpareProcessPool<Prepared> {
  const limits = { ...SPARE_DEFAULTS, ...given }
  const idleTtlMs = Math.max(1000, limits.idleTtlMs || SPARE_DEFAULTS.idleTtlMs)
  const requiredMb = limits.spareEstimateMb + limits.headroomMb
  const entries = new Map<string, ParkedSpare<Prepared>>()
  /** By key; one that was discarded meanwhile must not be parked. */
  const preparing = new Map<string, { userId: string; discarded: string | null }>()
  const breaker = new FailureBreaker(log, limits.breakerThreshold, now)
  const counts = { ...OUTCOMES }
  let closed: string | null = null

  const parkedFor = (userId: string) => [...entries.values()].filter((entry) => entry.userId === userId)

  function removeEntry(entry: ParkedSpare<Prepared>, reason: string, { close = true } = {}): boolean {
    if (!entries.delete(entry.id)) return false
    clearTimeout(entry.timer)
    if (close) closeQuietly(entry)
    const { userId, workspaceId, createdAt } = entry
    log.info('[SparePool] removed', { reason, userId, workspaceId, ageMs: now() - createdAt })
    return true
  }

  function discard(reason: string, isMeant: (spare: { userId: string }) => boolean = () => true): number {
    for (const preparation of preparing.values()) if (isMeant(preparation)) preparation.discarded ??= reason
    return [...entries.values()].filter((entry) => isMeant(entry) && removeEntry(entry, reason)).length
  }

  /** Everything may have changed while the process started. */
  function refuseReady(prepared: Partial<Prepared>, userId: string): string | null {
    if (!prepared.spare || !prepared.fingerprint) return 'prewarm_incomplete'
    if (breaker.open) return 'breaker_open'
    if (entries.size >= limits.maxEntries) return 'pool_full'
    return parkedFor(userId).length >= limits.maxPerUser ? 'user_limit' : null
  }

  function park(prepared: Prepared, owner: ReturnType<typeof describeOwner>): ParkedSpare<Prepared> {
    const expire = () => {
      if (removeEntry(entry, 'idle_ttl')) counts.expired++
    }
    const exited = () => {
      if (removeEntry(entry, 'spare_exited', { close: false })) counts.exited++
    }
    counts.prepared++
    const entry: ParkedSpare<Prepared> = {
      ...prepared,
      ...owner,
      id: `spare-${counts.prepared}`,
      createdAt: now(),
      timer: setTimeout(expire, idleTtlMs).unref(),
    }
    entries.set(entry.id, entry)
    entry.spare.exited.then(exited, exited)
    const { userId, workspaceId } = owner
    log.info('[SparePool] ready', { userId, workspaceId, size: entries.size })
    return entry
  }

  const pool: SpareProcessPool<Prepared> = {
    get size() {
      return entries.size
    },
    get breakerOpen() {
      return breaker.open !== null
    },

    canPrepare(owner) {
      const { key, userId } = describeOwner(owner)
      const refuse = (reason: string) => ({ ok: false, reason })
      if (closed !== null) return refuse(closed)
      if (breaker.open) return refuse(`breaker_open:${breaker.open.reason}`)
      if (preparing.has(key)) return refuse('already_preparing')
      if (parkedFor(userId).some((entry) => entry.key === key)) return refuse('already_ready')
      if (entries.size + preparing.size >= limits.maxEntries) return refuse('pool_full')
      if (parkedFor(userId).length >= limits.maxPerUser) return refuse('user_limit')
      const availableMb = readMemoryMb()
      if (availableMb === null) return refuse('memory_unknown')
      if (availableMb >= requiredMb) return { ok: true, reason: null, availableMb }
      // Tells a small machine from a wrong reading.
      log.info('[SparePool] too little memory', { availableMb, requiredMb })
      return { ...refuse('insufficient_memory'), availableMb, requiredMb }
    },

    async prepare(given, create) {
      const { ok, ...refusal } = pool.canPrepare(given)
      if (!ok) return { prepared: false, ...refusal }
      const owner = describeOwner(given)
      const preparation = { userId: owner.userId, discarded: null }
      preparing.set(owner.key, preparation)
      let prepared: Partial<Prepared>
      try {
        prepared = await create()
      } catch (error) {
        if (preparation.discarded) return { prepared: false, reason: preparation.discarded }
        pool.recordFailure('prewarm_failed', error)
        return { prepared: false, reason: 'prewarm_failed' }
      } finally {
        preparing.delete(owner.key)
      }
      const reason = preparation.discarded ?? refuseReady(prepared, owner.userId)
      if (reason === null) return { prepared: true, reason, entry: park(prepared as Prepared, owner) }
      closeQuietly(prepared)
      return { prepared: false, reason }
    },

    take(owner, fingerprint) {
      const { key, userId } = describeOwner(owner)
      const entry = parkedFor(userId).find((parked) => parked.key === key)
      if (!entry) return { entry: null, reason: entries.size > 0 ? 'no_matching_spare' : 'no_spare' }
      const dimension = diffFingerprints(entry.fingerprint, fingerprint)
      if (dimension === null) {
        counts.claimed++
        removeEntry(entry, 'claimed', { close: false })
        return { entry, reason: null }
      }
      const reason = `fingerprint_mismatch:${dimension}`
      counts.mismatched++
      removeEntry(entry, reason)
      return { entry: null, reason }
    },

    discardForUser(id, reason = 'identity_changed') {
      const wanted = String(id ?? '')
      return discard(reason, ({ userId }) => userId === wanted)
    },
    closeAll(reason = 'shutdown') {
      closed ??= reason
      discard(reason)
    },

    recordSuccess() {
      breaker.consecutiveFailures = 0
    },
    recordFailure(kind, error) {
      if (breaker.recordFailure(kind, error)) {
        for (const entry of [...entries.values()]) removeEntry(entry, 'breaker_open')
      }
    },
    noteRejected() {
      counts.rejected++
    },

    stats: () => ({
      ...counts,
      failures: breaker.failures,
      consecutiveFailures: breaker.consecutiveFailures,
      size: entries.size,
      preparing: preparing.size,
      breaker: breaker.open && { ...breaker.open },
    }),
  }
  return pool
}

/** Whose conversation a process may serve. */
export interface SpareOwner {
  userId?: string | number | null
  workspaceId?: string | null
  employeeKey?: string | null
}

/** A process that is ready, and whatever its claim will need. */
export interface PreparedSpare {
  spare: Pick<SpareProcess, 'close' | 'exited'>
  fingerprint: Fingerprint
}

interface Parking extends Record<keyof SpareOwner, string> {
  id: string
  key: string
  createdAt: number
  timer: NodeJS.Timeout
}

export type ParkedSpare<Prepared extends PreparedSpare> = Prepared & Parking

export function describeOwner(owner: SpareOwner) {
  const userId = String(owner.userId ?? '')
  const workspaceId = String(owner.workspaceId ?? '')
  const employeeKey = String(owner.employeeKey ?? '')
  return { userId, workspaceId, employeeKey, key: [userId, workspaceId, employeeKey].join('\0') }
}

export function closeQuietly({ spare }: Partial<PreparedSpare>): void {
  try {
    spare?.close()
  } catch {
    // It has ended by itself.
  }
}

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
