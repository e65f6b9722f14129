import type { RunDatabase } from './runDatabase.ts'

interface PlanHashes {
  id: string
  targetHash?: string | null | undefined
  currentHash?: string | null | undefined
}

export interface ProactiveMetrics {
  wakes: number
  attempts: number
  decisions: { decision: string; count: number }[]
  failures: { failurePhase: string; count: number }[]
  /** How often a plan had to be shown again because the one before was out of date. */
  stalePlanRepreviews: number
}

/** How the assistant fares when it wakes by itself. These fail when the file does: the waker deals with it. */
export function createProactiveMetrics({ prepare, transaction }: RunDatabase) {
  return {
    /** One row a wake, brought up to date at each attempt; each phase that failed counts once. */
    recordProactiveMetric(wake: {
      wakeId: string
      /** Begins with the local epoch and a slash. */
      workKey: string
      attempts?: number | undefined
      decision?: string | null | undefined
      failurePhase?: string | null | undefined
    }): void {
      const { wakeId, workKey, attempts = 0, decision = null, failurePhase = null } = wake
      transaction(() => {
        if (failurePhase) {
          prepare('INSERT OR IGNORE INTO mivo_wake_failures (wakeId, workKey, phase) VALUES (?, ?, ?)').run(
            wakeId,
            workKey,
            failurePhase,
          )
        }
        prepare(
          `INSERT INTO mivo_wake_metrics (wakeId, workKey, attempts, decision, failurePhase, updatedAt)
           VALUES (?, ?, ?, ?, ?, ?)
           ON CONFLICT (wakeId) DO UPDATE SET attempts = excluded.attempts, decision = excluded.decision,
             failurePhase = excluded.failurePhase, updatedAt = excluded.updatedAt`,
        ).run(wakeId, workKey, attempts, decision, failurePhase, new Date().toISOString())
      })
    },

    /** Of one local epoch, or of all. */
    getProactiveMetrics({ localEpoch }: { localEpoch?: string | null | undefined } = {}): ProactiveMetrics {
      const prefix = localEpoch ? `${localEpoch}/` : ''
      const inEpoch = 'substr(workKey, 1, length(?)) = ?'
      const wakes = prepare<{ wakes: number; attempts: number }>(
        `SELECT COUNT(*) AS wakes, COALESCE(SUM(attempts), 0) AS attempts
         FROM mivo_wake_metrics WHERE ${inEpoch}`,
      ).get(prefix, prefix)!
      const decisions = prepare<ProactiveMetrics['decisions'][number]>(
        `SELECT decision, COUNT(*) AS count FROM mivo_wake_metrics
         WHERE ${inEpoch} AND decision IS NOT NULL GROUP BY decision`,
      ).all(prefix, prefix)
      const failures = prepare<ProactiveMetrics['failures'][number]>(
        `SELECT phase AS failurePhase, COUNT(*) AS count FROM mivo_wake_failures
         WHERE ${inEpoch} GROUP BY phase`,
      ).all(prefix, prefix)
      const repreviews = prepare<{ count: number }>(
        'SELECT COUNT(*) AS count FROM mivo_repreview_metrics WHERE ? IS NULL OR localEpoch = ?',
      ).get(localEpoch || null, localEpoch || null)!
      return { ...wakes, decisions, failures, stalePlanRepreviews: repreviews.count }
    },

    /** Counts a plan that another one replaced, once. */
    recordProactiveRepreview({
      previousPlan,
      plan,
      localEpoch,
    }: {
      previousPlan: PlanHashes | null | undefined
      plan: Omit<PlanHashes, 'id'>
      localEpoch: string | null | undefined
    }): void {
      if (!localEpoch || !previousPlan) return
      const isSame =
        plan.targetHash === previousPlan.targetHash && plan.currentHash === previousPlan.currentHash
      if (isSame) return
      prepare('INSERT OR IGNORE INTO mivo_repreview_metrics (previousPlanId, localEpoch) VALUES (?, ?)').run(
        previousPlan.id,
        localEpoch,
      )
    },
  }
}
