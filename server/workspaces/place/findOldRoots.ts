import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import { listFolders, listProjectDirNames, listProjectNameParents } from './dataFolderLayout.ts'
import { stripLeadingDash } from './identityNames.ts'
import { originalPathOf, type ProjectConfig } from './projectConfigFile.ts'
import { startFolderOf } from './startFolderOf.ts'

/** Where the data was, and where it is or will be. */
export interface Roots {
  /** The data folder that is being moved; null when nobody knows where the data was before. */
  sourceRoot: string | null
  targetRoot: string
  /** Where the files are: the target itself, or a copy that will take its place. */
  workspaceDir: string
}

/**
 * The folders, other than the target, in which the stored state places the workspaces. Folders of other places
 * can be registered, too: while one workspace is at home, the others may be anywhere. Only the assistant's lies
 * in the data folder itself, always.
 */
export async function findOldRoots(
  { sourceRoot, targetRoot, workspaceDir }: Roots,
  configurations: readonly ProjectConfig[],
): Promise<string[]> {
  // The agent program knows a folder by its real path only.
  const roots = new Set(sourceRoot === null ? [] : [sourceRoot, await resolveLinks(sourceRoot)])
  // Whatever else is missing is on a disk that isn't plugged in.
  if (sourceRoot !== null) return [...roots].filter((root) => root !== targetRoot)
  const homes = [...roots, targetRoot]
  const folderNames = await listProjectDirNames(workspaceDir)
  let isAnyAtHome = false
  for (const config of configurations) {
    const paths = Object.values(config)
      .map(originalPathOf)
      .filter((path) => path !== null)
    const away = paths.filter((path) => !homes.some((home) => isPathInside(home, path)))
    const isAtHome = away.length < paths.length
    for (const path of away) if (!isAtHome || basename(path) === 'mivo') addRootOf(path)
    isAnyAtHome ||= isAtHome
  }
  if (!isAnyAtHome && roots.size === 0) {
    for (const path of await readStartFolders({ targetRoot, workspaceDir })) addRootOf(path)
  }
  roots.delete(targetRoot)
  return [...roots]

  /** What follows the name of the data folder still leads to the workspace. */
  function addRootOf(path: string): void {
    const parts = path.split(sep)
    const start = parts.findIndex(
      (part, at) => folderNames.includes(part) && existsSync(join(workspaceDir, ...parts.slice(at))),
    )
    const root = parts.slice(0, Math.max(start, 0)).join(sep)
    // A folder that is still there, beside no data of ours, is somebody's own.
    if (root !== '' && (!existsSync(path) || existsSync(join(root, '.sorvane')))) roots.add(root)
  }
}

/** Where the agent worked, as far as its folders aren't named after the current place. */
async function readStartFolders({ targetRoot, workspaceDir }: Omit<Roots, 'sourceRoot'>): Promise<string[]> {
  const current = [targetRoot, await resolveLinks(targetRoot)].flatMap((root) => [
    ...[`${encodeProjectKey(root)}-`, `${stripLeadingDash(agentFolderName(root))}-`],
  ])
  const found: string[] = []
  for (const parent of await listProjectNameParents(workspaceDir)) {
    for (const name of await listFolders(parent)) {
      if (current.some((start) => stripLeadingDash(name).startsWith(start))) continue
      const path = await readStartFolder(join(parent, name))
      if (path !== null) found.push(path)
    }
  }
  return found
}

async function readStartFolder(folder: string): Promise<string | null> {
  const transcript = (await readdir(folder)).find((name) => name.endsWith('.jsonl'))
  return transcript === undefined ? null : startFolderOf(join(folder, transcript))
}
