/*
 * Turns optional filters into a WHERE clause and the values for its placeholders. Both come from
 * the same filtered list, so their order matches; a caller that adds placeholders of its own has
 * to append their values after these.
 */
import { toText, toWholeNumber } from './storedValues.ts'

/** Which runs are meant; what isn't given doesn't narrow. Both bounds are of the time of completion. */
export interface RunFilters {
  employeeId?: string | null | undefined
  workspaceId?: string | null | undefined
  /** The workspace key. */
  projectName?: string | null | undefined
  userId?: string | number | null | undefined
  from?: number | null | undefined
  to?: number | null | undefined
}

export function buildFilters(filters: RunFilters): { where: string; values: (string | number)[] } {
  const conditions: [sql: string, value: string | number | null][] = [
    ['employee_id = ?', toText(filters.employeeId)],
    ['workspace_id = ?', toText(filters.workspaceId)],
    ['project_name = ?', toText(filters.projectName)],
    ['user_id = ?', toText(filters.userId)],
    ['completed_at >= ?', toWholeNumber(filters.from)],
    ['completed_at <= ?', toWholeNumber(filters.to)],
  ]
  // Empty text counts as not given, but a bound of 0 stays. With userId 7 and from 0 the clause is
  // "WHERE user_id = ? AND completed_at >= ?" and the values are "7" and 0.
  const given = conditions.filter((condition): condition is [string, string | number] => {
    return condition[1] !== null && condition[1] !== ''
  })
  return {
    where: given.length === 0 ? '' : `WHERE ${given.map(([sql]) => sql).join(' AND ')}`,
    values: given.map(([, value]) => value),
  }
}
