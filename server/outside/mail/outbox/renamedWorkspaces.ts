import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import type { Routines } from '../../../office/routines/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { OutboxStore } from './outboxStore.ts'

export interface RenamedWorkspacesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  routines: Pick<Routines, 'hasRun'>
}

/**
 * A folder that people rename brings its runs along, by which it is known again: their mails are those of the workspace
 * that it is now. Answers what a start does for whatever got another name meanwhile.
 */
export function createFollowRenamedWorkspaces(
  { arrivals }: Pick<Environment, 'arrivals'>,
  { catalogue, routines }: RenamedWorkspacesNeeds,
  store: OutboxStore,
): () => Promise<void> {
  /** Where the folder around it is gone, too, the disk may only be away. */
  const hasLeft = (folder: string) => !existsSync(folder) && existsSync(dirname(folder))
  const listLost = () => store.listRunFolders().filter(({ folder }) => hasLeft(folder))

  function follow(workspaceId: string, workspacePath: string): void {
    for (const { folder, runId } of listLost()) {
      if (routines.hasRun(workspacePath, runId)) store.moveWorkspace(folder, { workspaceId, workspacePath })
    }
  }
  arrivals.workspace.add(({ projectName, folder }) => follow(projectName, folder))

  return async () => {
    if (listLost().length === 0) return
    for (const { name, fullPath } of await catalogue.listProjectsMetadata()) follow(name, fullPath)
  }
}
