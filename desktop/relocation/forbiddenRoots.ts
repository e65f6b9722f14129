import { parse, resolve } from 'node:path'
import { isForbiddenRoot } from '../../server/base/installation/forbiddenRoots.ts'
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

/** Takes a path without links. */
export const isForbiddenWorkspaceRoot = (folders: PlatformFolders, path: string): Promise<boolean> =>
  isForbiddenRoot(path, { ...folders, forbidden: getForbiddenWorkspaceRoots(folders) })
