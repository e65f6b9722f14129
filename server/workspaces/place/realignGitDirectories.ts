import { join, relative, resolve } from 'node:path'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import type { ProjectMapping } from './buildProjectMappings.ts'
import { listFolders } from './dataFolderLayout.ts'
import type { Roots } from './findOldRoots.ts'
import type { Replace } from './replaceAllKnown.ts'
import { readTextBytes, rewriteTextFile } from './rewriteTextFiles.ts'

const CONFIG_LINE = /^([ \t]*[\w-]+[ \t]*=[ \t]*)(\S.*)$/gm
const WORK_TREE = /^[ \t]*worktree[ \t]*=[ \t]*(\S.*)$/m

/**
 * The git directories of the workspaces lie among the system's own files, and each of the two says where the
 * other is. Work trees that were added to a repository say the same.
 */
export async function realignGitDirectories(
  { targetRoot, workspaceDir }: Roots,
  mappings: readonly ProjectMapping[],
  replace: Replace,
): Promise<void> {
  const workTrees = new Set(mappings.map(({ newPath }) => newPath))
  for (const gitDir of await listGitDirectories(workspaceDir)) {
    const config = join(gitDir, 'config')
    await rewriteTextFile(config, (text) => replaceInGitConfig(text, replace))
    const workTree = WORK_TREE.exec(readTextBytes(config) ?? '')?.[1]
    if (workTree !== undefined) workTrees.add(decode(unquote(workTree)))
    for (const name of await listFolders(join(gitDir, 'worktrees'))) {
      const pointer = join(gitDir, 'worktrees', name, 'gitdir')
      await rewriteTextFile(pointer, replace)
      workTrees.add(decode(readTextBytes(pointer) ?? '').replace(/\/\.git\n?$/, ''))
    }
  }
  for (const path of workTrees) {
    if (!isPathInside(targetRoot, path)) continue
    await rewriteTextFile(join(workspaceDir, relative(targetRoot, path), '.git'), replace)
  }
}

/** A folder that has kept its place, while its git directory lies in the data folder. */
export async function realignGitPointer(folder: string, replace: Replace): Promise<void> {
  const path = join(folder, '.git')
  const way = /^gitdir: (.+?)\r?\n?$/s.exec(decode(readTextBytes(path) ?? ''))?.[1]
  const gitDir = resolve(folder, way ?? '')
  const next = replace(gitDir)
  if (next !== gitDir) await writeFileAtomic(path, `gitdir: ${relative(folder, next)}\n`)
}

async function listGitDirectories(dataFolder: string): Promise<string[]> {
  const found: string[] = []
  const projects = join(dataFolder, '.system', 'projects')
  for (const project of await listFolders(projects)) {
    for (const parent of [join(projects, project), join(projects, project, 'git-repos')]) {
      found.push(...(await listFolders(parent)).map((name) => join(parent, name)))
    }
  }
  return found
}

/** A value with certain characters has to stand in quotes, and the new one may have them. */
function replaceInGitConfig(text: string, replace: Replace): string {
  return text.replace(CONFIG_LINE, (line, start: string, stored: string) => {
    const value = unquote(stored)
    const next = replace(value)
    return next === value ? line : `${start}"${next.replace(/["\\]/g, '\\$&')}"`
  })
}

function unquote(value: string): string {
  return value.replace(/^"(.*)"$/, '$1').replace(/\\(["\\])/g, '$1')
}

const decode = (bytes: string) => Buffer.from(bytes, 'latin1').toString()
