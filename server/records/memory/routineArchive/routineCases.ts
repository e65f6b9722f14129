import { randomBytes } from 'node:crypto'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Scope } from '../experiences/experienceVersions.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'

/**
 * Under which name the memory service knows a routine: the same for ever, whatever the routine is called and wherever
 * its workspace moves. It says nothing of the workspace, and a new one in its place gets another.
 */
export type CaseNameOf = (scope: Scope) => string

export function createCaseNameOf({ prepare }: GovernanceDatabase): CaseNameOf {
  return ({ workspaceId, routineId }) => {
    const known = prepare<{ name: string }>(
      'SELECT name FROM routine_cases WHERE workspace_id = ? AND routine_id = ?',
    ).get(workspaceId, routineId)
    if (known) return known.name
    const name = `routine_${randomBytes(12).toString('hex')}`
    insertRow(prepare, 'routine_cases', { workspace_id: workspaceId, routine_id: routineId, name })
    return name
  }
}
