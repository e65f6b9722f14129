import { isAbsolute, join, posix, relative, resolve, sep } from 'node:path'
import { ensurePathWithinProject } from '../../base/files/ensurePathWithinProject.ts'
import { refusal } from './errors.ts'

interface PathOptions {
  /** Whether the workspace folder itself may be meant. */
  allowEmpty?: boolean
}

/** What a client names inside a workspace, with "/" between the names; empty for the workspace itself. */
export function normalizeWorkspaceRelativePath(
  input: unknown,
  { allowEmpty = true }: PathOptions = {},
): string {
  const text = String(input ?? '')
    .trim()
    .replaceAll('\\', '/')
  const path = text === '' ? '' : posix.normalize(text).replace(/^\/+/, '')
  if (path === '' || path === '.') {
    if (allowEmpty) return ''
    throw refusal('PATH_REQUIRED')
  }
  if (path === '..' || path.startsWith('../') || path.includes('\0')) throw refusal('INVALID_PATH')
  return path
}

/** The place of an item that a client names by its absolute path or by the way from the workspace folder. */
export function resolveProjectPath(
  projectRoot: string,
  itemPath: string,
  { allowEmpty = true }: PathOptions = {},
): { absolutePath: string; relativePath: string } {
  if (!isAbsolute(itemPath)) {
    const way = normalizeWorkspaceRelativePath(itemPath, { allowEmpty })
    const absolutePath = ensurePathWithinProject(projectRoot, join(projectRoot, way))
    return { absolutePath, relativePath: way }
  }
  if (itemPath.includes('\0')) throw refusal('INVALID_PATH')
  const absolutePath = ensurePathWithinProject(projectRoot, itemPath)
  const relativePath = toRelativePath(projectRoot, absolutePath)
  if (relativePath === '' && !allowEmpty) throw refusal('PATH_REQUIRED')
  return { absolutePath, relativePath }
}

/** The way from the workspace folder, as records and clients write it. */
export function toRelativePath(projectRoot: string, path: string): string {
  return relative(resolve(projectRoot), path).replaceAll(sep, '/')
}
