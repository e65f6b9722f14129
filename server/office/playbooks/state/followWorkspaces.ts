/*
 * Points a playbook's mapping to the folder given, once that folder's marker names a playbook
 * applied here. Marker, applied ids and state are read in turn, and the first that doesn't fit
 * ends it with nothing changed.
 */
import { basename } from 'node:path'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { PlaybookStates } from './playbookStates.ts'
import type { WorkspaceMarkers } from './workspaceMarkers.ts'

/** A workspace whose folder was renamed by hand is still the playbook's: it says so itself. A copy is another one. */
export function createFollowWorkspaces({
  readPlaybookMarker,
  listAppliedIds,
  loadState,
  changeState,
}: Pick<WorkspaceMarkers, 'readPlaybookMarker'> &
  Pick<PlaybookStates, 'changeState' | 'listAppliedIds' | 'loadState'>) {
  return async ({ folder, projectName }: { folder: string; projectName: string }): Promise<void> => {
    const { playbookId, workspaceSlug } = (await readPlaybookMarker(folder)) ?? {}
    if (!playbookId || !workspaceSlug || !(await listAppliedIds()).includes(playbookId)) return
    const known = (await loadState(playbookId)).workspaces[workspaceSlug]
    // While the recorded path still exists, the folder asking is a copy, and the mapping stays
    // with the original.
    if (!known || known.workspacePath === folder || (await pathExists(known.workspacePath))) return
    const place = { workspacePath: folder, projectName, projectId: basename(folder) }
    await changeState(playbookId, ({ workspaces }) => void Object.assign(workspaces[workspaceSlug]!, place), {
      isAboutPlaybook: false,
    })
  }
}
