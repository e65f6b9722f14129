import type { Stats } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import { codeOf } from '../errors.ts'

/** False also where the path can't be looked at. */
export function pathExists(path: string | Buffer): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}

/** What lies there itself, a link for instance; null when nothing does. */
export async function entryAt(path: string): Promise<Stats | null> {
  try {
    return await lstat(path)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) return null
    throw error
  }
}
