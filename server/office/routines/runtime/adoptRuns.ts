import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { RunRow } from '../store/runRows.ts'
import type { RunStores } from '../store/runStore.ts'
import type { RoutineWorkspace } from '../workspace.ts'

/**
 * The runs of a folder that had another name, or is a copy, are those of its workspace from now on. Of a copy's, what
 * is under way goes on where it began, and only there.
 */
export type AdoptRuns = (workspace: RoutineWorkspace) => Promise<void>

export function createAdoptRuns(
  needs: { catalogue: Pick<Catalogue, 'listProjectsMetadata'> },
  { getRunStore, hasRun, hasRunStore }: Pick<RunStores, 'getRunStore' | 'hasRun' | 'hasRunStore'>,
): AdoptRuns {
  return async ({ workspaceId, workspacePath }) => {
    if (!hasRunStore(workspacePath)) return
    const store = getRunStore(workspacePath)
    const underWay = store.listForeignRuns(workspaceId)
    if (underWay.length > 0) {
      const all = await needs.catalogue.listProjectsMetadata()
      const others = all.filter(({ fullPath }) => fullPath !== workspacePath)
      const isCopied = (run: RunRow) =>
        others.some(({ id, fullPath }) => id === run.workspace_id && hasRun(fullPath, run.id))
      for (const run of underWay) if (isCopied(run)) store.markCanceled(run.id, 'workspace-copied')
    }
    store.adoptForeignRuns(workspaceId)
  }
}
