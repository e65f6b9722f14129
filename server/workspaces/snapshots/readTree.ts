import { GitError } from '../../base/git/runGit.ts'
import { assertSafeRef } from '../../base/git/safeRef.ts'
import { refUnavailable } from './errors.ts'
import { listNotes, readNote } from './largeFiles.ts'
import type { SnapshotRepository } from './repository.ts'

export interface TreeEntry {
  /** As git prints it: 100644, 100755 for a program, 120000 for a link, 160000 for a nested repository. */
  mode: string
  type: string
  oid: string
  /** None for a nested repository. */
  size: number | null
  path: string
}

/** The full id of the commit that a reference names; fails with git's message when it names none. */
export async function resolveCommit(repository: SnapshotRepository, ref: string): Promise<string> {
  return (await repository.read(['rev-parse', '--verify', `${assertSafeRef(ref)}^{commit}`])).trim()
}

export async function snapshotRefExists(repository: SnapshotRepository, ref: string): Promise<boolean> {
  return resolveCommit(repository, ref).then(
    () => true,
    () => false,
  )
}

/** Whether one protection point was taken before another. */
export async function isEarlierSnapshot(
  repository: SnapshotRepository,
  earlier: string,
  later: string,
): Promise<boolean> {
  if (!(await snapshotRefExists(repository, later))) return false
  // A new repository begins with the state at which the old one ended.
  if (!(await snapshotRefExists(repository, earlier))) return true
  const between = `${assertSafeRef(earlier)}..${assertSafeRef(later)}`
  return (await repository.read(['rev-list', '--max-count=1', between])).trim() !== ''
}

/** Lists what a protection point holds, all of it or what lies under a path. */
export async function listSnapshotTree(
  repository: SnapshotRepository,
  ref: string,
  prefix?: string | null,
): Promise<TreeEntry[]> {
  const args = ['ls-tree', '-r', '-l', '-z', '--full-tree', assertSafeRef(ref)]
  try {
    return await readEntries(repository, prefix ? [...args, '--', prefix] : args)
  } catch (error) {
    throw isUnknownRef(error) ? refUnavailable('snapshot ref is not available', error) : error
  }
}

/** What a protection point has at one path; null when there is nothing. */
export async function findEntry(
  repository: SnapshotRepository,
  ref: string,
  path: string,
): Promise<TreeEntry | null> {
  const args = ['ls-tree', '-l', '-z', '--full-tree', assertSafeRef(ref), '--', path]
  return (await readEntries(repository, args)).find((entry) => entry.path === path) ?? null
}

/** A reference that the repository doesn't hold, or no longer since it was replaced by a new one. */
export function isUnknownRef(error: unknown): boolean {
  return (
    error instanceof GitError &&
    /not a valid object|bad (object|revision)|not a tree object|needed a single revision/i.test(error.message)
  )
}

async function readEntries(repository: SnapshotRepository, args: string[]): Promise<TreeEntry[]> {
  const entries = parseEntries(await repository.list(args))
  const notes = await listNotes(repository.repoDir)
  for (const entry of entries) {
    // Git knows how long the note is, not the file.
    if (notes.has(entry.oid)) entry.size = (await readNote(repository.repoDir, entry.oid))!.size
  }
  return entries
}

function parseEntries(records: string[]): TreeEntry[] {
  return records.flatMap((record) => {
    const tab = record.indexOf('\t')
    if (tab === -1) return []
    const [mode = '', type = '', oid = '', size = ''] = record.slice(0, tab).split(/\s+/)
    return {
      mode,
      type,
      oid,
      size: /^\d+$/.test(size) ? Number(size) : null,
      path: record.slice(tab + 1).toWellFormed(),
    }
  })
}
