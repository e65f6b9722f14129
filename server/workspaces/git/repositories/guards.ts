import { isAbsolute, relative, resolve, sep } from 'node:path'
import { opennessOf } from '../../../base/files/systemPaths.ts'
import { invalid } from '../errors.ts'

const LONGEST_URL = 2048
const LONGEST_PATH = 4096

/** Local folders and transports that run a program are no remotes. */
const standardUrl = /^(https?|ssh|git):\/\/\S+$/i
const scpAddress = /^[\w.-]+@[\w.-]+:\S+$/

export function assertSafeRemoteUrl(value: unknown, label = 'remote URL'): string {
  const url = String(value ?? '').trim()
  const isRemote = standardUrl.test(url) || scpAddress.test(url)
  if (!isRemote || url.length > LONGEST_URL || url.startsWith('-')) throw invalid(label)
  return url
}

/**
 * The absolute form of a file's path in the repository. Blanks at its ends belong to its name: git is given the
 * same path and must mean the same file.
 */
export function assertSafeRepoRelativePath(repoRoot: string, value: unknown, label = 'file path'): string {
  if (typeof value !== 'string' || value.trim() === '') throw invalid(label)
  if (value.length > LONGEST_PATH || value.startsWith('-') || value.includes('\0')) throw invalid(label)
  const path = resolve(repoRoot, value)
  if (path === resolve(repoRoot) || leadsOut(repoRoot, path)) throw invalid(label)
  // A repository that people have brought along may not be told to overlook what the system keeps in it.
  if (opennessOf(relative(repoRoot, path).replaceAll(sep, '/')) === 'closed') throw invalid(label)
  return path
}

/** The folder of a repository in a workspace; without a path, the workspace itself. */
export function resolveRepoPath(projectRoot: string, repoPath: unknown): string {
  const path = resolve(projectRoot, typeof repoPath === 'string' ? repoPath : '')
  if (path.includes('\0') || leadsOut(projectRoot, path)) throw invalid('repository path')
  return path
}

function leadsOut(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way.startsWith('..') || isAbsolute(way)
}
