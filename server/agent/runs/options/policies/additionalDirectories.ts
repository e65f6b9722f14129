/*
 * Turns a loosely shaped file access setting into absolute directories, without the working
 * directory itself. Entries are resolved before they are compared, so different spellings of one
 * path count as the same; symbolic links are not followed.
 */
import { resolve } from 'node:path'
import { isRecord } from '../../../../../contracts/isRecord.ts'

const DIRECTORY_LISTS = [
  'additionalDirectories',
  'allowedDirectories',
  'directories',
  'paths',
  'allowedPaths',
]

/** The directories beside the working directory that a run may use, each once, whatever form names them. */
export function normalizeAdditionalDirectories(fileAccess: unknown, workingDir: string): string[] {
  const own = resolve(workingDir)
  const directories = listsIn(fileAccess)
    .filter((entry) => typeof entry === 'string')
    .flatMap((entry) => (entry.trim() ? [resolve(own, entry)] : []))
    .filter((directory) => directory !== own)
  return [...new Set(directories)]
}

function listsIn(fileAccess: unknown): unknown[] {
  if (Array.isArray(fileAccess)) return fileAccess
  // A lone string becomes a list of one; null is wrapped too and falls to the string filter.
  if (!isRecord(fileAccess)) return [fileAccess]
  return DIRECTORY_LISTS.flatMap((name) => {
    const list = fileAccess[name]
    return Array.isArray(list) ? list : []
  })
}
