/*
 * Deletes a file, a folder or a whole batch of items in a workspace. Each route finds its items,
 * refuses what may not go and hands the removal to changeProtected, which supplies a test for
 * whether an item has been saved since its protection point. A removal answers false when such a
 * save got in between. What did go is then reported to the file identities and the cached file
 * tree is dropped. The single routes stop at the first error, while the batch notes errors item by
 * item.
 */
import { lstat, rmdir } from 'node:fs/promises'
import type { FastifyPluginAsync } from 'fastify'
import { messageOf } from '../../base/errors.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import type { IsUntouched } from '../../base/files/rememberFiles.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { inPageWords, refusal, tellingDiskErrors } from './errors.ts'
import type { FileIdentities } from './fileIdentities.ts'
import {
  assertHeldByWorkspace,
  type FindItem,
  type FindItemNeeds,
  findItemIn,
  type ItemPlace,
} from './findItem.ts'
import type { ChangeProtected } from './protectionPoints.ts'
import { removeUntouched, removeUntouchedFile } from './removeUntouched.ts'
import { bodyOf, callerOf, type OfProject, PROJECT_PATH } from './routeRequest.ts'
import type { FileTreeScans } from './tree/fileTreeScans.ts'

interface Parts
  extends Pick<FileIdentities, 'trackDeletedItems'>,
    Pick<FileTreeScans, 'clearProjectFileCache'> {
  findItem: FindItem
  changeProtected: ChangeProtected
}

export type DeletionNeeds = FindItemNeeds & { catalogue: Pick<Catalogue, 'holdsWorkspace'> }

/**
 * One element of the list that trackDeletedItems takes as its third argument.
 */
type DeletedItem = Parameters<FileIdentities['trackDeletedItems']>[2][number]
/**
 * The path is whatever the client sent, perhaps no string at all, and goes back unchanged so that
 * the page can match it.
 */
type BatchResult = { path: unknown; success: true } | { path: unknown; success: false; error: string }

/** A link is removed as a link; what it leads to stays. */
export function createDeletionRoutes(
  needs: DeletionNeeds,
  { findItem, changeProtected, trackDeletedItems, clearProjectFileCache }: Parts,
): FastifyPluginAsync {
  /** Its routines, runs and skills are in no protection point of this one. */
  async function assertHoldsNoWorkspace(folder: string): Promise<void> {
    if (await needs.catalogue.holdsWorkspace(folder)) throw refusal('WORKSPACE_WITHIN')
  }

  /** Null when somebody has saved there since. */
  async function deleteBatchItem(
    workspacePath: string,
    itemPath: unknown,
    isUntouched: IsUntouched,
  ): Promise<DeletedItem | null> {
    const item = await findItemIn(workspacePath, itemPath)
    if (item.path === item.root) throw refusal('WORKSPACE_ITSELF')
    await assertHeldByWorkspace(item)
    // The batch route has no words for disk errors, so a missing item gets its message here.
    const status = await lstat(item.path).catch((cause) => {
      throw refusal('FILE_NOT_FOUND', cause)
    })
    if (status.isDirectory()) await assertHoldsNoWorkspace(item.path)
    const isGone = await removeUntouched(item.path, isUntouched)
    // The status was read before the removal; now there is nothing left to ask. A link to a folder
    // counts as no directory.
    return isGone ? { absolutePath: item.path, isDirectory: status.isDirectory() } : null
  }

  return async (app) => {
    app.delete<OfProject>(
      `${PROJECT_PATH}/file`,
      tellingDiskErrors({ ENOENT: 'FILE_NOT_FOUND' }),
      async (request) => {
        const { projectName, userId, actor } = callerOf(request)
        const item = await findItem(projectName, userId, bodyOf(request).filePath)
        // lstat doesn't follow links, so a link to a folder passes and can be deleted here.
        if ((await lstat(item.path)).isDirectory()) throw refusal('FOLDER_IN_PLACE_OF_FILE')
        await assertHeldByWorkspace(item)
        const snapshot = await changeProtected(
          { projectName, actor, reason: 'auto pre-delete file', items: [item] },
          (isUntouched) => removeUntouchedFile(item.path, isUntouched),
        )
        trackDeletedItems(projectName, userId, [{ absolutePath: item.path, isDirectory: false }])
        clearProjectFileCache(projectName)
        return { success: true, path: item.path, message: 'File deleted successfully', snapshot }
      },
    )

    app.delete<OfProject>(
      `${PROJECT_PATH}/directory`,
      tellingDiskErrors({ ENOENT: 'FOLDER_NOT_FOUND', ENOTEMPTY: 'FOLDER_NOT_EMPTY' }),
      async (request) => {
        const { projectName, userId, actor } = callerOf(request)
        const { dirPath, recursive } = bodyOf(request)
        const item = await findItem(projectName, userId, dirPath)
        if (item.path === item.root) throw refusal('WORKSPACE_ITSELF')
        if (!(await lstat(item.path)).isDirectory()) throw refusal('NOT_A_FOLDER')
        await assertHeldByWorkspace(item)
        // Asked even when the removal isn't recursive, and before a protection point is made.
        await assertHoldsNoWorkspace(item.path)
        const snapshot = await changeProtected(
          { projectName, actor, reason: 'auto pre-delete directory', items: [item] },
          async (isUntouched) => {
            // Only the boolean true counts, not the string 'true'. Otherwise rmdir removes nothing
            // but an empty folder, and its ENOTEMPTY becomes FOLDER_NOT_EMPTY.
            if (recursive === true) return removeUntouched(item.path, isUntouched)
            await rmdir(item.path)
            return true
          },
        ).finally(() => {
          // A removal that failed may have come half way.
          clearProjectFileCache(projectName)
        })
        // Reached only when the whole folder is gone; after a failure the cache is dropped but no
        // deletion is reported.
        trackDeletedItems(projectName, userId, [{ absolutePath: item.path, isDirectory: true }])
        return { success: true, path: item.path, message: 'Directory deleted successfully', snapshot }
      },
    )

    app.delete<OfProject>(`${PROJECT_PATH}/files/batch`, async (request) => {
      const { projectName, userId, actor } = callerOf(request)
      const { files } = bodyOf(request)
      if (!Array.isArray(files) || files.length === 0) throw refusal('FILES_REQUIRED')
      const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)

      const existing: ItemPlace[] = []
      for (const itemPath of files) {
        // Errors are swallowed because this pass only collects what needs protection. deleteRest
        // meets the same item again and reports what is wrong with it.
        const item = await findItemIn(fullPath, itemPath).catch(() => null)
        if (item && (await entryAt(item.path).catch(() => null))) existing.push(item)
      }

      // Filled by position in `files`; a hole means that the item is not settled yet.
      const results: BatchResult[] = []
      const deleted: DeletedItem[] = []
      let snapshot: object | undefined
      // Can be run repeatedly: each run deals only with the holes in `results` and remembers the
      // point it was given, so the answer carries the latest one.
      const deleteRest = async (isUntouched: IsUntouched, point?: object) => {
        snapshot = point
        for (const [at, path] of files.entries()) {
          if (results[at]) continue
          try {
            const item = await deleteBatchItem(fullPath, path, isUntouched)
            // Somebody saved there. The hole stays, so that the next run, behind a newer point,
            // tries again.
            if (!item) continue
            deleted.push(item)
            results[at] = { path, success: true }
          } catch (error) {
            results[at] = { path, success: false, error: messageOf(inPageWords(error, {})) }
          }
        }
        // Goes over `files` and not `results`, because `every` skips holes and would call an
        // unfinished batch finished.
        return files.every((_, at) => results[at])
      }
      // Nothing to protect, but the run is still needed to give each path its own error.
      if (existing.length === 0) await deleteRest(() => true)
      else {
        const protection = { projectName, actor, reason: 'auto pre-batch-delete', items: existing }
        await changeProtected(protection, deleteRest).catch((error) => {
          for (const [at, path] of files.entries()) {
            // When the protection gives up, settled items keep their results and only the holes
            // get its message. With b.txt deleted and a.txt saved over and over, just a.txt fails.
            results[at] ??= { path, success: false, error: messageOf(error) }
          }
        })
      }
      const success = results.filter((result) => result.success).length
      const failures = results.length - success
      if (success > 0) {
        trackDeletedItems(projectName, userId, deleted)
        clearProjectFileCache(projectName)
      }
      const message = `Batch delete completed: ${success} succeeded, ${failures} failed`
      const summary = { total: results.length, success, failures }
      // `success` says that the batch was worked through; failures show in the summary. An
      // undefined snapshot drops out of the JSON.
      return { success: true, results, summary, message, snapshot }
    })
  }
}
