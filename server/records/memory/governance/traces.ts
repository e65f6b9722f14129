/*
 * Keeps two logs in the governance database: memory_source_map says which archive touched a
 * memory, memory_injection_log which conversation was given it. Writers drop empty URIs and store
 * the rest in one transaction; readers that take a URI normalize it as the writers did, so that
 * both meet on the same key. Reads and writes go through orElse with a value to answer instead,
 * while forgetTraces runs bare and leaves failures to its caller.
 */
import type { Environment } from '../../../base/environment.ts'
import type { GovernanceDatabase } from './governanceDatabase.ts'
import { normalizeMemoryUri } from './memoryUris.ts'
import { createOrElse } from './orElse.ts'

/** Which archive has made, changed or deleted a memory. */
export interface SourceEntry {
  memoryUri: string
  op: 'add' | 'update' | 'delete'
  archiveUri: string
  sessionRef: string | null
  runId: string | null
  conversationId: string | null
  /** The workspace's key. */
  workspaceId: string | null
  extractedAt: string | number | null
}

/**
 * One memory within one conversation: times counts its log rows, lastInjectedAt is the newest of
 * their millisecond stamps.
 */
interface ConversationInjection {
  uri: string
  lastInjectedAt: number
  times: number
}

/** Where memories came from, and into which conversations they went. Traces alone: whoever leaves one never fails. */
export type MemoryTraces = ReturnType<typeof createMemoryTraces>

const DAY_MS = 24 * 60 * 60_000
const STATISTICS_DAYS = 30

/**
 * The owner comes as a function and is called when a query runs, so nothing here holds on to an
 * earlier answer.
 */
export function createMemoryTraces(
  { log }: Pick<Environment, 'log'>,
  { exists, prepare, transaction }: GovernanceDatabase,
  owner: () => string,
) {
  const orElse = createOrElse(log)

  return {
    /** Answers how many. `whose` says whose memories they were when the archive was made. */
    recordSourceMapEntries: (entries: readonly SourceEntry[], whose: string): number => {
      // An empty list ends here, before a transaction is opened. The answer counts entries, not
      // rows: two entries with the same memory, archive and owner answer 2 and leave one row.
      const known = entries.filter(({ memoryUri }) => memoryUri)
      if (known.length === 0) return 0
      return orElse(0, 'source_map 写入失败(留痕丢失,不影响主链路)', () =>
        transaction(() => {
          for (const entry of known) {
            // A repeated archive overwrites everything but the key and created_at. Written at 1000
            // and again at 5000, the row still says 1000, so getSourcesForUri orders by the first
            // writing.
            prepare(
              `INSERT INTO memory_source_map
                 (owner, memory_uri, op, archive_uri, session_ref, run_id, conversation_id, workspace_id,
                  extracted_at, created_at)
               VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
               ON CONFLICT (memory_uri, archive_uri, owner) DO UPDATE SET
                 op = excluded.op, session_ref = excluded.session_ref, run_id = excluded.run_id,
                 conversation_id = excluded.conversation_id, workspace_id = excluded.workspace_id,
                 extracted_at = excluded.extracted_at`,
            ).run(
              whose,
              normalizeMemoryUri(entry.memoryUri),
              entry.op,
              entry.archiveUri,
              entry.sessionRef,
              entry.runId,
              entry.conversationId,
              entry.workspaceId,
              entry.extractedAt,
              Date.now(),
            )
          }
          return known.length
        }),
      )
    },

    /** The latest first. */
    getSourcesForUri: (uri: string): (SourceEntry & { createdAt: number })[] =>
      orElse([], 'source_map 读取失败', () =>
        prepare<SourceEntry & { createdAt: number }>(
          `SELECT memory_uri AS memoryUri, op, archive_uri AS archiveUri, session_ref AS sessionRef,
             run_id AS runId, conversation_id AS conversationId, workspace_id AS workspaceId,
             extracted_at AS extractedAt, created_at AS createdAt
           FROM memory_source_map WHERE memory_uri = ? AND owner = ? ORDER BY created_at DESC`,
        ).all(normalizeMemoryUri(uri), owner()),
      ),

    /** `source` tells another use than the prompt of a conversation. */
    recordInjections(
      uris: readonly (string | null)[],
      place: { conversationId: string; workspaceId: string | null; source?: string | null },
    ): number {
      // Nulls may come in; whatever normalizes to an empty string is dropped. A URI given twice
      // stays twice and makes two rows, which the counts below add up.
      const known = uris.map(normalizeMemoryUri).filter((uri) => uri !== '')
      if (known.length === 0) return 0
      return orElse(0, 'injection_log 写入失败(留痕丢失,不影响主链路)', () =>
        transaction(() => {
          const at = Date.now()
          const { conversationId, workspaceId, source = null } = place
          const whose = owner()
          for (const uri of known) {
            // A longer source is cut to its first 32 characters; null stays null.
            prepare(
              `INSERT INTO memory_injection_log
                 (owner, uri, conversation_id, workspace_id, injected_at, source)
               VALUES (?, ?, ?, ?, ?, ?)`,
            ).run(whose, uri, conversationId, workspaceId, at, source?.slice(0, 32) ?? null)
          }
          return known.length
        }),
      )
    },

    /** A conversation gets its lasting id after its first prompt. */
    aliasInjectionConversation(fromId: string, toId: string): number {
      if (!fromId || !toId || fromId === toId || !exists()) return 0
      return orElse(0, 'injection 会话别名失败', () => {
        const sql = 'UPDATE memory_injection_log SET conversation_id = ? WHERE conversation_id = ?'
        return prepare(sql).run(toId, fromId).changes
      })
    },

    /** Each memory once, the latest first. */
    getInjectionsForConversation: (conversationId: string): ConversationInjection[] =>
      orElse([], 'injection_log 读取失败', () => {
        if (!exists()) return []
        // Injected at 100 and at 300, a URI comes back once with times 2 and lastInjectedAt 300.
        return prepare<ConversationInjection>(
          `SELECT uri, MAX(injected_at) AS lastInjectedAt, COUNT(*) AS times
           FROM memory_injection_log WHERE conversation_id = ? AND owner = ?
           GROUP BY uri ORDER BY lastInjectedAt DESC`,
        ).all(conversationId, owner())
      }),

    /** Over the last 30 days. */
    getInjectionStats(uri: string) {
      // Has the shape and values that COUNT and MAX give over no rows, so a failed query and a
      // memory without injections read alike.
      const none = { times: 0, lastInjectedAt: null as number | null }
      const counted = orElse(
        none,
        'injection 统计失败',
        () =>
          prepare<typeof none>(
            `SELECT COUNT(*) AS times, MAX(injected_at) AS lastInjectedAt
             FROM memory_injection_log WHERE uri = ? AND owner = ? AND injected_at >= ?`,
          ).get(normalizeMemoryUri(uri), owner(), Date.now() - STATISTICS_DAYS * DAY_MS) ?? none,
      )
      return { ...counted, sinceDays: STATISTICS_DAYS }
    },

    /** Of a deleted conversation or workspace nothing stays here. */
    forgetTraces(of: 'conversation_id' | 'workspace_id', id: string): void {
      if (!exists()) return
      for (const table of ['memory_injection_log', 'memory_source_map']) {
        // A column name cannot be a bound parameter, so it is put into the text; the type of `of`
        // admits two names, and both tables have both columns. The id is bound.
        prepare(`DELETE FROM ${table} WHERE ${of} = ?`).run(id)
      }
    },
  }
}
