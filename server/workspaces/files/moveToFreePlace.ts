import { lstatSync } from 'node:fs'
import { constants, copyFile, link, lstat, readdir, rename, unlink } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { codeOf } from '../../base/errors.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import { refusal } from './errors.ts'
import { removeUntouchedFile } from './removeUntouched.ts'

/**
 * Moves a file or folder, and fails when something is at the new place already: a plain rename would replace it.
 * Only a file can get to another disk, as an upload does for a folder that lies on one of its own.
 */
export async function moveToFreePlace(from: string, to: string): Promise<void> {
  if ((await lstat(from)).isFile() && (await hasDuplicated(from, to))) {
    // What somebody has saved under the old name by now is a new file, and stays.
    await removeUntouchedFile(from, (_, now = from) => isDuplicate(now, to)).catch(async (error) => {
      // An open file may be held fast. Under both names, whoever changes the one could change the other.
      await unlink(to).catch(() => {})
      throw error
    })
    return
  }
  if (await isTaken(from, to)) throw refusal('NAME_TAKEN')
  await rename(from, to)
}

/**
 * Gives the file a second name, or on another disk a copy; unlike a look before a rename, neither can be overtaken
 * by whoever writes there in between. Not every file system knows second names.
 */
async function hasDuplicated(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to).catch((error) => {
      if (codeOf(error) !== 'EXDEV') throw error
      return copyFile(from, to, constants.COPYFILE_EXCL)
    })
    return true
  } catch (error) {
    if (['EEXIST', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK'].includes(codeOf(error) ?? '')) {
      return false
    }
    throw error
  }
}

/** A copy lies on another disk. */
function isDuplicate(from: string | Buffer, to: string): boolean {
  const [first, second] = [lstatSync(from, { bigint: true }), lstatSync(to, { bigint: true })]
  return first.ino === second.ino || first.dev !== second.dev
}

/** Where case doesn't matter, an item's own name in other letters leads to the item itself: that is free. */
export async function isTaken(from: string, to: string): Promise<boolean> {
  if (!(await entryAt(to))) return false
  const [item, there] = await Promise.all([lstat(from, { bigint: true }), lstat(to, { bigint: true })])
  if (item.ino !== there.ino || item.dev !== there.dev) return true
  return (await readdir(dirname(to))).includes(basename(to))
}
