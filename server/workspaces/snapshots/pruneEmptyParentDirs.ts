import { rmdir } from 'node:fs/promises'
import { foldersOf, onDisk } from './gitPaths.ts'

/**
 * Removes the folders that the deleted files left empty, the deepest first, but never the workspace itself, and none
 * that is needed.
 */
export async function pruneEmptyParentDirs(
  workspacePath: string,
  deletedPaths: string[],
  needed: ReadonlySet<string> = new Set(),
): Promise<void> {
  const folders = foldersOf(deletedPaths).difference(needed)
  const deepestFirst = [...folders].sort((a, b) => b.length - a.length)
  for (const folder of deepestFirst) await rmdir(onDisk(workspacePath, folder)).catch(() => {})
}
