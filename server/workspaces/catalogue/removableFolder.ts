import { relative, sep } from 'node:path'
import type { AppPaths } from '../../base/appPaths.ts'
import { pathExists } from '../../base/pathExists.ts'
import { isPathInside, resolveLinks } from '../../base/pathInside.ts'
import { folderNotDeleted } from './errors.ts'
import { type ProjectConfig, stringOf } from './projectEntry.ts'

/**
 * Refuses every folder that isn't a workspace's own, wherever its links lead: what the configuration names
 * as a workspace's folder is about to be removed with all that it holds. `shown` is the folder that people
 * see under the workspace's key.
 */
export async function assertRemovable(
  paths: AppPaths,
  folder: string,
  shown: string | null,
  config: ProjectConfig,
): Promise<void> {
  const root = await resolveLinks(paths.getAppHomeDir())
  const mivo = await resolveLinks(paths.getMivoDir())
  const real = await resolveLinks(folder)
  const refuse = (reason: string) => {
    throw folderNotDeleted(folder, reason)
  }
  // `a-b` and `a/b` share a key: whoever deletes the one must not lose the other.
  if (shown !== null && shown !== folder) refuse(`the workspace shown is ${shown}`)
  if (real === root || !isPathInside(root, real)) refuse('it does not lie below the workspace root')
  if (isPathInside(mivo, real) || isPathInside(real, mivo)) refuse('it belongs to the assistant')
  const names = relative(root, real).split(sep)
  if (names.some((name) => name.startsWith('.'))) refuse('it belongs to the system')
  for (const entry of Object.values(config)) {
    const other = stringOf(entry.originalPath)
    const isWithin = other !== '' && other !== folder && isPathInside(folder, other)
    if (isWithin && !entry.deleted && (await pathExists(other))) refuse(`${other} is a workspace of its own`)
  }
}
