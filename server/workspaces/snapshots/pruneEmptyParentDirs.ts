import { rmdir } from 'node:fs/promises'
import { dirname } from 'node:path/posix'
import { onDisk } from './gitPaths.ts'

/** Removes the folders that the deleted files left empty, the deepest first, but never the workspace itself. */
export async function pruneEmptyParentDirs(workspacePath: string, deletedPaths: string[]): Promise<void> {
  const folders = new Set<string>()
  for (const path of deletedPaths) {
    let folder = dirname(path)
    while (folder !== '.' && !folders.has(folder)) {
      folders.add(folder)
      folder = dirname(folder)
    }
  }
  const deepestFirst = [...folders].sort((a, b) => b.length - a.length)
  for (const folder of deepestFirst) await rmdir(onDisk(workspacePath, folder)).catch(() => {})
}
