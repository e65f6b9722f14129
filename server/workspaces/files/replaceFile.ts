import type { Stats } from 'node:fs'
import { access, chmod, chown, constants, copyFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codeOf } from '../../base/errors.ts'
import { refusal } from './errors.ts'
import { temporaryUploadName } from './temporaryFile.ts'

/**
 * Writes a person's file as a whole: whoever reads it, and whoever finds it after a power cut, sees the old
 * contents or the new ones. It stays the owner's, with its permissions; its folder must exist.
 */
export async function replaceFile(path: string, contents: string | Uint8Array): Promise<void> {
  const before = await findReplaceable(path)
  await placeThrough(path, before, (temporary) => writeFile(temporary, contents, { flag: 'wx', flush: true }))
}

/** The same with a file that lies ready elsewhere, perhaps on another disk, and is gone afterwards. */
export async function replaceByFile(path: string, ready: string): Promise<void> {
  const before = await findReplaceable(path)
  await placeThrough(path, before, (temporary) =>
    rename(ready, temporary).catch(async (error) => {
      if (codeOf(error) !== 'EXDEV') throw error
      await copyFile(ready, temporary, constants.COPYFILE_EXCL)
      await rm(ready)
    }),
  )
}

async function findReplaceable(path: string): Promise<Stats | null> {
  const before = await stat(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return null
    throw error
  })
  if (before && !before.isFile()) throw refusal('NOT_A_FILE')
  // Taking the place of a write-protected file would need no right to write to it.
  if (before) await access(path, constants.W_OK)
  return before
}

async function placeThrough(
  path: string,
  before: Stats | null,
  write: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = join(dirname(path), temporaryUploadName(path))
  try {
    await write(temporary)
    if (before) {
      await chown(temporary, before.uid, before.gid).catch(() => {})
      await chmod(temporary, before.mode & 0o7777)
    }
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
