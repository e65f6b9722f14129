import { required, type StoreParts } from './changes.ts'

/** Workspaces are known by their place, in which a later one has nothing to do with the works of the one before. */
export interface RemovedWorkspaces {
  noteRemovedWorkspace(projectName: string): void
  /** People have renamed its folder. Its key has followed, as everywhere, but not the folder's mere name. */
  followFolderName(projectName: string, name: string): void
}

/** Of a row of `cw_works`: whether the workspace in which it was done is still there. Another one may have its name. */
export const IS_IN_PLACE = 'work_id NOT IN (SELECT work_id FROM cw_works_out_of_place)'

export const createRemovedWorkspaces = ({ prepare }: StoreParts): RemovedWorkspaces => ({
  noteRemovedWorkspace(projectName) {
    prepare(`
      INSERT OR IGNORE INTO cw_works_out_of_place SELECT work_id FROM cw_works WHERE target_project_name = ?
    `).run(required('projectName', projectName))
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
