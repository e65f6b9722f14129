import { AppError } from '../../../base/errors.ts'
import type { Catalogue, Workspace } from '../../../workspaces/catalogue/index.ts'

export interface FindWorkspaceNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata' | 'resolveWorkspacePath'>
}

/** The workspace whose folder has this name. Fails for any other name; nothing is made. */
export type FindWorkspace = (workspaceId: unknown) => Promise<Workspace>

export function createFindWorkspace({ catalogue }: FindWorkspaceNeeds): FindWorkspace {
  return async (workspaceId) => {
    const usual = catalogue.resolveWorkspacePath(workspaceId)
    const named = (await catalogue.listProjectsMetadata()).filter(({ id }) => id === workspaceId)
    // Elsewhere there may be another one of the same name.
    const found = named.find(({ fullPath }) => fullPath === usual) ?? named[0]
    if (found) return found
    throw new AppError('WORKSPACE_NOT_FOUND', 'Workspace not found', { statusCode: 404 })
  }
}
