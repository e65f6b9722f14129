/*
 * Keeps three logs of what runs do with experiences: the reads, the index a run was shown, and the
 * reminders after a failing tool. The rows name the run, the workspace and the routine but no
 * account, so a question about one person's memories is settled through experience_versions. Reads
 * may repeat within a run and are evened out when they are counted, while index and hint rows go
 * in with OR IGNORE. All methods but one pass through orElse with a value to fall back on, so that
 * a failing log doesn't stop its caller.
 */
import { z } from 'zod'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import type { Log } from '../../../base/log.ts'
import type { GovernanceDatabase } from '../governance/governanceDatabase.ts'
import { atMost, Listed } from '../governance/listed.ts'
import { createOrElse } from '../governance/orElse.ts'
import { type Binding, type EntryKey, type ExperienceRow, OF_BINDING } from './experienceRows.ts'
import type { Scope } from './experienceVersions.ts'

export interface ExperienceRead {
  runId: string | null
  /** The workspace's key. */
  workspaceId: string | null
  handle: string
  entryUri: string
  /**
   * The id of the row in experience_versions. It isn't the number in `version`, which counts
   * within one entry.
   */
  versionId: number
  version: number | null
  contentHash: string | null
  /** Of the version that was read. */
  title: string | null
}

/** A tool has failed in a run, which was then reminded of this. */
export interface ExperienceHint {
  id: number
  runId: string
  workspaceId: string | null
  routineId: string | null
  handle: string
  toolName: string | null
  createdAt: number
}

/**
 * Query parameters arrive as text, so `since` is coerced: '1700' becomes 1700, and a text that is
 * no number is refused.
 */
export const ListedHints = Listed.extend({
  runId: z.string().optional(),
  since: z.coerce.number().optional(),
})
export type ListedHints = z.infer<typeof ListedHints>

export interface IndexSummary {
  total: number
  injected: number
  limit: number
  handles: string[]
  truncatedHandles: string[]
  selection: object | null
}

/** Which experiences runs were shown, have read and were reminded of. A run never fails for want of a trace. */
export interface ExperienceTraces {
  recordExperienceRead(runId: string | null, scope: Scope, read: ExperienceRow): void
  /** The latest first. */
  listExperienceReads(runId: string): ExperienceRead[]
  /** For whoever compares versions; fails when they can't be read. */
  listExperienceReadsForEntry(entry: EntryKey, options: { since: number }): ExperienceRead[]
  /** By handle, in how many runs. */
  countExperienceReadsByHandle(scope: Scope & { since: number }): Map<string, number>
  /** Once for each run. */
  recordExperienceIndex(runId: string, scope: Scope, summary: IndexSummary): void
  /** Whether the run is reminded of it for the first time. */
  recordExperienceHint(runId: string, scope: Scope, hint: { handle: string; toolName: string }): boolean
  /** The latest first. */
  listExperienceHints(binding: Binding, of?: ListedHints): ExperienceHint[]
}

const MAX_OF_RUN = 200
/**
 * Applied behind ORDER BY id DESC, so an entry with more reads loses the oldest ones.
 */
const MAX_OF_ENTRY = 5000

/**
 * Version and hash come from the read itself, as they were at that moment, but the title is looked
 * up in the version's row now. The LEFT JOIN keeps a read whose version can't be found, with a
 * null title.
 */
const READS = `
  SELECT reads.run_id AS runId, reads.workspace_id AS workspaceId, reads.handle, reads.entry_uri AS entryUri,
    reads.version_id AS versionId, reads.version, reads.content_hash AS contentHash, versions.title
  FROM experience_reads AS reads LEFT JOIN experience_versions AS versions ON versions.id = reads.version_id`

export function createExperienceTraces(
  log: Log,
  { exists, prepare }: GovernanceDatabase,
  now: () => number,
): ExperienceTraces {
  const orElse = createOrElse(log)

  return {
    // A plain insert: a run that reads the same experience twice asks for two rows. Whoever counts
    // has to count runs, not rows.
    recordExperienceRead: (runId, { workspaceId, routineId }, read) =>
      orElse(undefined, '经验读取留痕失败', () => {
        insertRow(prepare, 'experience_reads', {
          run_id: runId,
          workspace_id: workspaceId,
          routine_id: routineId,
          handle: read.handle,
          entry_uri: read.entryUri,
          version_id: read.id,
          version: read.version,
          content_hash: read.contentHash,
          read_at: now(),
        })
      }),

    listExperienceReads: (runId) =>
      orElse([], '经验读取留痕读取失败', () =>
        exists()
          ? prepare<ExperienceRead>(`
              ${READS} WHERE reads.run_id = ? ORDER BY reads.id DESC LIMIT ${MAX_OF_RUN}
            `).all(runId)
          : [],
      ),

    // Goes without orElse, since an empty list would look like an entry that nobody has read. The
    // account and the user are taken from the joined version, and IS lets a null match a null,
    // which = would not.
    listExperienceReadsForEntry: ({ entryUri, accountId, ovUserId }, { since }) =>
      prepare<ExperienceRead>(`
        ${READS} WHERE reads.entry_uri = ? AND versions.account_id IS ? AND versions.ov_user_id IS ?
          AND reads.read_at >= ?
        ORDER BY reads.id DESC LIMIT ${MAX_OF_ENTRY}
      `).all(entryUri, accountId, ovUserId, since),

    countExperienceReadsByHandle: ({ workspaceId, routineId, since }) =>
      orElse(new Map(), '经验读取次数读取失败', () => {
        // A read without a run counts as a run of its own, under a made-up name such as 'read 7'.
        // Two reads by run-1 and two without a run give 1 + 2 = 3; without COALESCE the last two
        // would not be counted at all.
        const rows = prepare<{ handle: string; runs: number }>(`
          SELECT handle, COUNT(DISTINCT COALESCE(run_id, 'read ' || id)) AS runs FROM experience_reads
          WHERE workspace_id = ? AND routine_id = ? AND read_at >= ? GROUP BY handle
        `).all(workspaceId, routineId, since)
        return new Map(rows.map(({ handle, runs }) => [handle, runs]))
      }),

    recordExperienceIndex: (runId, { workspaceId, routineId }, summary) =>
      orElse(undefined, '经验索引留痕失败(不影响运行)', () => {
        // The two lists are stored as JSON text. A null selection stays null in the database, as
        // && leaves it alone; stringified, it would become the text 'null'. The first row of a run
        // is kept when a second one conflicts with it.
        insertRow(
          prepare,
          'experience_index_log',
          {
            run_id: runId,
            workspace_id: workspaceId,
            routine_id: routineId,
            total: summary.total,
            injected: summary.injected,
            handles: JSON.stringify(summary.handles),
            truncated_handles: JSON.stringify(summary.truncatedHandles),
            selection: summary.selection && JSON.stringify(summary.selection),
            created_at: now(),
          },
          'INSERT OR IGNORE',
        )
      }),

    // The answer of the insert is the answer of the method: false when the row was already there.
    // A failure gives false too, so then the run isn't taken for one that is reminded for the
    // first time.
    recordExperienceHint: (runId, { workspaceId, routineId }, { handle, toolName }) =>
      orElse(false, '经验提示留痕失败(不影响运行)', () =>
        insertRow(
          prepare,
          'experience_hint_log',
          {
            run_id: runId,
            workspace_id: workspaceId,
            routine_id: routineId,
            handle,
            tool_name: toolName,
            created_at: now(),
          },
          'INSERT OR IGNORE',
        ),
      ),

    // A null `runId` or `since` compares the column with itself, which switches that filter off.
    // Hints carry no account, so only those pass whose handle occurs among the versions of this
    // binding. Versions that have no handle yet let nothing through.
    listExperienceHints: ({ accountId, ovUserId }, { runId = null, since = null, limit = 1000 } = {}) =>
      orElse([], '经验提示留痕读取失败', () =>
        exists()
          ? prepare<ExperienceHint>(`
              SELECT id, run_id AS runId, workspace_id AS workspaceId, routine_id AS routineId, handle,
                tool_name AS toolName, created_at AS createdAt
              FROM experience_hint_log
              WHERE run_id = COALESCE(?, run_id) AND created_at >= COALESCE(?, created_at)
                AND handle IN (SELECT handle FROM experience_versions WHERE ${OF_BINDING})
              ORDER BY id DESC LIMIT ?
            `).all(runId, since, accountId, ovUserId, atMost(limit, 5000))
          : [],
      ),
  }
}
