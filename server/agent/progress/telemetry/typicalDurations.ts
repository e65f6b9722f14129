/*
 * Estimates how long a run will take from the newest successful runs of the same kind. A skill
 * decides alone when one is given; otherwise the employee's runs with the same trigger and no
 * skill are used. The durations are sorted for their quartiles, and a failed read gives null like
 * too few samples do.
 */
import { type RunDatabase, toWholeNumber } from './runDatabase.ts'

export interface TypicalDuration {
  /** What the earlier runs have in common with the one that is asked about. */
  tier: 'skill' | 'routine' | 'employee'
  samples: number
  p25Ms: number
  p50Ms: number
  p75Ms: number
}

const TYPICAL_DURATION_MIN_SAMPLES = 3

/** How long runs of a skill take, or an employee's runs without one; null when too few are known. */
export function createGetTypicalDuration({ prepare, attempt }: RunDatabase) {
  return ({
    skillId,
    employeeId,
    triggerType,
    limit,
  }: {
    skillId?: string | null | undefined
    employeeId?: string | null | undefined
    triggerType?: string | null | undefined
    limit?: number | null | undefined
  }): TypicalDuration | null => {
    if (!skillId && !employeeId) return null
    const trigger = triggerType || 'interactive'
    return attempt('typical duration', null, () => {
      // Only fixed text is put into the statement; the values are bound, and their number must
      // match the clause chosen. The limit is at least 3, since a smaller one would always end in
      // null.
      const durations = prepare<{ duration: number }>(
        `SELECT duration_ms AS duration FROM agent_runs
         WHERE ${skillId ? 'skill_id = ?' : 'employee_id = ? AND trigger_type = ? AND skill_id IS NULL'}
           AND is_error = 0 AND duration_ms >= 0
         ORDER BY completed_at DESC LIMIT ?`,
      )
        .all(
          ...(skillId ? [skillId] : [employeeId, trigger]),
          Math.max(TYPICAL_DURATION_MIN_SAMPLES, toWholeNumber(limit) ?? 30),
        )
        .map((run) => run.duration)
      if (durations.length < TYPICAL_DURATION_MIN_SAMPLES) return null
      const tier = skillId ? 'skill' : trigger === 'routine' ? 'routine' : 'employee'
      return { tier, samples: durations.length, ...percentileRange(durations) }
    })
  }
}

function percentileRange(durations: readonly number[]) {
  const sorted = [...durations].sort((a, b) => a - b)
  // Picks a measured value instead of interpolating: with 10, 20, 30 and 40, the share 0.5 gives
  // position 1.5, rounded to 2, so 30.
  const at = (share: number) => sorted[Math.round((sorted.length - 1) * share)]!
  return { p25Ms: at(0.25), p50Ms: at(0.5), p75Ms: at(0.75) }
}
