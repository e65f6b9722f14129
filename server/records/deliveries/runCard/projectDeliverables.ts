/*
 * Turns the run summaries kept in session metadata into one list of files that still exist, newest
 * first. Candidates are gathered and sorted in memory; then up to 600 of them are taken one by one
 * through the current path from versions, resolvePath and exists. Whatever drops out on the way is
 * counted in stats, so a short list can be explained.
 */
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Versions } from '../../versions/index.ts'
import { lastSegment } from '../declaration/declaration.ts'

const DEFAULT_DELIVERABLE_LIMIT = 100
const MAX_DELIVERABLE_LIMIT = 500
/** Each costs a look at the disk. */
const MAX_ARCHIVE_CANDIDATES = 600

interface ArchivedDeliverable {
  path: string
  name: string
  matchedBy: unknown
  runId: unknown
  sessionId: unknown
  createdAt: unknown
}

export interface DeliverablesNeeds {
  versions: Pick<Versions, 'getFileObject'>
}

export interface DeliverablesLook {
  limit?: unknown
  /** Fails for a path that leads out of the workspace. */
  resolvePath: (path: string) => string
  exists: (path: string) => Promise<boolean>
}

/**
 * The latest files that the runs of a workspace have made for their user and that are still there, wherever people have
 * put them.
 */
export async function aggregateProjectDeliverables(
  { versions }: DeliverablesNeeds,
  sessionMetadata: Record<string, object>,
  { limit: wanted, resolvePath, exists }: DeliverablesLook,
) {
  const limit = Number.parseInt(String(wanted), 10)
  // NaN fails the comparison, so 'abc', '0' and a missing limit all give 100, while '9999' is cut
  // to 500.
  const shown = limit > 0 ? Math.min(limit, MAX_DELIVERABLE_LIMIT) : DEFAULT_DELIVERABLE_LIMIT
  const { candidates, stats } = collectDeliverableCandidates(sessionMetadata)
  const capped = candidates.length > MAX_ARCHIVE_CANDIDATES
  const found = new Map<string, ArchivedDeliverable>()
  let missing = 0
  let outOfRoot = 0
  for (const { fileId, ...candidate } of candidates.slice(0, MAX_ARCHIVE_CANDIDATES)) {
    const path = (fileId && versions.getFileObject(fileId)?.path) || candidate.path
    // Two candidates can lead to one path after a rename. The newer comes first and wins, which is
    // why the loop goes in order and waits for each look.
    if (found.has(path)) continue
    let place: string
    try {
      place = resolvePath(path)
    } catch {
      outOfRoot++
      continue
    }
    if (await exists(place).catch(() => false)) {
      found.set(path, { ...candidate, path, name: lastSegment(path) })
    } else missing++
  }
  return {
    deliverables: [...found.values()].slice(0, shown),
    total: found.size,
    truncated: capped || found.size > shown,
    stats: { ...stats, candidates: candidates.length, missing, outOfRoot, capped },
  }
}

/** Each file once, as the newest run tells of it; what was undone doesn't count. */
function collectDeliverableCandidates(sessionMetadata: Record<string, object>) {
  const newest = new Map<string, Omit<ArchivedDeliverable, 'name'> & { fileId: string; time: number }>()
  const stats = { summaries: 0, undoneSkipped: 0, entries: 0 }
  for (const [sessionKey, metadata] of Object.entries(sessionMetadata)) {
    for (const summary of listIn(metadata, 'runChangeSummaries')) {
      stats.summaries++
      if (summary.undone === true) {
        stats.undoneSkipped++
        continue
      }
      const { runId = null, sessionId = sessionKey, createdAt = null } = summary
      // A missing or unreadable date counts as 0, the oldest. The -1 used below for a file not yet
      // seen lets such an entry in; at equal times the first one met stays.
      const time = Date.parse(String(createdAt)) || 0
      for (const entry of listIn(summary, 'deliverables')) {
        // './a' and 'a' must give the same key, or a file without an id would be listed twice.
        const path = textOf(entry.path).replaceAll('\\', '/').replace(/^\.\//, '')
        if (path === '') continue
        stats.entries++
        // Earlier releases didn't note which file it is.
        const fileId = textOf(entry.fileId)
        if (time <= (newest.get(fileId || path)?.time ?? -1)) continue
        const { matchedBy = null } = entry
        newest.set(fileId || path, { fileId, path, matchedBy, runId, sessionId, createdAt, time })
      }
    }
  }
  // Newest first is what the later cuts rely on: the cap drops the oldest candidates, and the
  // limit the oldest files found. Equal times are ordered by path.
  const candidates = [...newest.values()]
    .sort((a, b) => b.time - a.time || a.path.localeCompare(b.path))
    .map(({ time: _, ...candidate }) => candidate)
  return { candidates, stats }
}

const listIn = (value: unknown, field: string): Record<string, unknown>[] => {
  const list = isJsonObject(value) ? value[field] : null
  return Array.isArray(list) ? list.filter(isJsonObject) : []
}
