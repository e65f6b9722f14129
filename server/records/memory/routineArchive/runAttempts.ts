import { stat } from 'node:fs/promises'
import { readJsonlLines } from '../../../base/transcript/readJsonlLines.ts'
import { parseLine, sessionIdOf, type TranscriptEntry } from '../../../workspaces/sessions/transcriptEntry.ts'
import type { Attempt } from './attemptEvents.ts'
import type { ArchivedWorkspace, ArchiveRow, RoutineArchiveNeeds, RunStore } from './routineRuns.ts'

const MEGABYTE = 1024 * 1024
const MAX_TRANSCRIPT_BYTES = 64 * MEGABYTE
/** Of screenshots in results only the length is of interest. */
const LINES = {
  maxLineBytes: MEGABYTE,
  clampOversizedLines: { maxStringBytes: MEGABYTE / 4, maxOutputBytes: 8 * MEGABYTE },
}
const MAX_EVENTS = 1000

/**
 * What the agent wrote down in each session of a run, in their order. People may have gone on talking in one of them
 * since: that is no part of the run.
 */
export async function readRunAttempts(
  needs: RoutineArchiveNeeds,
  { projectName }: ArchivedWorkspace,
  store: RunStore,
  { run_id: runId, created_at: endedAt }: ArchiveRow,
): Promise<Attempt[]> {
  const events = store.listRunEvents(runId, MAX_EVENTS)
  const sessions = events.flatMap(({ event_type: type, content }) =>
    content && ['session-created', 'session-resumed'].includes(type) ? [content] : [],
  )
  const userId = needs.routines.resolveRoutineRunUser()?.userId ?? undefined
  const attempts: Attempt[] = []
  for (const sessionId of new Set(sessions)) {
    const entries: TranscriptEntry[] = []
    const files = await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, userId)
    let isWhole = files.length > 0
    for (const file of files) {
      const size = await stat(file).then(
        (stats) => stats.size,
        () => Number.POSITIVE_INFINITY,
      )
      if (size > MAX_TRANSCRIPT_BYTES) {
        isWhole = false
        continue
      }
      for await (const lines of readJsonlLines(file, LINES)) {
        for (const entry of lines.flatMap((line) => parseLine(line).entries)) {
          const isLater = typeof entry.timestamp === 'string' && entry.timestamp > endedAt
          if (sessionIdOf(entry) === sessionId && !isLater) entries.push(entry)
        }
      }
    }
    attempts.push({ entries, isWhole })
  }
  return attempts
}
