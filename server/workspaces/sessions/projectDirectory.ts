/*
 * Finds the folder for a workspace key through the catalogue and remembers it for later calls.
 * Whoever changes workspaces has to clear the memory, or the former folder keeps being returned.
 */
import type { Environment } from '../../base/environment.ts'
import { refusal } from './errors.ts'

const MAX_KNOWN = 1000

export interface ProjectDirectoryNeeds {
  catalogue: { resolveProjectFullPath(projectName: string): Promise<string | null> }
}

export interface ProjectDirectory {
  /** The folder that a workspace key stands for; fails when it stands for none. */
  extractProjectDirectory(projectName: string, userId?: unknown): Promise<string>
  /** After workspaces came, went or moved. */
  clearProjectDirectoryCache(): void
}

export function createProjectDirectory(env: Environment, needs: ProjectDirectoryNeeds): ProjectDirectory {
  const known = new Map<string, string>()
  return {
    clearProjectDirectoryCache: () => known.clear(),
    async extractProjectDirectory(projectName) {
      const folder = known.get(projectName) ?? (await needs.catalogue.resolveProjectFullPath(projectName))
      // Thrown before anything is remembered, so an unknown key is looked up again next time.
      if (folder === null) throw refusal('PROJECT_FOLDER_UNKNOWN')
      // Emptied whole, before the folder is added, so the map holds 1000 entries at most.
      if (known.size >= MAX_KNOWN) {
        known.clear()
        env.log.info('🧹 Cleared projectDirectoryCache due to size limit')
      }
      known.set(projectName, folder)
      return folder
    },
  }
}
