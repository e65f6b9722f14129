/*
 * Sums up how the runs of the last 30 days that read one experience have ended, so that its
 * versions can be compared. Readings come from the traces and outcomes from the run stores of the
 * workspaces; the two are joined by run id and counted for each version. Runs without an outcome
 * are not dropped but counted as missing.
 */
import { countBy } from '../../../base/data/countBy.ts'
import type { EntryKey } from './experienceRows.ts'
import type { ExperienceTraces } from './experienceTraces.ts'

/** How a run has ended. */
interface RunOutcome {
  runId: string
  execution: string
  delivery: string
  business: string
}

export interface RunOutcomesNeeds {
  routines: {
    hasRunStore(workspacePath: string): boolean
    getRunStore(workspacePath: string): { listRunOutcomes(runIds: readonly string[]): readonly RunOutcome[] }
  }
}

const WINDOW_DAYS = 30
/** Fewer say nothing about a version. */
const MIN_RUNS = 10
/**
 * Gives the counts fixed keys: a value that didn't occur appears as 0, and one not listed here is
 * left out although its run is still counted.
 */
const VALUES = {
  execution: ['success', 'failed', 'timeout', 'canceled'],
  delivery: ['delivered', 'held', 'blocked', 'failed', 'none'],
  business: ['correct', 'incorrect', 'partial', 'not_performed', 'unknown'],
} as const

/** How the runs went that had read an experience, version by version, newest first. */
export function summarizeExperienceOutcomes(
  entry: EntryKey,
  needs: RunOutcomesNeeds,
  parts: Pick<ExperienceTraces, 'listExperienceReadsForEntry'> & {
    now: number
    /** By the workspace's key; null for one that isn't there. */
    folderOf(workspaceId: string): string | null
  },
) {
  const since = parts.now - WINDOW_DAYS * 24 * 3_600_000
  const reads = parts.listExperienceReadsForEntry(entry, { since }).filter(({ runId }) => runId)
  const outcomes = new Map<string, RunOutcome>()
  // Grouped so that the store of each workspace is asked once for all its runs.
  for (const [workspaceId, some] of Map.groupBy(reads, (read) => read.workspaceId)) {
    for (const outcome of outcomesIn(
      workspaceId,
      some.map(({ runId }) => String(runId)),
    )) {
      outcomes.set(outcome.runId, outcome)
    }
  }

  // A workspace that is null, has no folder or has no run store gives an empty list. So does a
  // store that throws, which keeps the outcomes from the others.
  function outcomesIn(workspaceId: string | null, runIds: string[]): readonly RunOutcome[] {
    const folder = workspaceId && parts.folderOf(workspaceId)
    try {
      if (!folder || !needs.routines.hasRunStore(folder)) return []
      return needs.routines.getRunStore(folder).listRunOutcomes([...new Set(runIds)])
    } catch {
      // They count as runs of which nothing is known.
      return []
    }
  }

  const versions = [...Map.groupBy(reads, ({ versionId }) => versionId).values()].map((some) => {
    const { versionId, version, contentHash } = some[0]!
    // Reading a version three times in one run makes one run here.
    const runs = new Set(some.map(({ runId }) => String(runId)))
    const known = [...runs].flatMap((runId) => outcomes.get(runId) ?? [])
    const countOf = (layer: keyof typeof VALUES) => {
      const counted = countBy(known, (outcome) => outcome[layer])
      return Object.fromEntries(VALUES[layer].map((value) => [value, counted[value] ?? 0]))
    }
    // With 12 runs and 9 known outcomes, missingOutcome is 3 and insufficient is false: it
    // compares all 12 runs with the minimum, not the 9 known ones.
    return {
      versionId,
      version,
      contentHash,
      runs: runs.size,
      execution: countOf('execution'),
      delivery: countOf('delivery'),
      business: countOf('business'),
      missingOutcome: runs.size - known.length,
      insufficient: runs.size < MIN_RUNS,
    }
  })
  // A run without an outcome that has read two versions adds 2 to the total. Versions without a
  // number sort as 0, behind the higher ones.
  return {
    windowDays: WINDOW_DAYS,
    minRuns: MIN_RUNS,
    missingOutcome: versions.reduce((sum, { missingOutcome }) => sum + missingOutcome, 0),
    versions: versions.sort((one, other) => (other.version ?? 0) - (one.version ?? 0)),
  }
}
