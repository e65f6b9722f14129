import { parse, resolve } from 'node:path'
import { isPathInside, resolveLinks } from '../../server/base/files/pathInside.ts'
import type { PlatformFolders } from '../platform/platform.ts'

const SYSTEM_FOLDERS = [
  ...['/Applications', '/Library', '/System', '/Users', '/Volumes'],
  ...['/private', '/usr', '/etc', '/var', '/tmp'],
]

/** As a data folder, each of them would turn a whole area of other files into workspaces. */
export function getForbiddenWorkspaceRoots(folders: PlatformFolders): string[] {
  const { home, userData, appData, documents, desktop, downloads } = folders
  return [parse(home).root, home, userData, appData, documents, desktop, downloads, ...SYSTEM_FOLDERS]
    .filter((path) => path !== '')
    .map((path) => resolve(path))
}

/** Takes a path without links. What surrounds a home is no better, and the shell's own folder goes with the shell. */
export async function isForbiddenWorkspaceRoot(folders: PlatformFolders, path: string): Promise<boolean> {
  const [home, userData] = [await resolveLinks(folders.home), await resolveLinks(folders.userData)]
  if (isPathInside(path, home) || isPathInside(userData, path)) return true
  return (await Promise.all(getForbiddenWorkspaceRoots(folders).map(resolveLinks))).includes(path)
}
