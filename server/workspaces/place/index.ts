import { databasesElsewhere } from '../../base/data/databasesElsewhere.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isInPlace, isNew, writePlace } from './manifest.ts'
import { createRenamedFolders, type RenamedFolders } from './renamedFolders.ts'

export type { Renamed } from './renamedFolders.ts'

/**
 * Workspaces are known by where they lie, and all kinds of state names them so. In a data folder that was copied or
 * moved it would name the old place, and nobody would find it any more.
 */
export interface Place extends RenamedFolders {
  /**
   * Brings all that is stored in line with where the data folder is now. Runs before any database is opened; without a
   * change of place it reads one small file. What a kill has cut off, or what fails, the next start goes on with.
   */
  settle(): Promise<void>
}

export function createPlace(env: Environment): Place {
  const { paths, variables, log } = env
  return {
    ...createRenamedFolders(env, filesElsewhere),

    async settle() {
      const here = paths.getAppHomeDir()
      if (await isInPlace(here)) return
      try {
        if (await isNew(here)) return await writePlace(here, here)
        const { detectWorkspaceRootDrift, repairWorkspaceRootState } = await import('./rootState.ts')
        const { drifted, staleRoots } = await detectWorkspaceRootDrift(here)
        const before = staleRoots.join(', ') || 'another place'
        if (drifted) log.info(`The data folder was at ${before} before. What is stored is brought in line…`)
        const result = await repairWorkspaceRootState({ workspaceDir: here }, filesElsewhere())
        if (!result.repaired || result.alreadyMigrated) return
        const { projectCount, textFilesChanged, databasesMigrated, conflicts } = result
        log.info(
          `It names ${here} now: ${projectCount} workspaces, ${textFilesChanged} files, ${databasesMigrated} databases`,
        )
        if (conflicts.length > 0) log.warn('These stood there already, and both are kept:', conflicts)
      } catch (error) {
        // All of it is still there, and people can go on with what was found.
        log.error(
          '❌ Not everything could be brought in line with the new place of the data folder, so that conversations and ' +
            'results may be missing. The next start tries again:',
          messageOf(error),
        )
      }
    },
  }

  /** With those that the assistant keeps beside its databases. */
  function filesElsewhere(): string[] {
    const { MIVO_REGISTRY_PATH = '', MIVO_AUDIT_LOG_PATH = '', MIVO_PLAYBOOKS_DIR } = variables
    const playbookStates = MIVO_PLAYBOOKS_DIR ? paths.getLocalPlaybooksStateDir() : ''
    const ofAssistant = [MIVO_REGISTRY_PATH, MIVO_AUDIT_LOG_PATH, playbookStates]
    const files = [...databasesElsewhere(variables), ...ofAssistant]
    return files.filter((path) => path !== '' && !path.endsWith('-wal'))
  }
}
