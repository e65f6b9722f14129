import {
  HANDED_IN_DIRS,
  OS_JUNK_FILES,
  SYSTEM_STATE_DIRS,
  SYSTEM_STATE_FILES,
} from '../../base/files/systemPaths.ts'
import { DELIVERY_ERROR_CODES, DeliveryError, type DeliveryErrorCode } from './deliveryError.ts'

const MAX_PATH_LENGTH = 1024
const MAX_SEGMENT_LENGTH = 255

/** Nothing below them is anybody's result, at any depth. */
const SYSTEM_DIRECTORIES = new Set<string>([...SYSTEM_STATE_DIRS, ...HANDED_IN_DIRS, '.git', 'node_modules'])

/**
 * A path from outside in its one form: relative to the workspace, parted by "/", without "." or "..".
 * Percent signs are ordinary characters; nothing is decoded or repaired.
 */
export function normalizeRelativePath(
  input: unknown,
  options: { allowEmpty?: boolean; code?: DeliveryErrorCode; field?: string } = {},
): string {
  const { allowEmpty = false, code = DELIVERY_ERROR_CODES.DECLARATION_INVALID, field = 'path' } = options
  const refuse = (why: string) => new DeliveryError(code, `${field}${why}`, { field })

  if (typeof input !== 'string') throw refuse(' 必须是字符串')
  if (input.includes('\0')) throw refuse(' 含 NUL')
  if (input.includes('\\')) throw refuse(' 不能含反斜杠')
  if (/^(?:\/|[a-z]:)/i.test(input)) throw refuse(' 必须是相对路径')
  let end = input.length
  while (input[end - 1] === '/') end--
  const path = input.slice(0, end)
  if (path === '') {
    if (allowEmpty) return ''
    throw refuse(' 不能为空')
  }
  if (path.length > MAX_PATH_LENGTH) throw refuse(' 过长')
  for (const segment of path.split('/')) {
    if (segment === '') throw refuse(' 含空路径段')
    if (segment === '.' || segment === '..') throw refuse(' 含 . 或 .. 段')
    if (segment.length > MAX_SEGMENT_LENGTH) throw refuse(' 路径段过长')
  }
  return path
}

/**
 * Whether a file is the platform's own and is never delivered. Only folders on the way are compared with the
 * lists of folders: whoever asks about a folder appends a file name.
 */
export function isSystemMemberPath(
  workspaceRelativePath: string,
  { extraSystemPrefixes = [] }: { extraSystemPrefixes?: readonly string[] } = {},
): boolean {
  const directories = workspaceRelativePath.split('/')
  const name = directories.pop()!
  return (
    OS_JUNK_FILES.includes(name) ||
    (directories.length === 0 && SYSTEM_STATE_FILES.includes(name)) ||
    directories.some((directory) => SYSTEM_DIRECTORIES.has(directory)) ||
    extraSystemPrefixes.some((prefix) => isSameOrBelow(workspaceRelativePath, prefix))
  )
}

/** Both in their normal form. "outputs/weekly-2" isn't below "outputs/weekly". */
export function isBelow(path: string, folder: string): boolean {
  return path.startsWith(`${folder}/`)
}

export function isSameOrBelow(path: string, folder: string): boolean {
  return path === folder || isBelow(path, folder)
}

/** `a/b/c` lies in `a` and `a/b`. */
export const foldersAbove = (path: string): string[] =>
  [...path.matchAll(/\/(?!$)/g)].map(({ index }) => path.slice(0, index))
