import { cp, readdir, rename, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Variables } from '../../../../base/processes.ts'

/** The name under which the newest revision is always found. */
export const CURRENT = 'current'

const USUAL_RETENTION = 10

/** How many revisions of a dataset stay on disk; 0 keeps them all. A slip of the pen never deletes anything. */
export function resolveRetention({ KAVRO_MATERIALIZE_RETENTION: stated }: Variables): number {
  return stated && /^\d+$/.test(stated.trim()) ? Number(stated) : USUAL_RETENTION
}

/**
 * Lets `current` lead to a revision, in one step where the disk has links. Where it has none, or where a copy
 * stands already, `current` becomes a copy.
 */
export async function pointCurrentTo(datasetFolder: string, revision: string): Promise<'symlink' | 'copy'> {
  const current = join(datasetFolder, CURRENT)
  const next = join(datasetFolder, `.current.${process.pid}.${Date.now()}`)
  try {
    await rm(next, { recursive: true, force: true })
    await symlink(revision, next, 'dir')
    await rename(next, current)
    return 'symlink'
  } catch {
    await rm(next, { recursive: true, force: true })
  }
  try {
    // Complete before the old one goes, so that a full disk leaves that one standing.
    await cp(join(datasetFolder, revision), next, { recursive: true })
    await rm(current, { recursive: true, force: true })
    await rename(next, current)
  } catch (error) {
    // Half a copy would take up what is left of the disk, and another one at the next attempt.
    await rm(next, { recursive: true, force: true })
    throw error
  }
  return 'copy'
}

/** Removes the oldest revisions and answers their names. The records' own history isn't touched. */
export async function pruneRevisions(
  datasetFolder: string,
  { retention, keep, log }: { retention: number; keep: string; log: Log },
): Promise<string[]> {
  if (retention === 0) return []
  const entries = await readdir(datasetFolder, { withFileTypes: true }).catch(() => [])
  const revisions = entries
    .filter((entry) => entry.isDirectory() && /^\d+$/.test(entry.name))
    .map((entry) => entry.name)
    .sort((a, b) => Number(b) - Number(a))
  const removed: string[] = []
  for (const revision of revisions.slice(retention)) {
    if (revision === keep) continue
    try {
      await rm(join(datasetFolder, revision), { recursive: true })
      removed.push(revision)
    } catch (error) {
      log.warn(`[DatasetMaterializer] revision ${revision} could not be removed:`, messageOf(error))
    }
  }
  return removed
}
