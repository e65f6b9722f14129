/*
 * Searches each folder of the path in order, under both names, for a program and throws when there
 * is none.
 */
import { delimiter, join } from 'node:path'
import { isProgram } from '../../../server/base/files/isProgram.ts'

const NAMES = ['chromium', 'chromium-browser']

export function findChromium(path = ''): string {
  const candidates = path.split(delimiter).flatMap((folder) => NAMES.map((name) => join(folder, name)))
  const found = candidates.find(isProgram)
  if (!found) throw new Error('没有找到 Chromium。请先安装它，再重新启动应用。')
  return found
}
