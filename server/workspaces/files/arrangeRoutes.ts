/*
 * Registers two routes, one that makes a folder and one that gives an item a new name. Both find
 * out who is asking, check the body, prove that the target lies in the workspace and only then
 * touch the disk, after which the cached file tree of the project is dropped. The rename also
 * takes a snapshot before the move and tells the file identities of it afterwards. Refusals are
 * thrown, and disk errors pass through tellingDiskErrors.
 */
import { lstat, mkdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import type { FastifyPluginAsync } from 'fastify'
import { textOf } from '../../base/data/jsonValues.ts'
import { ensurePathWithinProject } from '../../base/files/ensurePathWithinProject.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import { isPathInside, isPlainName } from '../../base/files/pathInside.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { refusal, tellingDiskErrors } from './errors.ts'
import type { FileIdentities } from './fileIdentities.ts'
import {
  assertHeldByWorkspace,
  type FindItem,
  type FindItemNeeds,
  type ItemPlace,
  resolveInWorkspace,
} from './findItem.ts'
import { toRelativePath } from './itemPath.ts'
import { isTaken, moveToFreePlace } from './moveToFreePlace.ts'
import type { CreateAutoSnapshot } from './protectionPoints.ts'
import { bodyOf, callerOf, type OfProject, PROJECT_PATH } from './routeRequest.ts'
import type { FileTreeScans } from './tree/fileTreeScans.ts'

interface Parts
  extends Pick<FileIdentities, 'followMovedItem'>,
    Pick<FileTreeScans, 'clearProjectFileCache'> {
  findItem: FindItem
  createAutoSnapshot: CreateAutoSnapshot
}

export type ArrangeNeeds = FindItemNeeds & { catalogue: Pick<Catalogue, 'followRenamed'> }

/** New folders and new names. */
export function createArrangeRoutes(
  needs: ArrangeNeeds,
  { findItem, createAutoSnapshot, followMovedItem, clearProjectFileCache }: Parts,
): FastifyPluginAsync {
  return async (app) => {
    app.post<OfProject>(
      `${PROJECT_PATH}/directory`,
      tellingDiskErrors({ ENOTDIR: 'PARENT_NOT_A_FOLDER' }),
      async (request) => {
        const { projectName, userId } = callerOf(request)
        const { dirPath, parentPath } = bodyOf(request)
        const name = textOf(dirPath).replaceAll('\\', '/')
        if (name === '') throw refusal('FOLDER_NAME_REQUIRED')
        const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
        const root = resolve(fullPath)
        // Only an absolute parentPath counts; a relative one is ignored and the folder lands in
        // the workspace root.
        const parent = typeof parentPath === 'string' && isAbsolute(parentPath) ? parentPath : root
        const path = resolve(join(parent, name))
        // resolve has already folded any '..', so '../x' in /w/p is compared as /w/x and refused.
        if (!isPathInside(root, path)) throw refusal('FOLDER_OUTSIDE_PROJECT')
        if (path.includes('\0')) throw refusal('INVALID_PATH')
        // A recursive mkdir succeeds silently on a folder that is there, so this check alone
        // reports one. '.' resolves to the root and ends here as well.
        if (await entryAt(path)) throw refusal('FOLDER_EXISTS')
        // The comparison above knows only the text of the path. A link on the way can still lead
        // outside, which resolveInWorkspace has to settle before anything is made.
        await mkdir(await resolveInWorkspace({ root, path }), { recursive: true })
        clearProjectFileCache(projectName)
        const relativePath = toRelativePath(root, path)
        return { success: true, path, relativePath, message: 'Directory created successfully' }
      },
    )

    app.put<OfProject>(
      `${PROJECT_PATH}/item/rename`,
      tellingDiskErrors({ ENOENT: 'ITEM_NOT_FOUND', ENOTEMPTY: 'NAME_TAKEN' }),
      async (request) => {
        const { projectName, userId, actor } = callerOf(request)
        const { itemPath, nextName } = bodyOf(request)
        // The path is taken as it came, since a blank at its end may belong to the name; only the
        // new name goes through textOf.
        if (typeof itemPath !== 'string' || itemPath === '') throw refusal('ITEM_PATH_REQUIRED')
        const name = textOf(nextName)
        if (name === '') throw refusal('NEW_NAME_REQUIRED')
        if (!isPlainName(name)) throw refusal('INVALID_NEW_NAME')
        const item = await findItem(projectName, userId, itemPath, { allowEmpty: false })
        // A missing item fails here with ENOENT, before a snapshot is spent on it. lstat also
        // accepts a link whose target is gone.
        await lstat(item.path)
        await assertHeldByWorkspace(item)
        const renamed = siblingOf(item, name)
        if (renamed.path === item.path) throw refusal('NAME_UNCHANGED')
        // This spares a snapshot when the name is already taken. It can't replace the care in
        // moveToFreePlace, because the name may be taken while the snapshot is made.
        if (await isTaken(item.path, renamed.path)) throw refusal('NAME_TAKEN')
        const snapshot = await createAutoSnapshot(projectName, actor, 'auto pre-rename item', [
          item.relativePath,
        ])
        // Has to be read before the move, as nothing is left at the old path afterwards. A link to
        // a folder counts as no directory.
        const isDirectory = (await lstat(item.path)).isDirectory()
        await moveToFreePlace(item.path, renamed.path)
        clearProjectFileCache(projectName)
        followMovedItem(projectName, item, renamed, isDirectory)
        // It may be a workspace itself, or hold one.
        if (isDirectory) await needs.catalogue.followRenamed()
        const { path, relativePath } = renamed
        return { success: true, path, relativePath, message: 'Item renamed successfully', snapshot }
      },
    )
  }
}

/** The workspace folder has none inside the workspace: it can't be renamed here. */
function siblingOf({ root, path }: ItemPlace, name: string): ItemPlace {
  // For root /w/p, the item /w/p/a/x.txt and the name y.txt this gives /w/p/a/y.txt. For the root
  // itself it gives /w/y.txt, which lies outside.
  const sibling = ensurePathWithinProject(root, join(dirname(path), name))
  return { root, path: sibling, relativePath: toRelativePath(root, sibling) }
}
