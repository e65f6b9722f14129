import { join, sep } from 'node:path'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import type { ProjectMapping } from './buildProjectMappings.ts'
import { identityNames, stateFolders } from './identityNames.ts'

/** What takes the place of what. */
export interface Replacements {
  paths: Map<string, string>
  /** Keys of workspaces and the folder names made from them, by themselves and as the system's folders have them. */
  names: Map<string, string>
}

/** In a path of a data folder, these would break the JSON of all kinds of files. */
export const UNSUITABLE_CHARACTERS = /["\\\x00-\x1f]/

/** Fails when a workspace would get the name that another one still has: their state could not be told apart. */
export async function buildReplacements(
  staleRoots: readonly string[],
  targetRoot: string,
  mappings: readonly ProjectMapping[],
): Promise<Replacements> {
  if (UNSUITABLE_CHARACTERS.test(targetRoot)) {
    throw new Error(`路径里不能有引号、反斜杠或控制字符：${targetRoot}`)
  }
  // The current path stands for itself, so that no older one is found at its beginning.
  const paths = new Map([[targetRoot, targetRoot]])
  for (const root of staleRoots) {
    if (!isPathInside(root, targetRoot)) addPair(paths, root, targetRoot)
    // Other things lie beside the data folder there, a person's home for instance, and have not moved.
    else for (const name of ownFolders(mappings)) addPair(paths, join(root, name), join(targetRoot, name))
  }

  const names = new Map<string, string>()
  const realTarget = await resolveLinks(targetRoot)
  for (const { relativePath, newProjectName, aliasNames, aliasPaths } of mappings) {
    const current = identityNames(newProjectName, join(realTarget, relativePath))
    for (const path of aliasPaths) addPair(names, identityNames('', path)[0], current[0])
    for (const key of aliasNames) {
      for (const [form, name] of identityNames(key).entries()) addPair(names, name, current[form]!)
      const folders = stateFolders(newProjectName)
      for (const [kind, folder] of stateFolders(key).entries()) addPair(names, folder, folders[kind]!)
    }
  }
  for (const [from, to] of names) {
    if (from !== to && (names.get(to) ?? to) !== to) {
      throw new Error(`工作空间的记录会与另一个混在一起，请换一个文件夹名：${to}`)
    }
  }
  return { paths, names }
}

/** The first one wins: a folder of the agent program may have the name that a key has, too. */
function addPair(pairs: Map<string, string>, from: string, to: string): void {
  if (!pairs.has(from)) pairs.set(from, to)
}

function ownFolders(mappings: readonly ProjectMapping[]): string[] {
  const workspaces = mappings.map(({ relativePath }) => relativePath).filter((path) => !path.includes(sep))
  return ['.sorvane', '.system', ...workspaces]
}
