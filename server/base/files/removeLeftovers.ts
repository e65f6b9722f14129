import type { Dirent } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** What only half-written files are called: those of `writeFileAtomic`, and those of people's uploads. */
const LEFTOVER = /^\.(?:.+\.tmp-\d+-[0-9a-f]{12}|upload-\d{13}-[0-9a-z]{8}(?:\..*)?)$/s

/** Large, and none of ours is ever written in there. */
const PASSED_OVER = ['node_modules', '.git', 'snapshots.git']

/**
 * Removes what killed servers have left half written in a folder and below it: a key may stand in it that was
 * cleared long ago. Whatever this server is writing is younger than the server.
 */
export async function removeLeftovers(folder: string): Promise<void> {
  // A folder that can't be read, or is gone by now, holds nothing that could be removed.
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => [])
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory() && !PASSED_OVER.includes(entry.name)) await removeLeftovers(path)
    if (!entry.isFile() || !LEFTOVER.test(entry.name)) continue
    const { mtimeMs = Number.POSITIVE_INFINITY } = (await stat(path).catch(() => null)) ?? {}
    if (mtimeMs < performance.timeOrigin) await rm(path, { force: true }).catch(() => {})
  }
}
