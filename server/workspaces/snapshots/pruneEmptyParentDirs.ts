import { rmdir } from 'node:fs/promises'
import { foldersOf, onDisk } from './gitPaths.ts'

/** Removes the folders that the deleted files left empty, the deepest first, but never the workspace itself. */
export async function pruneEmptyParentDirs(workspacePath: string, deletedPaths: string[]): Promise<void> {
  const deepestFirst = [...foldersOf(deletedPaths)].sort((a, b) => b.length - a.length)
  for (const folder of deepestFirst) await rmdir(onDisk(workspacePath, folder)).catch(() => {})
}
