import type { SessionMetadata } from './sessionMetadata.ts'

/** Which sessions a list shows: those in use, those put away, or both. */
export type ArchiveFilter = 'exclude' | 'only' | 'include'

export function passesArchiveFilter(filter: unknown, isArchived: boolean): boolean {
  return filter === 'include' || isArchived === (filter === 'only')
}

/** A session that went on after it was put away is in use again. Times are in milliseconds. */
export function isSessionArchived(entry: SessionMetadata | undefined, lastActivity: number): boolean {
  return Date.parse(entry?.archivedAt ?? '') >= (lastActivity || 0)
}
