import { fieldsOf } from '../fieldsOf.ts'

/**
 * What one run has cost in US dollars, from the agent's result. The engine's own figure adds up over the
 * whole session; where the run's share has been worked out, it counts, even when it came out as unknown.
 */
export function getSdkRunCost(result: unknown): number | null {
  const fields = fieldsOf(result)
  const cost = 'run_cost_usd' in fields ? fields.run_cost_usd : (fields.total_cost_usd ?? fields.totalCostUsd)
  return typeof cost === 'number' ? cost : null
}
