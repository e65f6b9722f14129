import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { codeOf } from '../errors.ts'

/** The names in a folder, none where there is no folder. Any other failure is raised: it would pass for an empty one. */
export const readFolder = (folder: string): Promise<string[]> => readdir(folder).catch(noneIfMissing)

/** The same, with what each is. */
export const readFolderEntries = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(noneIfMissing)

function noneIfMissing(error: unknown): [] {
  if (codeOf(error) === 'ENOENT') return []
  throw error
}
