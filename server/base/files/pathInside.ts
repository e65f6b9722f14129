import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { AppError, codeOf } from '../errors.ts'

/** True when the path is the folder itself or lies below it, by its text alone. */
export function isPathInside(folder: string, path: string): boolean {
  const way = relative(resolve(folder), resolve(path))
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way))
}

/** Whether one of two folders lies in the other, or is it: whoever works in one may write into both. */
export const areNested = (one: string, other: string): boolean =>
  isPathInside(one, other) || isPathInside(other, one)

/** `isPathInside` with links resolved, also for a path that doesn't exist yet. */
export async function isRealPathInside(folder: string, path: string): Promise<boolean> {
  return isPathInside(await resolveLinks(folder), await resolveLinks(path))
}

/**
 * For a file that the system keeps in a folder where agents work: they could link it to what only the server may read,
 * and get that shown, or as a copy.
 */
export async function assertRealPathInside(folder: string, path: string): Promise<void> {
  if (await isRealPathInside(folder, path)) return
  throw new AppError('PATH_LEADS_OUTSIDE', `${path} leads out of its folder`, { statusCode: 409 })
}

/** Resolves the links of the part of a path that exists. */
export async function resolveLinks(path: string): Promise<string> {
  const absolute = resolve(path)
  try {
    return await realpath(absolute)
  } catch (error) {
    const parent = dirname(absolute)
    if (codeOf(error) !== 'ENOENT' || parent === absolute) throw error
    const folder = await resolveLinks(parent)
    // A link whose target is missing still decides where a new file would be written.
    const target = await readlink(join(folder, basename(absolute))).catch(() => null)
    return target === null ? join(folder, basename(absolute)) : resolveLinks(resolve(folder, target))
  }
}

/** True for one plain file or folder name: a key or an id from outside that may become part of a path. */
export function isPlainName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    name !== '' &&
    name !== '.' &&
    name !== '..' &&
    name.length <= 1024 &&
    !/[/\\\0]/.test(name)
  )
}
