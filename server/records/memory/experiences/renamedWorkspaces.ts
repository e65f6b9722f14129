/*
 * Finds workspace names in the experience tables whose folder is gone, and moves their rows to the
 * workspace that now holds their runs. A run id serves as the link: the first listed workspace
 * that has the run is taken as the successor. Names that still resolve, and those whose run turns
 * up nowhere, keep their rows.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { scannedFolderName } from '../../../workspaces/catalogue/projectKey.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'

export interface RenamedWorkspacesNeeds {
  catalogue: Pick<Catalogue, 'resolveProjectFullPath'>
  routines: { hasRun(workspacePath: string, runId: string): boolean }
}

/**
 * Leaves what routines have learnt with them when people have renamed their folder: it has brought the runs along from
 * which that came. Never fails.
 */
export type FollowRenamedWorkspaces = (
  workspaces: readonly { projectName: string; workspacePath: string }[],
) => Promise<void>

export function createFollowRenamedWorkspaces(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: RenamedWorkspacesNeeds,
  { exists, prepare, transaction }: GovernanceDatabase,
  tables: readonly string[],
): FollowRenamedWorkspaces {
  // One run id for each name, the greatest, stands for all of its runs. Rows without a run id
  // can't be followed, so a name that has no others is not listed.
  const listTaught = () =>
    prepare<{ name: string; runId: string }>(
      `SELECT workspace_id AS name, max(source_run_id) AS runId FROM experience_versions
       WHERE workspace_id IS NOT NULL AND source_run_id IS NOT NULL GROUP BY workspace_id`,
    ).all()

  /** Also one that was archived, and is on no list. Of one that lies elsewhere only the disk may be away. */
  async function isThere(projectName: string): Promise<boolean> {
    const root = paths.getAppHomeDir()
    const folder = scannedFolderName(root, projectName)
    if (folder === null || (await pathExists(join(root, folder)))) return true
    return (await needs.catalogue.resolveProjectFullPath(projectName)) !== null
  }

  return async (workspaces) => {
    try {
      for (const { name, runId } of exists() ? listTaught() : []) {
        if (await isThere(name)) continue
        const present = workspaces.find(({ workspacePath }) => needs.routines.hasRun(workspacePath, runId))
        if (!present) continue
        // One transaction for each name: its tables move together, and a later failure leaves the
        // names already moved in place.
        transaction(() => {
          for (const table of tables) {
            // Where a moved row collides with a unique key under the new name, OR REPLACE drops
            // the row that was there and keeps the moved one.
            prepare(`UPDATE OR REPLACE ${table} SET workspace_id = ? WHERE workspace_id = ?`).run(
              present.projectName,
              name,
            )
          }
        })
      }
    } catch (error) {
      log.warn('[MemoryGovernance] Experiences stay with the former name of a workspace:', messageOf(error))
    }
  }
}
