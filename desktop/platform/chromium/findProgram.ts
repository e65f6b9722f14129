import { delimiter, join } from 'node:path'
import { isProgram } from '../../../server/base/files/isProgram.ts'

export const CHROMIUM = ['chromium', 'chromium-browser']

/** Where the first program with one of these names lies on the path. */
export function findProgram(names: string[], path = ''): string | undefined {
  const candidates = path.split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)))
  return candidates.find(isProgram)
}
