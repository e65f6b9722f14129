import { addMissingColumns, type Database } from '../../../base/data/databases.ts'
import { insertRow, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Accounts } from '../../../host/accounts/index.ts'
import type { MailPolicy } from '../writing/mailPolicy.ts'
import {
  type FrozenMail,
  type HoldReason,
  MAIL_COLUMNS,
  MAIL_SCHEMA,
  type MailRow,
  type MailState,
} from './mailRow.ts'

export interface OutboxStoreNeeds {
  accounts: Pick<Accounts, 'db'>
}

/** Of a conversation or a workspace; without either, all. */
export interface MailsOf {
  workspaceId?: string | null
  conversationId?: string | null
}

export type OutboxStore = ReturnType<typeof createOutboxStore>

/** Every mail that was to go out, and what has become of it. */
export function createOutboxStore(needs: OutboxStoreNeeds, now: () => Date) {
  let prepared: Database | undefined
  const prepare = prepareOnce(() => {
    const database = needs.accounts.db
    if (prepared !== database) {
      database.exec(MAIL_SCHEMA)
      addMissingColumns(database, 'mail_outbox', MAIL_COLUMNS)
    }
    prepared = database
    return database
  })
  const select = (where: string, ...values: unknown[]) =>
    prepare<MailRow>(`SELECT * FROM mail_outbox WHERE ${where}`).all(...values)
  const anyOf = (states: readonly MailState[]) => states.map((state) => `'${state}'`).join(', ')
  const count = (where: string, ...values: unknown[]) =>
    prepare<{ count: number }>(`SELECT count(*) AS count FROM mail_outbox WHERE ${where}`).get(...values)!
      .count

  /** The only way from one state to another: false when somebody else was faster. */
  function move(id: string, from: readonly MailState[], changes: Partial<MailRow>): boolean {
    const columns = Object.keys(changes).map((column) => `${column} = @${column}`)
    const sql = `UPDATE mail_outbox SET ${columns.join(', ')} WHERE id = @id AND state IN (${anyOf(from)})`
    return prepare(sql).run({ ...changes, id }).changes > 0
  }

  /** Also one that may have left. Notices to the owner don't count. */
  function countSentToday(ownerId: number): number {
    const midnight = now()
    midnight.setHours(0, 0, 0, 0)
    return count("owner_id = ? AND sent_at >= ? AND source <> 'self_notice'", ownerId, midnight.toISOString())
  }

  const removeUncounted = () =>
    prepare("DELETE FROM mail_outbox WHERE mail IS NULL AND (state <> 'sent' OR definition IS NULL)").run()

  const ofOrigin = `coalesce(workspace_id, '') = coalesce(?, workspace_id, '')
    AND coalesce(conversation_id, '') = coalesce(?, conversation_id, '')`

  const isPaused = (ownerId: number) =>
    prepare('SELECT 1 FROM mail_pauses WHERE owner_id = ?').get(ownerId) !== undefined

  return {
    move,
    insert: (row: MailRow) => void insertRow(prepare, 'mail_outbox', row),
    get: (id: string) => prepare<MailRow>('SELECT * FROM mail_outbox WHERE id = ?').get(id) ?? null,

    /** The latest first; without those that were erased. */
    list: (ownerId: number, { state, limit }: { state: string | null; limit: number }) =>
      select(
        'owner_id = ? AND mail IS NOT NULL AND state = coalesce(?, state) ORDER BY created_at DESC, rowid DESC LIMIT ?',
        ownerId,
        state,
        limit,
      ),

    listByState: (state: MailState) => select('state = ?', state),
    listToRetry: () =>
      select(
        "state = 'failed' AND retry_at <= ? AND mail IS NOT NULL ORDER BY retry_at",
        now().toISOString(),
      ),
    /** What a workspace has sent by itself and in vain, and its owner doesn't know of. */
    listUntold: (ownerId: number) =>
      select(
        `state = 'failed' AND retry_at IS NULL AND retries_left IS NOT NULL AND owner_id = ?
         AND source <> 'self_notice' AND workspace_id IS NOT NULL AND mail IS NOT NULL ORDER BY created_at`,
        ownerId,
      ),
    /** Nobody has to see them before they go. */
    listNotBegun: () => select("state = 'held' AND hold_reason IS NULL"),
    /** Among the latest mails: it may not be noted which files they have carried. */
    listUnnoted: () =>
      select(`state = 'sent' AND files IS NULL AND mail IS NOT NULL
        AND rowid IN (SELECT rowid FROM mail_outbox ORDER BY sent_at DESC LIMIT 50)`),
    listOverdue: () => select("state = 'held' AND deadline_at <= ?", now().toISOString()),
    listOlderThan: (time: Date) =>
      select(`created_at < ? AND mail IS NOT NULL AND state <> 'sending'`, time.toISOString()),
    findReply: (runId: string) => select("run_id = ? AND source = 'reply'", runId)[0] ?? null,
    findRoutineMail: (runId: string) => select("run_id = ? AND source = 'routine'", runId)[0] ?? null,
    /** What waits of a routine's earlier runs. */
    listWaiting: (workspacePath: string, routineId: string) =>
      select(
        "source = 'routine' AND state = 'held' AND workspace_path = ? AND routine_id = ?",
        workspacePath,
        routineId,
      ),
    findDraft: (digest: string, conversationId: string) =>
      select(
        "digest = ? AND conversation_id = ? AND state = 'held' AND hold_reason = 'draft'",
        digest,
        conversationId,
      )[0] ?? null,

    /** What has certainly not gone out. */
    listUnsent({ workspaceId = null, conversationId = null }: MailsOf = {}): MailRow[] {
      return select(`sent_at IS NULL AND ${ofOrigin}`, workspaceId, conversationId)
    },

    listDeferred: () => select('deferred IS NOT NULL'),
    /** In place of the note whom it still has to reach: false when that is gone, since nobody wants it any more. */
    insertForDeferred: (sentId: string, row: MailRow): boolean =>
      needs.accounts.db.transaction(() => {
        const isOwed = prepare(
          'UPDATE mail_outbox SET deferred = NULL WHERE id = ? AND deferred IS NOT NULL',
        ).run(sentId).changes
        if (isOwed) insertRow(prepare, 'mail_outbox', row)
        return isOwed > 0
      })(),
    forgetDeferred({ workspaceId = null, conversationId = null }: MailsOf = {}): void {
      prepare(`UPDATE mail_outbox SET deferred = NULL WHERE deferred IS NOT NULL AND ${ofOrigin}`).run(
        workspaceId,
        conversationId,
      )
    },

    countSentToday,

    /** Why a mail has to wait for a person that would otherwise go by itself. */
    whyNobodyMaySend(ownerId: number, { requireReview, dailyLimit }: MailPolicy): HoldReason | null {
      // One too many for today can still be sent tomorrow.
      if (requireReview || countSentToday(ownerId) >= dailyLimit) return 'policy'
      return isPaused(ownerId) ? 'paused' : null
    },

    /** Of this workspace alone: the same definition says something else in another one. */
    countTrials: (ownerId: number, definition: string, workspacePath: string) =>
      count(
        "definition = ? AND owner_id = ? AND workspace_path = ? AND state = 'sent'",
        definition,
        ownerId,
        workspacePath,
      ),
    forgetTrials({ workspacePath, routineId }: { workspacePath: string; routineId: string }): void {
      prepare('UPDATE mail_outbox SET definition = NULL WHERE workspace_path = ? AND routine_id = ?').run(
        workspacePath,
        routineId,
      )
      removeUncounted()
    },

    /** A new workspace in its place has nothing to do with these. */
    detachWorkspace(workspaceId: string): void {
      prepare(
        `UPDATE mail_outbox
         SET workspace_id = NULL, workspace_path = NULL, conversation_id = NULL, run_id = NULL, definition = NULL
         WHERE workspace_id = ?`,
      ).run(workspaceId)
      removeUncounted()
    },

    /** Takes the words out of a mail; its row stays only while it counts for something. */
    erase(id: string): void {
      prepare(
        'UPDATE mail_outbox SET mail = NULL, files = NULL, rejected = NULL, deferred = NULL WHERE id = ?',
      ).run(id)
      removeUncounted()
    },

    isPaused,
    setPaused(ownerId: number, isPaused: boolean): void {
      prepare('DELETE FROM mail_pauses WHERE owner_id = ?').run(ownerId)
      if (isPaused) insertRow(prepare, 'mail_pauses', { owner_id: ownerId, since: now().toISOString() })
    },
  }
}

export const mailOf = ({ mail }: MailRow): FrozenMail | null => (mail === null ? null : JSON.parse(mail))
