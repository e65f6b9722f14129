import { type RunDatabase, toNumber, toText } from './runDatabase.ts'

interface SdkSessionCost {
  userId: string | number | null | undefined
  workspaceId: string | null | undefined
  sessionId: string | null | undefined
  runId: string | null | undefined
  /** What the engine's whole session has cost so far. */
  totalCostUsd: number | null | undefined
  isNewSession?: boolean | undefined
}

interface Baseline {
  run_id: string
  total_cost_usd: number
  run_base_cost_usd: number | null
}

/**
 * The engine reports what its session has cost in all, over many runs. What was reported last before a run
 * is kept on disk, so that the run's own share is known after a restart too.
 */
export function createRecordSdkSessionCost({ prepare, transaction, attempt }: RunDatabase) {
  return (cost: SdkSessionCost): number | null => {
    const total = toNumber(cost.totalCostUsd)
    const scope = [cost.userId, cost.workspaceId, cost.sessionId].map(toText)
    if (total === null || total < 0 || !cost.runId || scope.some((id) => !id)) return null
    const book = () =>
      transaction(() => {
        const baseline = prepare<Baseline>(
          `SELECT run_id, total_cost_usd, run_base_cost_usd FROM sdk_session_costs
           WHERE user_id = ? AND workspace_id = ? AND session_id = ?`,
        ).get(...scope)
        // A start that failed reports 0: what this run costs is unknown, and the next one still counts right.
        if (baseline && total < baseline.total_cost_usd) return null
        const base = baseOf(baseline, cost)
        prepare(
          `INSERT INTO sdk_session_costs
             (user_id, workspace_id, session_id, run_id, total_cost_usd, run_base_cost_usd)
           VALUES (?, ?, ?, ?, ?, ?)
           ON CONFLICT (user_id, workspace_id, session_id) DO UPDATE SET run_id = excluded.run_id,
             total_cost_usd = excluded.total_cost_usd, run_base_cost_usd = excluded.run_base_cost_usd`,
        ).run(...scope, cost.runId, total, base)
        return base === null ? null : Math.max(0, total - base)
      })
    return attempt('session cost', null, book, cost.runId)
  }
}

/** What the session had cost when the run began; unknown for a session that began before we looked. */
function baseOf(baseline: Baseline | undefined, { runId, isNewSession }: SdkSessionCost): number | null {
  if (!baseline) return isNewSession ? 0 : null
  return baseline.run_id === runId ? baseline.run_base_cost_usd : baseline.total_cost_usd
}
