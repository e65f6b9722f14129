import { chmod, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf } from '../../../server/base/errors.ts'

/** Also removes folders that were copied with the note that nothing in them may change. */
export async function removeTree(path: string): Promise<void> {
  try {
    await rm(path, { recursive: true, force: true })
  } catch (error) {
    if (codeOf(error) !== 'EACCES') throw error
    await allowChanges(path)
    await rm(path, { recursive: true, force: true })
  }
}

async function allowChanges(folder: string): Promise<void> {
  await chmod(folder, 0o700)
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await allowChanges(join(folder, entry.name))
  }
}
