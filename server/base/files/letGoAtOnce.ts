import { lstatSync, type Stats } from 'node:fs'
import { open } from 'node:fs/promises'
import { WITHOUT_WAITING } from './openMode.ts'

/** To give back the room of a larger one takes long enough to hold up the server. */
const LARGE_BYTES = 32 * 1024 * 1024

/**
 * Removes or replaces a file with the synchronous functions that `change` calls, so that nothing comes between its last
 * look at the file and that. The disk only has to give back the room once nobody has the file open.
 */
export async function letGoAtOnce<T>(
  path: string | Buffer,
  change: (status: Stats | undefined) => T,
): Promise<T> {
  const status = lstatSync(path, { throwIfNoEntry: false })
  if (!status?.isFile() || status.size < LARGE_BYTES) return change(status)
  const file = await open(path, WITHOUT_WAITING).catch(() => null)
  try {
    return change(status)
  } finally {
    await file?.close()
  }
}
