import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { codeOf } from '../../../server/base/errors.ts'
import {
  MIVO_SYSTEM_STATE_DIRS,
  MIVO_SYSTEM_STATE_FILES,
  SYSTEM_STATE_DIRS,
  SYSTEM_STATE_FILES,
} from '../../../server/base/files/systemPaths.ts'
import { BACKUP_DIR_NAME, placePathOf } from './dataFolderLayout.ts'

const PROJECT_STATE_RELATIVE_PATHS = [...SYSTEM_STATE_DIRS, ...SYSTEM_STATE_FILES]
const MIVO_STATE_RELATIVE_PATHS = [...MIVO_SYSTEM_STATE_DIRS, ...MIVO_SYSTEM_STATE_FILES]

/** Whatever is named after its contents has to keep them. */
const CONTENT_NAME = /^[0-9a-f]{64}(?:\.\w+)?$/

/**
 * The files in which the system keeps state of its own: everything in the hidden folders of the data folder,
 * and a few places in each workspace. What a person has written there is never among them.
 */
export async function collectScannedFiles(dataFolder: string): Promise<string[]> {
  const files = new Set<string>()
  const take = (file: string) => void files.add(file)
  for (const root of await collectScanRoots(dataFolder)) {
    // Links are never followed: they may lead anywhere.
    const status = await lstat(root).catch(() => null)
    if (status?.isDirectory()) await visitFiles(root, take)
    if (status?.isFile()) take(root)
  }
  // It changes last: whatever breaks the work off, the next run sees that it isn't done.
  files.delete(placePathOf(dataFolder))
  return [...files]
}

async function collectScanRoots(dataFolder: string): Promise<string[]> {
  const roots: string[] = []
  for (const entry of await readdir(dataFolder, { withFileTypes: true })) {
    const path = join(dataFolder, entry.name)
    if (entry.isDirectory() && !entry.name.startsWith('.')) {
      roots.push(...PROJECT_STATE_RELATIVE_PATHS.map((way) => join(path, way)))
      if (entry.name.toLowerCase() !== 'mivo') continue
      roots.push(...MIVO_STATE_RELATIVE_PATHS.map((way) => join(path, way)))
    } else roots.push(path)
  }
  return roots
}

async function visitFiles(folder: string, take: (file: string) => void): Promise<void> {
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
    if (entry.isDirectory() && !isExcludedDirectory(entry.name, basename(folder)))
      await visitFiles(path, take)
    if (entry.isFile() && !CONTENT_NAME.test(entry.name)) take(path)
  }
}

function isExcludedDirectory(name: string, parentName: string): boolean {
  if (name === 'node_modules' || name === BACKUP_DIR_NAME) return true
  // Copies of what people have written: work trees, and files as they were before the agent changed them.
  return parentName === '.claude' && (name === 'worktrees' || name === 'file-history')
}
