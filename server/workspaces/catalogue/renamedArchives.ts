import { lstat } from 'node:fs/promises'
import { stringOf } from '../../base/data/jsonValues.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import type { ProjectConfig } from './projectConfig.ts'

/** What a folder keeps when people rename it; null for a link, and where the disk can't tell it from a later one. */
export async function folderIdOf(folder: string): Promise<string | null> {
  const facts = await lstat(folder).catch(() => null)
  return facts?.isDirectory() && facts.birthtimeMs ? `${facts.ino}-${facts.birthtimeMs}` : null
}

/**
 * Whether a folder that nobody has configured is an archived workspace under another name: it stays off the list until
 * somebody adds it, or its routines would begin again.
 */
export async function isRenamedArchive(folder: string, config: ProjectConfig): Promise<boolean> {
  const archived = Object.values(config).filter((entry) => entry.deleted && entry.folderId)
  if (archived.length === 0) return false
  const id = await folderIdOf(folder)
  const mark = archived.find(({ folderId }) => folderId === id)
  return mark !== undefined && !(await pathExists(stringOf(mark.originalPath)))
}
