import { randomUUID } from 'node:crypto'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { LedgerDatabase } from '../ledgerDatabase.ts'
import { readJson, readLimit, textOrNull } from './normalise.ts'

type AuditAction =
  | 'register_type'
  | 'backfill_field_hints'
  | 'record'
  | 'duplicate'
  | 'correct'
  | 'resign'
  | 'void'
  | 'reject'
  | 'backfill_fingerprint'

/**
 * Who really drove a write, as the platform knows it. The stamp says whatever the writer stated, so this
 * stands beside it.
 */
export interface AuditContext {
  /** "ui" for what a person does on the page. */
  channel?: string | null | undefined
  sessionActor?: object | null | undefined
}

export interface AuditEntry {
  id: string
  action: AuditAction
  factId: string | null
  factType: string | null
  actor: string | null
  detail: unknown
  createdAt: string
}

type NewEntry = Partial<Pick<AuditEntry, 'factId' | 'actor'>> & {
  action: AuditAction
  /** Read from the fact when it isn't given. */
  factType?: string | null
  detail?: object
}

/** The trail of all writes and refused attempts. Reads leave nothing in it. */
export type LedgerAudit = ReturnType<typeof createLedgerAudit>

export function createLedgerAudit(database: LedgerDatabase, log: Log) {
  const { prepare } = database

  function append({ action, factId = null, factType = null, actor = null, detail = {} }: NewEntry): void {
    prepare(
      `INSERT INTO ledger_audit (id, action, fact_id, fact_type, actor, detail, created_at)
       VALUES (@id, @action, @factId, COALESCE(@factType, (SELECT fact_type FROM facts WHERE id = @factId)),
         @actor, @detail, @now)`,
    ).run({
      id: `lga_${randomUUID()}`,
      action,
      factId,
      factType,
      actor,
      detail: Object.keys(detail).length > 0 ? JSON.stringify(detail) : null,
      now: new Date().toISOString(),
    })
  }

  return {
    append,

    /** Raises what the work raises, after its refusal is on record. A failing record doesn't hide it. */
    recordingRefusals<T>(attempt: Omit<NewEntry, 'action'>, work: () => T): T {
      try {
        return work()
      } catch (error) {
        const detail = { code: codeOf(error) ?? null, message: messageOf(error), ...attempt.detail }
        try {
          append({ ...attempt, action: 'reject', detail })
        } catch (failure) {
          log.warn('[Ledger] 拒绝留痕失败:', messageOf(failure))
        }
        throw error
      }
    },

    /** The newest first. */
    listLedgerAudit({
      factId,
      action,
      limit,
    }: {
      factId?: string | null
      action?: string | null
      limit?: number
    } = {}): AuditEntry[] {
      if (!database.isLedgerEnabled()) return []
      const filter = { factId: textOrNull(factId), action: textOrNull(action) }
      const conditions = [filter.factId && 'fact_id = @factId', filter.action && 'action = @action']
      const where = conditions.filter(Boolean).join(' AND ') || 'TRUE'
      return prepare<Omit<AuditEntry, 'detail'> & { detail: string | null }>(
        `SELECT id, action, fact_id AS factId, fact_type AS factType, actor, detail, created_at AS createdAt
         FROM ledger_audit WHERE ${where} ORDER BY created_at DESC, rowid DESC LIMIT @limit`,
      )
        .all({ ...filter, limit: readLimit(limit, 100, 1000) })
        .map((entry) => ({ ...entry, detail: readJson(entry.detail) }))
    },
  }
}

/** Only these two members of what a caller gives get into the trail. */
export function reduceAuditContext(context: AuditContext | null | undefined): AuditContext {
  const channel = typeof context?.channel === 'string' ? context.channel.trim() : ''
  const sessionActor = context?.sessionActor
  return {
    ...(channel && { channel }),
    ...(isRecord(sessionActor) && { sessionActor }),
  }
}
