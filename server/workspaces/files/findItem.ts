import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { findOwnPlaces } from '../../base/files/openPlaces.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import { resolveLinksSync } from '../../base/files/resolveLinksSync.ts'
import { opennessOf } from '../../base/files/systemPaths.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Catalogue } from '../catalogue/index.ts'
import { leadsToSystemFolder } from '../catalogue/projectKey.ts'
import { refusal } from './errors.ts'
import { resolveProjectPath, toRelativePath } from './itemPath.ts'

export interface FindItemNeeds {
  catalogue: Pick<Catalogue, 'getProjectByName'>
}

/** A place in a workspace at which something may exist or not. */
export interface ItemPlace {
  /** The workspace folder. */
  root: string
  path: string
  /** With "/" between the names. */
  relativePath: string
}

interface FindOptions {
  allowEmpty?: boolean
}

export type FindItem = (
  projectName: string,
  userId: UserId,
  itemPath: unknown,
  options?: FindOptions,
) => Promise<ItemPlace>

export function createFindItem(needs: FindItemNeeds): FindItem {
  return async (projectName, userId, itemPath, options) => {
    if (!isGiven(itemPath)) throw refusal('PATH_REQUIRED')
    const { fullPath } = await needs.catalogue.getProjectByName(projectName, userId)
    return findItemIn(fullPath, itemPath, options)
  }
}

/** Only an absolute path can name the workspace folder itself, unless the options say otherwise. */
export async function findItemIn(
  workspacePath: string,
  itemPath: unknown,
  options?: FindOptions,
): Promise<ItemPlace> {
  if (!isGiven(itemPath)) throw refusal('PATH_REQUIRED')
  const root = resolve(workspacePath)
  const { absolutePath } = resolveProjectPath(root, itemPath, {
    allowEmpty: isAbsolute(itemPath),
    ...options,
  })
  // Names may begin or end with a blank, and outside Windows hold a "\": what exists under exactly the
  // given name is meant, not its neighbour.
  const literal = resolve(root, itemPath)
  const isLiteral =
    literal !== absolutePath && isPathInside(root, literal) && (await entryAt(literal)) !== null
  const path = isLiteral ? literal : absolutePath
  return { root, path, relativePath: toRelativePath(root, path) }
}

const isGiven = (itemPath: unknown): itemPath is string => typeof itemPath === 'string' && itemPath !== ''

/**
 * People may link what lies elsewhere, but of the system's own no link shows them more than is open to pages, nor what it
 * keeps in workspaces.
 */
export function createFindReadable(
  env: Pick<Environment, 'paths' | 'variables'>,
  findItem: FindItem,
): FindItem {
  return async (...asked) => {
    const item = await findItem(...asked)
    const opening = findOwnPlaces(env.paths.getAppHomeDir()).openingAt(resolveLinksSync(item.path))
    if (!opening?.pages && (await leadsToSystemFolder(env, item.path))) throw refusal('PATH_OUTSIDE_PROJECT')
    if (opennessIn(await resolveLinks(item.root), await resolveLinks(item.path)) === 'closed') {
      throw refusal('SYSTEM_FILE')
    }
    return item
  }
}

/**
 * For an item that is to go, or to get another name: fails when a link on the way to it leads out of the workspace, and
 * for what holds files of the system. The item itself may be a link.
 */
export async function assertHeldByWorkspace({ root, path }: Pick<ItemPlace, 'root' | 'path'>): Promise<void> {
  if (path === root) return
  const folder = await resolveInWorkspace({ root, path: dirname(path) })
  if (opennessIn(await resolveLinks(root), join(folder, basename(path))) !== 'open') {
    throw refusal('SYSTEM_FILE')
  }
}

/** Of real paths: what a link leads to lies elsewhere. */
const opennessIn = (realRoot: string, realPath: string) =>
  opennessOf(relative(realRoot, realPath).replaceAll(sep, '/'))

/** Where something written to the place ends up: links are followed, but not out of the workspace or to the system's. */
export async function resolveInWorkspace({ root, path }: Pick<ItemPlace, 'root' | 'path'>): Promise<string> {
  const [realRoot, realPath] = await Promise.all([resolveLinks(root), resolveLinks(path)])
  if (!isPathInside(realRoot, realPath)) throw refusal('PATH_OUTSIDE_PROJECT')
  if (opennessIn(realRoot, realPath) === 'closed') throw refusal('SYSTEM_FILE')
  return realPath
}
