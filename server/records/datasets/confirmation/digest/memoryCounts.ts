/*
 * Counts what is remembered of the user, by type, and reports a failure as a reason instead of
 * throwing. The reader first asks whether memory is switched on, then lists the entries under a
 * time limit, and then sorts each entry by its normalised URI. Callers tell a failed read from
 * memory that is switched off by comparing the reason with the two constants.
 */
import type { MEMORY_TYPE_LABELS } from '../../../../../contracts/memory/memoryEntries.ts'
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'

export type GovernedMemoryType = keyof typeof MEMORY_TYPE_LABELS

export interface MemoryCountsNeeds {
  memory: {
    resolveMemoryGovernanceState():
      | {
          ok: true
          services: {
            browseService: {
              listMemoryEntries(filter: object): Promise<{ uri: string; modTime?: string | null }[]>
            }
          }
        }
      | { ok: false; reason: string }
    getActiveSuppressedUriSet(): ReadonlySet<string>
    normalizeMemoryUri(uri: string): string
    governedMemoryType(normalizedUri: string): GovernedMemoryType | null
  }
}

/** How much is remembered of the user. What the user has stopped counts apart. */
export type MemoryCounts =
  | {
      available: true
      byType: Record<GovernedMemoryType, number>
      newInPeriod: number
      suppressed: number
    }
  | { available: false; reason: string }

export type MemoryReader = (request: {
  fromMs: number
  toMs: number
  timeoutMs: number
}) => Promise<MemoryCounts>

/** Reasons for which memory can't be told of now. Any other one says that it is switched off. */
export const MEMORY_TIMEOUT = 'timeout'
export const MEMORY_READ_FAILED = 'read_failed'

export const createMemoryReader =
  (needs: MemoryCountsNeeds, log: Log): MemoryReader =>
  async ({ fromMs, toMs, timeoutMs }) => {
    // The synchronous calls are inside the try too, so a failure in any of these steps resolves to
    // an unavailable result. The digest builder starts this read early and awaits it last, which
    // relies on that.
    try {
      const state = needs.memory.resolveMemoryGovernanceState()
      if (!state.ok) return { available: false, reason: state.reason }
      const entries = await withTimeout(state.services.browseService.listMemoryEntries({}), timeoutMs, {
        code: MEMORY_TIMEOUT,
      })
      const stopped = needs.memory.getActiveSuppressedUriSet()
      const byType = { profile: 0, preferences: 0, entities: 0, events: 0 }
      let newInPeriod = 0
      let suppressed = 0
      for (const { uri: given, modTime } of entries) {
        // Normalise before both checks: the type and the suppressed set are looked up by the
        // normalised form.
        const uri = needs.memory.normalizeMemoryUri(given)
        const type = needs.memory.governedMemoryType(uri)
        // An entry of no governed type is counted nowhere, not even among the suppressed.
        if (!type) continue
        if (stopped.has(uri)) {
          suppressed++
          continue
        }
        byType[type]++
        // A missing or unreadable modTime parses to NaN, and both comparisons below are then
        // false: the entry counts in its type but not as new. The period includes fromMs and
        // excludes toMs, so adjoining periods don't count an entry twice.
        const changedAt = Date.parse(modTime ?? '')
        if (changedAt >= fromMs && changedAt < toMs) newInPeriod++
      }
      return { available: true, byType, newInPeriod, suppressed }
    } catch (error) {
      log.warn('[OrgOutputDigest] memory not readable:', messageOf(error))
      return {
        available: false,
        reason: codeOf(error) === MEMORY_TIMEOUT ? MEMORY_TIMEOUT : MEMORY_READ_FAILED,
      }
    }
  }
