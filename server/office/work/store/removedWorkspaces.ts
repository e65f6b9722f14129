import { required, type StoreParts } from './changes.ts'

/** Workspaces are known by their place, in which a later one has nothing to do with the works of the one before. */
export interface RemovedWorkspaces {
  noteRemovedWorkspace(projectName: string): void
  /** People have renamed its folder. Its key has followed, as everywhere, but not the folder's mere name. */
  followFolderName(projectName: string, name: string): void
}

/** Of a row of `cw_works`: whether the workspace in which it was done is still there. */
export const IS_IN_PLACE = `NOT EXISTS (
  SELECT 1 FROM cw_removed_workspaces AS removed
  WHERE removed.project_name = cw_works.target_project_name AND removed.removed_at >= cw_works.created_at
)`

export const createRemovedWorkspaces = ({ prepare, now }: StoreParts): RemovedWorkspaces => ({
  noteRemovedWorkspace(projectName) {
    prepare('INSERT OR REPLACE INTO cw_removed_workspaces (project_name, removed_at) VALUES (?, ?)').run(
      required('projectName', projectName),
      now(),
    )
  },

  followFolderName(projectName, name) {
    const ofWorkspace = 'work_id IN (SELECT work_id FROM cw_works WHERE target_project_name = @projectName)'
    for (const change of [
      'cw_attempts SET run_workspace_id = @name WHERE TRUE',
      `cw_session_bindings SET workspace_id = @name WHERE role = 'execution'`,
      'cw_works SET run_workspace_id = @name WHERE run_workspace_id IS NOT NULL',
      'cw_works SET target_workspace_id = @name WHERE TRUE',
    ]) {
      prepare(`UPDATE ${change} AND ${ofWorkspace}`).run({ projectName, name })
    }
  },
})
