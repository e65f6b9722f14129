import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { codeOf } from '../../base/errors.ts'
import {
  MIVO_SYSTEM_STATE_DIRS,
  MIVO_SYSTEM_STATE_FILES,
  SYSTEM_STATE_DIRS,
  SYSTEM_STATE_FILES,
} from '../../base/files/systemPaths.ts'
import { lockPathOf } from '../../base/installation/lockDataFolder.ts'
import { isRemnant } from '../catalogue/remnants.ts'
import { BACKUP_DIR_NAME, placePathOf } from './dataFolderLayout.ts'

const PROJECT_STATE_RELATIVE_PATHS = [...SYSTEM_STATE_DIRS, ...SYSTEM_STATE_FILES]
const MIVO_STATE_RELATIVE_PATHS = [...MIVO_SYSTEM_STATE_DIRS, ...MIVO_SYSTEM_STATE_FILES]

/** Whatever is named after its contents has to keep them. */
const CONTENT_NAME = /^[0-9a-f]{64}(?:\.\w+)?$/
/** Here files are named after workspaces, and get new names from whoever keeps them. */
const NAMED_AFTER_WORKSPACES = join('.system', 'workspace-lifecycle')

interface StateOnDisk {
  files: string[]
  /** Where they lead is text as well; they are never followed, for they may lead anywhere. */
  links: string[]
}

/**
 * The files in which the system keeps state of its own: everything in the hidden folders of the data folder,
 * a few places in each workspace, and what lies elsewhere. What a person has written there is never among them.
 */
export async function collectScannedFiles(
  dataFolder: string,
  elsewhere: readonly string[] = [],
): Promise<StateOnDisk> {
  const files = new Set<string>()
  const links = new Set<string>()
  const take = (path: string, entry: Pick<Dirent, 'isFile' | 'isSymbolicLink'>) => {
    if (entry.isFile()) files.add(path)
    if (entry.isSymbolicLink()) links.add(path)
  }
  for (const root of [...(await collectScanRoots(dataFolder)), ...elsewhere]) {
    const status = await lstat(root).catch(() => null)
    if (status?.isDirectory()) await visitFiles(root, take)
    else if (status) take(root, status)
  }
  // It changes last: whatever breaks the work off, the next run sees that it isn't done.
  files.delete(placePathOf(dataFolder))
  // A process that opens it and closes it again loses the lock that it holds on it.
  files.delete(lockPathOf(dataFolder))
  return { files: [...files], links: [...links] }
}

async function collectScanRoots(dataFolder: string): Promise<string[]> {
  const roots: string[] = []
  for (const entry of await readdir(dataFolder, { withFileTypes: true })) {
    if (isRemnant(entry.name)) continue
    const path = join(dataFolder, entry.name)
    if (entry.isDirectory() && !entry.name.startsWith('.')) {
      roots.push(...stateOfWorkspace(path))
      if (entry.name.toLowerCase() !== 'mivo') continue
      roots.push(...MIVO_STATE_RELATIVE_PATHS.map((way) => join(path, way)))
    } else roots.push(path)
  }
  return roots
}

export const stateOfWorkspace = (folder: string) =>
  PROJECT_STATE_RELATIVE_PATHS.map((way) => join(folder, way))

async function visitFiles(folder: string, take: (path: string, entry: Dirent) => void): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
    // What the person may not read, the server could not have written.
    if (codeOf(error) === 'EACCES') return []
    throw error
  })
  const names = new Set(entries.map(({ name }) => name))
  // A git directory is git's own.
  if (names.has('HEAD') && names.has('objects')) return
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      if (!isExcludedDirectory(entry.name, basename(folder))) await visitFiles(path, take)
    } else if (!CONTENT_NAME.test(entry.name) || folder.includes(NAMED_AFTER_WORKSPACES)) take(path, entry)
  }
}

function isExcludedDirectory(name: string, parentName: string): boolean {
  if (name === 'node_modules' || name === BACKUP_DIR_NAME) return true
  // Copies of what people have written: work trees, and files as they were before the agent changed them.
  return parentName === '.claude' && (name === 'worktrees' || name === 'file-history')
}
