import { isAbsolute, normalize, relative } from 'node:path'
import { OS_JUNK_FILES, SYSTEM_STATE_DIRS, SYSTEM_STATE_FILES } from '../../../base/systemPaths.ts'

const HIDDEN_FOLDERS: readonly string[] = [...SYSTEM_STATE_DIRS, '.git', 'node_modules']
const HIDDEN_FILES: readonly string[] = [...SYSTEM_STATE_FILES, ...OS_JUNK_FILES]

/** The path below the workspace under which a file counts as the user's; null for every other file. */
export function userEvidencePath(file: string, root: string): string | null {
  if (!file) return null
  const path = (isAbsolute(file) ? relative(root, file) : normalize(file)).replaceAll('\\', '/')
  const parts = path.split('/')
  const isOutside = path === '' || path === '.' || parts[0] === '..' || isAbsolute(path)
  const isHidden = parts.some((part) => HIDDEN_FOLDERS.includes(part)) || HIDDEN_FILES.includes(parts.at(-1)!)
  return isOutside || isHidden ? null : path
}
