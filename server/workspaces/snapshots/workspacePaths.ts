import { lstat } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { dirname } from 'node:path/posix'
import { isPathInside, resolveLinks } from '../../base/files/pathInside.ts'
import { GitError } from '../../base/git/runGit.ts'
import { invalidPath, systemStatePath } from './errors.ts'
import { onDisk } from './gitPaths.ts'
import type { SnapshotRepository } from './repository.ts'

/** The absolute path of what a caller names inside the workspace, or null; the workspace itself is nothing in it. */
export function resolveInsideWorkspace(root: string, path: unknown): string | null {
  if (typeof path !== 'string' || path === '' || path.includes('\0')) return null
  const absolute = resolve(root, path)
  return absolute !== resolve(root) && isPathInside(root, absolute) ? absolute : null
}

/** The path as git knows it; fails for one that leaves the workspace. */
export function toGitPath(root: string, path: unknown): string {
  const absolute = resolveInsideWorkspace(root, path)
  if (absolute === null) throw invalidPath()
  return relative(root, absolute).replaceAll(sep, '/')
}

/** People may have come to a file by a link; a protection point has it where it lies. */
export async function withoutLinks(workspacePath: string, items: readonly string[]): Promise<string[]> {
  const root = await resolveLinks(workspacePath)
  return Promise.all(
    items.map(async (item) => {
      const path = await resolveLinks(join(workspacePath, item)).catch(() => null)
      return path === null ? item : relative(root, path).replaceAll(sep, '/')
    }),
  )
}

/**
 * Picks the paths that the ignore rules match, tracked or not. The rules are those that lie in the folder:
 * the workspace, unless another one is given.
 */
export async function getIgnoredSnapshotPaths(
  repository: SnapshotRepository,
  paths: Iterable<string>,
  folder = repository.workspacePath,
): Promise<Set<string>> {
  const firstLink = createLinkFinder(folder)
  const asked = new Map<string, string[]>()
  for (const path of new Set(paths)) {
    // Git refuses to judge what lies behind a link; there the link itself decides.
    const judged = `./${(await firstLink(dirname(path))) ?? path}`
    const same = asked.get(judged)
    if (same) same.push(path)
    else asked.set(judged, [path])
  }
  if (asked.size === 0) return new Set()
  const args = ['check-ignore', '--no-index', '-z', '--stdin']
  const matched = await repository.list(args, { paths: [...asked.keys()], folder }).catch((error) => {
    if (error instanceof GitError && error.exitCode === 1) return []
    throw error
  })
  return new Set(matched.flatMap((judged) => asked.get(judged) ?? []))
}

export async function assertSnapshotPathIsUserOwned(
  repository: SnapshotRepository,
  path: string,
): Promise<void> {
  if ((await getIgnoredSnapshotPaths(repository, [path])).has(path)) throw systemStatePath()
}

/** Answers the first link on the way to a folder, or null when only folders lead there. */
function createLinkFinder(root: string): (folder: string) => Promise<string | null> {
  const known = new Map<string, Promise<string | null>>()
  const find = async (folder: string): Promise<string | null> => {
    const above = await firstLink(dirname(folder))
    if (above !== null) return above
    const status = await lstat(onDisk(root, folder)).catch(() => null)
    return status?.isSymbolicLink() ? folder : null
  }
  function firstLink(folder: string): Promise<string | null> {
    if (folder === '.') return Promise.resolve(null)
    const answer = known.get(folder) ?? find(folder)
    known.set(folder, answer)
    return answer
  }
  return firstLink
}
