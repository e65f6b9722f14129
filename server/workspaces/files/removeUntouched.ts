import { linkSync, lstatSync, renameSync, rmdirSync, rmSync, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { codeOf } from '../../base/errors.ts'
import { letGoAtOnce } from '../../base/files/letGoAtOnce.ts'
import { bytesOf, entriesIn, type IsUntouched } from '../../base/files/rememberFiles.ts'
import { temporaryUploadName } from './temporaryFile.ts'

/** Nobody else is served meanwhile. */
const REMOVALS_IN_A_ROW = 50

/**
 * Removes a file, or a folder with all that is in it. What somebody has saved there since stays: then the answer is
 * false.
 */
export async function removeUntouched(path: string | Buffer, isUntouched: IsUntouched): Promise<boolean> {
  if (!lstatSync(path).isDirectory()) return removeUntouchedFile(path, isUntouched)
  if (removeEmptyFolder(path)) return true
  let isAll = true
  for (const [index, entry] of entriesIn(path).entries()) {
    if (index % REMOVALS_IN_A_ROW === 0) await nextTurn()
    const isGone = await removeUntouched(entry, isUntouched).catch((error) => {
      if (codeOf(error) === 'ENOENT') return true
      throw error
    })
    isAll &&= isGone
  }
  return isAll && removeEmptyFolder(path)
}

/**
 * The same for what can only be a file. It is moved aside for its last look, since agents and other programs save at any
 * moment. Whatever a kill leaves there, no protection point takes for a file of the workspace.
 */
export function removeUntouchedFile(path: string | Buffer, isUntouched: IsUntouched): Promise<boolean> {
  return letGoAtOnce(path, (status) => {
    if (!isUntouched(path)) return false
    // Fails, as it should; a rename would not.
    if (status?.isDirectory()) unlinkSync(path)
    const aside = besideOf(path)
    renameSync(path, aside)
    let isGone = false
    try {
      if (isUntouched(path, aside)) {
        unlinkSync(aside)
        isGone = true
      }
    } finally {
      if (!isGone) bringBack(aside, path)
    }
    return isGone
  })
}

function besideOf(path: string | Buffer): Buffer {
  const folder = dirname(bytesOf(path).toString('latin1'))
  return Buffer.from(join(folder, temporaryUploadName('')), 'latin1')
}

/** Where somebody has saved once more by now, that is the newer one. */
function bringBack(aside: Buffer, path: string | Buffer): void {
  try {
    linkSync(aside, path)
  } catch (error) {
    // Not every file system knows second names.
    if (codeOf(error) !== 'EEXIST') renameSync(aside, path)
  }
  rmSync(aside, { force: true })
}

function removeEmptyFolder(path: string | Buffer): boolean {
  try {
    rmdirSync(path)
    return true
  } catch (error) {
    if (['ENOTEMPTY', 'EEXIST'].includes(codeOf(error) ?? '')) return false
    throw error
  }
}
