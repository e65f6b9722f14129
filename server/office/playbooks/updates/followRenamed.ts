import { basename, dirname } from 'node:path'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Employees } from '../../employees/index.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'

interface Parts {
  states: Pick<PlaybookStates, 'changeState' | 'loadState'>
  markers: Pick<WorkspaceMarkers, 'readPlaybookMarker'>
}

export interface FollowRenamedNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  employees: Pick<Employees, 'moveStaff'>
}

/**
 * People rename folders: a workspace that isn't where its playbook has made it is known by the marker in it, and keeps
 * those who work there.
 */
export function createFollowRenamed(
  { catalogue, employees }: FollowRenamedNeeds,
  { states, markers }: Parts,
) {
  return async (playbookId: string): Promise<void> => {
    const lost = new Set<string>()
    const { workspaces: known } = await states.loadState(playbookId)
    for (const [slug, mapping] of Object.entries(known)) {
      const { lifecycle, projectId, workspacePath } = mapping
      // The path may have followed already, as everywhere, but not the folder's mere name.
      const isRenamed = projectId !== basename(workspacePath) || (await hasLeft(workspacePath))
      if (lifecycle !== 'deleted' && isRenamed) lost.add(slug)
    }
    if (lost.size === 0) return
    for (const { fullPath, name, id } of await catalogue.listProjectsMetadata('default')) {
      const marker = await markers.readPlaybookMarker(fullPath)
      const slug = marker?.playbookId === playbookId && marker.workspaceSlug
      if (!slug || !lost.delete(slug)) continue
      const place = {
        workspacePath: fullPath,
        projectName: name,
        projectId: id,
        lifecycle: 'active' as const,
      }
      await employees.moveStaff(known[slug]!.projectName, name)
      await states.changeState(playbookId, ({ workspaces }) => Object.assign(workspaces[slug]!, place), {
        isAboutPlaybook: false,
      })
    }
  }
}

/** Where the folder around it is gone, too, the disk may only be away. */
export const hasLeft = async (folder: string) => !(await pathExists(folder)) && pathExists(dirname(folder))
