import { renameSync, type Stats } from 'node:fs'
import { access, chmod, chown, constants, copyFile, link, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { nullIfMissing } from '../../base/errors.ts'
import { letGoAtOnce } from '../../base/files/letGoAtOnce.ts'
import type { IsUntouched } from '../../base/files/rememberFiles.ts'
import { refusal } from './errors.ts'
import { temporaryUploadName } from './temporaryFile.ts'

/**
 * Writes a person's file as a whole: whoever reads it, and whoever finds it after a power cut, sees the old
 * contents or the new ones. It stays the owner's, with its permissions; its folder must exist. Given `isUntouched`, what
 * somebody has saved there since stays, and the answer is false.
 */
export async function replaceFile(
  path: string,
  contents: string | Uint8Array,
  isUntouched?: IsUntouched,
): Promise<boolean> {
  const before = await findReplaceable(path)
  const write = (temporary: string) => writeFile(temporary, contents, { flag: 'wx', flush: true })
  return placeThrough(path, before, write, isUntouched)
}

/** The same with a file that lies ready elsewhere, perhaps on another disk, and stays there. */
export async function replaceByFile(path: string, ready: string, isUntouched: IsUntouched): Promise<boolean> {
  const before = await findReplaceable(path)
  const copy = (temporary: string) =>
    link(ready, temporary).catch(() => copyFile(ready, temporary, constants.COPYFILE_EXCL))
  return placeThrough(path, before, copy, isUntouched)
}

async function findReplaceable(path: string): Promise<Stats | null> {
  const before = await stat(path).catch(nullIfMissing)
  if (before && !before.isFile()) throw refusal('NOT_A_FILE')
  // Taking the place of a write-protected file would need no right to write to it.
  if (before) await access(path, constants.W_OK)
  return before
}

async function placeThrough(
  path: string,
  before: Stats | null,
  write: (temporary: string) => Promise<void>,
  isUntouched: IsUntouched = () => true,
): Promise<boolean> {
  const temporary = join(dirname(path), temporaryUploadName(path))
  try {
    await write(temporary)
    if (before) {
      await chown(temporary, before.uid, before.gid).catch(() => {})
      await chmod(temporary, before.mode & 0o7777)
    }
    const isPlaced = await letGoAtOnce(path, () => {
      if (!isUntouched(path)) return false
      renameSync(temporary, path)
      return true
    })
    if (!isPlaced) await rm(temporary, { force: true })
    return isPlaced
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
