import { join, relative } from 'node:path'
import { isPathInside } from '../../base/files/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { listProjectDirNames } from './dataFolderLayout.ts'
import type { Roots } from './findOldRoots.ts'
import { stripLeadingDash } from './identityNames.ts'
import { originalPathOf, type ProjectConfig } from './projectConfigFile.ts'

/** A workspace and everything that the stored state calls it. */
export interface ProjectMapping {
  /** From the data folder to the workspace. */
  relativePath: string
  newPath: string
  newProjectName: string
  /** Keys that it had before, without a leading dash. */
  aliasNames: Set<string>
  /** Folders in which it was before. */
  aliasPaths: Set<string>
}

export async function buildProjectMappings(
  { sourceRoot, targetRoot, workspaceDir }: Roots,
  oldRoots: readonly string[],
  configurations: readonly ProjectConfig[],
): Promise<ProjectMapping[]> {
  const folderNames = await listProjectDirNames(workspaceDir)
  const namesByLength = folderNames.toSorted((a, b) => b.length - a.length)
  const mappings = new Map<string, ProjectMapping>()

  function mappingOf(relativePath: string): ProjectMapping {
    const known = mappings.get(relativePath)
    if (known) return known
    const newPath = join(targetRoot, relativePath)
    const newProjectName = encodeProjectKey(newPath)
    const aliasPaths = new Set(oldRoots.map((root) => join(root, relativePath)))
    const aliasNames = new Set([...aliasPaths].map(encodeProjectKey))
    aliasNames.delete(newProjectName)
    const mapping = { relativePath, newPath, newProjectName, aliasNames, aliasPaths }
    mappings.set(relativePath, mapping)
    return mapping
  }

  /** For an entry that doesn't say for which folder it was made. */
  function addKey(key: string): void {
    const isCurrent = key.startsWith(keyStart(targetRoot))
    // What is being moved has only old keys, whatever they look like.
    if (isCurrent && sourceRoot === null) return
    const oldRoot = oldRoots.find((root) => key.startsWith(keyStart(root)))
    if (oldRoot !== undefined) mappingOf(key.slice(keyStart(oldRoot).length))
    else if (oldRoots.length === 0) {
      const name = matchRelativePath(key, namesByLength)
      if (name !== null) mappingOf(name).aliasNames.add(key)
    }
  }

  for (const name of folderNames) mappingOf(name)
  for (const [storedKey, entry] of configurations.flatMap(Object.entries<unknown>)) {
    const path = originalPathOf(entry)
    if (path === null) addKey(stripLeadingDash(storedKey))
    else {
      const root = [...oldRoots, targetRoot].find((known) => known !== path && isPathInside(known, path))
      if (root !== undefined) mappingOf(relative(root, path))
    }
  }
  return [...mappings.values()].sort((a, b) => a.relativePath.localeCompare(b.relativePath))
}

const keyStart = (root: string) => `${encodeProjectKey(root)}-`

/** The workspace folder with whose name a key ends. The names come longest first: Team-Sales is not Sales. */
function matchRelativePath(key: string, namesByLength: readonly string[]): string | null {
  return namesByLength.find((name) => key.endsWith(`-${name}`)) ?? null
}
