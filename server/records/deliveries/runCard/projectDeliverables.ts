import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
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

interface Look {
  limit?: unknown
  /** Fails for a path that leads out of the workspace. */
  resolvePath: (path: string) => string
  exists: (path: string) => Promise<boolean>
}

/** The latest files that the runs of a workspace have made for their user and that are still there. */
export async function aggregateProjectDeliverables(
  sessionMetadata: Record<string, object>,
  { limit: wanted, resolvePath, exists }: Look,
) {
  const limit = Number.parseInt(String(wanted), 10)
  const shown = limit > 0 ? Math.min(limit, MAX_DELIVERABLE_LIMIT) : DEFAULT_DELIVERABLE_LIMIT
  const { candidates, stats } = collectDeliverableCandidates(sessionMetadata)
  const capped = candidates.length > MAX_ARCHIVE_CANDIDATES
  const found: ArchivedDeliverable[] = []
  let missing = 0
  let outOfRoot = 0
  for (const candidate of candidates.slice(0, MAX_ARCHIVE_CANDIDATES)) {
    let path: string
    try {
      path = resolvePath(candidate.path)
    } catch {
      outOfRoot++
      continue
    }
    if (await exists(path).catch(() => false)) found.push(candidate)
    else missing++
  }
  return {
    deliverables: found.slice(0, shown),
    total: found.length,
    truncated: capped || found.length > shown,
    stats: { ...stats, candidates: candidates.length, missing, outOfRoot, capped },
  }
}

/** Each path once, as the newest run tells of it; what was undone doesn't count. */
function collectDeliverableCandidates(sessionMetadata: Record<string, object>) {
  const newest = new Map<string, ArchivedDeliverable & { time: number }>()
  const stats = { summaries: 0, undoneSkipped: 0, entries: 0 }
  for (const [sessionKey, metadata] of Object.entries(sessionMetadata)) {
    for (const summary of listIn(metadata, 'runChangeSummaries')) {
      stats.summaries++
      if (summary.undone === true) {
        stats.undoneSkipped++
        continue
      }
      const { runId = null, sessionId = sessionKey, createdAt = null } = summary
      const time = Date.parse(String(createdAt)) || 0
      for (const entry of listIn(summary, 'deliverables')) {
        const path = textOf(entry.path).replaceAll('\\', '/').replace(/^\.\//, '')
        if (path === '') continue
        stats.entries++
        if (time <= (newest.get(path)?.time ?? -1)) continue
        const { matchedBy = null } = entry
        newest.set(path, { path, name: lastSegment(path), matchedBy, runId, sessionId, createdAt, time })
      }
    }
  }
  const candidates = [...newest.values()]
    .sort((a, b) => b.time - a.time || a.path.localeCompare(b.path))
    .map(({ time: _, ...candidate }) => candidate)
  return { candidates, stats }
}

const listIn = (value: unknown, field: string): Record<string, unknown>[] => {
  const list = isJsonObject(value) ? value[field] : null
  return Array.isArray(list) ? list.filter(isJsonObject) : []
}
