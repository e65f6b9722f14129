/*
 * Keeps which memories a person has stopped, along with an audit of the decisions. Addresses are
 * normalized before they are written, and readers compare normalized ones, so the forms with and
 * without a user meet in one row. A row is never deleted: `restored_at` is null while the stop is
 * in force and gets a time when it is lifted. Writers throw when they fail; readers log the
 * failure and return something empty.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { GovernanceDatabase } from './governanceDatabase.ts'
import { atMost, type Listed } from './listed.ts'
import { normalizeUriList, uriOf } from './memoryUris.ts'

export interface Suppression {
  uri: string
  suppressedBy: string | null
  reason: string | null
  suppressedAt: number
  restoredAt: number | null
}

/** What somebody has decided about a memory, or about an experience of routines. */
interface GovernanceAuditEntry {
  id: number
  action: string
  uri: string
  actor: string | null
  reason: string | null
  conversationId: string | null
  createdAt: number
}

export interface GovernanceAct {
  actor: string | null
  conversationId?: string | null
}

/** What people have stopped. The memory service hears nothing of it: whoever shows or uses memories asks here. */
export type Suppressions = ReturnType<typeof createSuppressions>

const COLUMNS = `uri, suppressed_by AS suppressedBy, reason, suppressed_at AS suppressedAt, restored_at AS restoredAt`

export function createSuppressions(
  { log }: Pick<Environment, 'log'>,
  { exists, prepare, transaction }: GovernanceDatabase,
  owner: () => string,
) {
  // Called inside the caller's transaction and on the same database, so a decision and its audit
  // entry are kept or lost together.
  function writeAudit(
    action: string,
    uri: string,
    at: number,
    act: GovernanceAct,
    reason: string | null,
  ): void {
    prepare(
      `INSERT INTO memory_governance_audit (owner, action, uri, actor, reason, conversation_id, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ).run(owner(), action, uri, act.actor, reason, act.conversationId ?? null, at)
  }

  return {
    /** All of them or none; a failure is the caller's to tell. */
    suppressMemories(uris: readonly string[], act: GovernanceAct & { reason: string | null }) {
      const stopped = normalizeUriList(uris)
      // Checked after normalizing, because a list of blank addresses is empty as well.
      if (stopped.length === 0) throw new Error('suppressMemories: uris 不能为空')
      const suppressedAt = Date.now()
      // Read once, so that all rows of one call belong to the same person.
      const whose = owner()
      transaction(() => {
        for (const uri of stopped) {
          // There is one row for an owner and an address. Stopping a memory again overwrites who,
          // why and when, and clears `restored_at`; the earlier decision survives only in the
          // audit.
          prepare(
            `INSERT INTO memory_suppressions (owner, uri, suppressed_by, reason, suppressed_at, restored_at)
             VALUES (?, ?, ?, ?, ?, NULL)
             ON CONFLICT (uri, owner) DO UPDATE SET
               suppressed_by = excluded.suppressed_by, reason = excluded.reason,
               suppressed_at = excluded.suppressed_at, restored_at = NULL`,
          ).run(whose, uri, act.actor, act.reason, suppressedAt)
          writeAudit('suppress', uri, suppressedAt, act, act.reason)
        }
      })
      return { uris: stopped, suppressed: true as const, suppressedAt }
    },

    restoreMemories(uris: readonly string[], act: GovernanceAct) {
      const asked = normalizeUriList(uris)
      if (asked.length === 0) throw new Error('restoreMemories: uris 不能为空')
      const restoredAt = Date.now()
      const whose = owner()
      // The filter does the writing and keeps the addresses whose row really changed. One that was
      // never stopped, is already restored or belongs to somebody else changes 0 rows: it is left
      // out of `restored` and gets no audit entry, though `uris` still names it.
      const restored = transaction(() =>
        asked.filter((uri) => {
          const { changes } = prepare(
            `UPDATE memory_suppressions SET restored_at = ?
             WHERE uri = ? AND owner = ? AND restored_at IS NULL`,
          ).run(restoredAt, uri, whose)
          if (changes > 0) writeAudit('restore', uri, restoredAt, act, null)
          return changes > 0
        }),
      )
      return { uris: asked, restored, restoredAt }
    },

    /** Empty when it can't be read, which breaks a promise, and so is said aloud. */
    getActiveSuppressedUriSet(): Set<string> {
      try {
        // Asked before a statement is prepared, since preparing opens the database. Without a file
        // nobody has stopped anything.
        if (!exists()) return new Set()
        const rows = prepare<{ uri: string }>(
          'SELECT uri FROM memory_suppressions WHERE owner = ? AND restored_at IS NULL',
        ).all(owner())
        return new Set(rows.map(({ uri }) => uri))
      } catch (error) {
        // The caller can't tell this empty set from one where nothing is stopped, and so goes on
        // unfiltered. Hence an error in the log where the other readers only warn.
        log.error('[MemoryGovernance] 压制表读取失败,本次注入未过滤(压制承诺临时失效):', messageOf(error))
        return new Set()
      }
    },

    /** Those in force, the latest first. */
    listSuppressions(): Suppression[] {
      try {
        return prepare<Suppression>(
          `SELECT ${COLUMNS} FROM memory_suppressions
           WHERE owner = ? AND restored_at IS NULL ORDER BY suppressed_at DESC`,
        ).all(owner())
      } catch (error) {
        log.warn('[MemoryGovernance] 压制列表读取失败:', messageOf(error))
        return []
      }
    },

    /** The latest first. */
    listGovernanceAudit({ limit = 100 }: Listed = {}): GovernanceAuditEntry[] {
      // The limit is held between 1 and 500: 0 becomes 1 and 900 becomes 500. Memories stopped in
      // one call share their time, so the id decides their order.
      try {
        if (!exists()) return []
        return prepare<GovernanceAuditEntry>(
          `SELECT id, action, uri, actor, reason, conversation_id AS conversationId, created_at AS createdAt
           FROM memory_governance_audit WHERE owner = ? ORDER BY created_at DESC, id DESC LIMIT ?`,
        ).all(owner(), atMost(limit, 500))
      } catch (error) {
        log.warn('[MemoryGovernance] 审计读取失败:', messageOf(error))
        return []
      }
    },
  }
}

/** Only what was stopped itself: a memory of the same fact may be the right one. */
export function filterSuppressedItems<Item extends { uri?: string | null; id?: string | null }>(
  items: readonly Item[],
  suppressed: ReadonlySet<string>,
): { items: Item[]; removed: number } {
  const kept = items.filter((item) => !suppressed.has(uriOf(item)))
  return { items: kept, removed: items.length - kept.length }
}
