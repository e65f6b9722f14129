import { lstat, mkdir, realpath } from 'node:fs/promises'
import { parse } from 'node:path'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { codeOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'

/** Files that are brought to a work lie in a folder of its own, below that of its workspace. */

const outside = () => new WorkError('WORK_INPUT_UNAVAILABLE', '工作收件目录不在目标空间内')

/** Whether the path leads where it says, without a link on the way. */
export const isOwnFolder = async (path: string) =>
  (await realpath(path).catch(() => null)) === path && (await lstat(path)).isDirectory()

/** Below a real path. Fails when a link leads out of the workspace, and writes nothing there. */
export async function makeOwnFolder(path: string): Promise<void> {
  if (await isOwnFolder(path)) return
  await makeOwnFolder(parse(path).dir)
  // Somebody else may bring something at the same moment.
  await mkdir(path).catch((error) => {
    if (codeOf(error) !== 'EEXIST') throw error
  })
  if (!(await isOwnFolder(path))) throw outside()
}

const MOST_NAME_CHARS = 80

/** A plain name that any disk takes. */
export function cleanName(given: string, otherwise = 'attachment'): string {
  const { name, ext } = parse(given.replace(/[\u0000-\u001f/\\:*?"<>|]/g, '').trim())
  return firstCharacters(name, MOST_NAME_CHARS).trim() + firstCharacters(ext, 20) || otherwise
}
