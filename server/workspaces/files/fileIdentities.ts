import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { FindItemNeeds, ItemPlace } from './findItem.ts'
import { toRelativePath } from './itemPath.ts'

/** So many uploads are registered in one go; the rest of a longer list would be left out. */
const REGISTERED_AT_ONCE = 200

export interface FileIdentitiesNeeds extends FindItemNeeds {
  versions: {
    /** Reads only; false in an installation that has never given a file an identity. */
    hasRegisteredFiles(): boolean
    registerEditedFileIfTracked(input: {
      workspaceId: string
      workspacePath: string
      absolutePath: string
      userId: string | undefined
    }): Promise<unknown>
    followDeletedItems(input: {
      workspaceId: string
      items: { path: string; isDirectory: boolean }[]
    }): unknown
    followMovedItems(input: {
      workspaceId: string
      moves: { from: string; to: string; isDirectory: boolean }[]
    }): unknown
    reconcileRegisteredFiles(input: {
      workspaceId: string
      workspacePath: string
      relPath: string | null
      userId: string | undefined
    }): Promise<unknown>
    registerUploadedFiles(input: {
      workspaceId: string
      workspacePath: string
      relPaths: string[]
      userId: string | undefined
    }): Promise<unknown>
  }
}

/**
 * Lets files keep their identity and their versions when they are edited, moved, deleted or restored. All of
 * it happens on the side: the user's action has already succeeded, and a failure is only logged.
 */
export interface FileIdentities {
  trackEditedFile(projectName: string, userId: string | undefined, absolutePath: string): void
  trackDeletedItems(
    projectName: string,
    userId: string | undefined,
    items: { absolutePath: string; isDirectory: boolean }[],
  ): void
  /** After a rollback or a restore: of the whole workspace, or of one path in it. */
  reconcileFilesAfterRestore(projectName: string, userId?: string, relativePath?: string | null): void
  /** Done when it returns, so that the page finds the file under its new name. */
  followMovedItem(projectName: string, from: ItemPlace, to: ItemPlace, isDirectory: boolean): void
  registerUploads(
    projectName: string,
    userId: string | undefined,
    workspacePath: string,
    relativePaths: string[],
  ): void
}

export function createFileIdentities(env: Environment, needs: FileIdentitiesNeeds): FileIdentities {
  const logFailure = (error: unknown) => env.log.warn('Could not follow files:', messageOf(error))

  function inBackground(work: () => Promise<unknown>): void {
    work().catch(logFailure)
  }

  function forRegisteredFiles(
    projectName: string,
    userId: string | undefined,
    work: (workspacePath: string) => unknown,
  ): void {
    inBackground(async () => {
      if (!needs.versions.hasRegisteredFiles()) return
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
      await work(fullPath)
    })
  }

  return {
    trackEditedFile(workspaceId, userId, absolutePath) {
      forRegisteredFiles(workspaceId, userId, (workspacePath) =>
        needs.versions.registerEditedFileIfTracked({ workspaceId, workspacePath, absolutePath, userId }),
      )
    },

    trackDeletedItems(workspaceId, userId, items) {
      forRegisteredFiles(workspaceId, userId, (workspacePath) =>
        needs.versions.followDeletedItems({
          workspaceId,
          items: items.map(({ absolutePath, isDirectory }) => ({
            path: toRelativePath(workspacePath, absolutePath),
            isDirectory,
          })),
        }),
      )
    },

    reconcileFilesAfterRestore(workspaceId, userId, relPath = null) {
      forRegisteredFiles(workspaceId, userId, (workspacePath) =>
        needs.versions.reconcileRegisteredFiles({ workspaceId, workspacePath, relPath, userId }),
      )
    },

    followMovedItem(workspaceId, from, to, isDirectory) {
      try {
        const moves = [{ from: from.relativePath, to: to.relativePath, isDirectory }]
        needs.versions.followMovedItems({ workspaceId, moves })
      } catch (error) {
        logFailure(error)
      }
    },

    registerUploads(workspaceId, userId, workspacePath, relativePaths) {
      inBackground(async () => {
        for (let start = 0; start < relativePaths.length; start += REGISTERED_AT_ONCE) {
          const relPaths = relativePaths.slice(start, start + REGISTERED_AT_ONCE)
          await needs.versions.registerUploadedFiles({ workspaceId, workspacePath, relPaths, userId })
        }
      })
    },
  }
}
