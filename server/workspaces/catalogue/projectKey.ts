import { join, relative, sep } from 'node:path'
import { leadsToDatabaseElsewhere } from '../../base/data/databasesElsewhere.ts'
import type { Environment } from '../../base/environment.ts'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'

/**
 * The key under which everybody knows a workspace: its folder's absolute path, with "-" for every "/".
 * Two folders can share a key (`a-b` and `a/b`), and a key can't in general be turned back into a path.
 */
export function encodeProjectKey(folder: string): string {
  return folder.replace(/^\/+/, '').replaceAll('/', '-')
}

/** Folders directly below the workspace root are workspaces, except hidden ones: those are the system's own. */
export function isProjectScanCandidate(name: string): boolean {
  return name !== '' && !name.startsWith('.') && name !== 'node_modules'
}

/** The one folder directly below the root that a key can name, or null. */
export function scannedFolderName(root: string, key: string): string | null {
  const prefix = encodeProjectKey(join(root, 'x')).slice(0, -1)
  if (!key.startsWith(prefix)) return null
  const name = key.slice(prefix.length)
  return isProjectScanCandidate(name) && encodeProjectKey(join(root, name)) === key ? name : null
}

/**
 * The root itself and everything in its hidden folders: the accounts, the keys and every user's transcripts
 * lie there, so that none of it can be registered as a workspace.
 */
export function isSystemFolder(root: string, folder: string): boolean {
  return isPathInside(root, folder) && !isProjectScanCandidate(relative(root, folder).split(sep)[0]!)
}

/**
 * The same by where links lead, for whatever holds the root, and for databases that lie elsewhere. A folder that nobody
 * can follow counts, too.
 */
export async function leadsToSystemFolder(
  { paths, variables }: Pick<Environment, 'paths' | 'variables'>,
  folder: string,
): Promise<boolean> {
  try {
    const [realRoot, real] = [await resolveLinks(paths.getAppHomeDir()), await resolveLinks(folder)]
    if (isPathInside(real, realRoot) || isSystemFolder(realRoot, real)) return true
    return leadsToDatabaseElsewhere(variables, real)
  } catch {
    return true
  }
}
