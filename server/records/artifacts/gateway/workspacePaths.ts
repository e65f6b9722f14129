import { readFile, realpath, stat } from 'node:fs/promises'
import { relative, resolve, sep } from 'node:path'
import { parseJson } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import { WITHOUT_WAITING } from '../../../base/files/openMode.ts'
import { isPathInside, resolveLinks } from '../../../base/files/pathInside.ts'

const LARGEST_JSON = 2 * 1024 * 1024

/** The workspace's real folder. */
export async function normalizeWorkspacePath(path: string): Promise<string> {
  const folder = await realpath(path)
  if ((await stat(folder)).isDirectory()) return folder
  throw refusal('Workspace path is not a directory')
}

/** Where the path really leads; relative ones begin at the workspace, whose real folder this is. */
export async function ensureWithinWorkspace(workspace: string, path: string): Promise<string> {
  const real = await resolveLinks(resolve(workspace, path))
  if (isPathInside(workspace, real)) return real
  throw refusal('Artifact path escapes workspace')
}

export const toRelativePath = (workspace: string, path: string): string =>
  relative(workspace, path).split(sep).join('/') || '.'

/** A path of a call, as the workspace knows it. */
export async function toWorkspaceRelative(workspace: string, path: unknown, field: string): Promise<string> {
  const given = typeof path === 'string' ? path.trim() : ''
  if (given === '') throw refusal(`${field} is required`)
  return toRelativePath(workspace, await ensureWithinWorkspace(workspace, given))
}

/** Undefined for a file that is missing, no JSON, or larger than an artifact can be. */
export async function readJsonFile(path: string): Promise<unknown> {
  try {
    const { size } = await stat(path)
    return size > LARGEST_JSON
      ? undefined
      : parseJson((await readFile(path, { encoding: 'utf8', flag: WITHOUT_WAITING })).replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}

export const refusal = (message: string, code = 'CREATE_FAILED') =>
  new AppError(code, message, { statusCode: 400 })
