import { readdir, rmdir } from 'node:fs/promises'
import { bytesOf } from './rememberFiles.ts'

/** Removes a folder with those in it, but for whatever leads to a file. */
export async function removeEmptyFolders(folder: string | Buffer): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true, encoding: 'buffer' }).catch(() => [])
  for (const entry of entries) {
    if (entry.isDirectory()) await removeEmptyFolders(Buffer.concat([bytesOf(folder), SLASH, entry.name]))
  }
  await rmdir(folder).catch(() => {})
}

const SLASH = Buffer.from('/')
