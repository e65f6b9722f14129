import { basename, dirname, join } from 'node:path'
import { listFolders, listProjectNameParents } from './dataFolderLayout.ts'
import { mergePath } from './mergePath.ts'

/** Gives the folders that are named after a workspace its current name. Answers how many had another one. */
export async function renameProjectDirectories(
  dataFolder: string,
  names: ReadonlyMap<string, string>,
  conflicts: string[],
): Promise<number> {
  let renamed = 0
  for (const parent of await listProjectNameParents(dataFolder)) {
    // Others name their folders as the system's state has them.
    const inPlace = `${basename(parent) === 'projects' ? basename(dirname(parent)) : '.system'}/projects/`
    for (const name of await listFolders(parent)) {
      const current = names.get(inPlace + name)?.slice(inPlace.length) ?? names.get(name) ?? name
      if (current === name) continue
      await mergePath(join(parent, name), join(parent, current), conflicts)
      renamed += 1
    }
  }
  return renamed
}
