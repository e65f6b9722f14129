import type { Database } from '../../../../base/data/databases.ts'
import { insertRow, prepareOnce } from '../../../../base/data/preparedStatements.ts'
import type { Accounts } from '../../../../host/accounts/index.ts'

/**
 * `fetched` lies on the disk and was judged by nobody. Of those that were let in, and owe their senders an answer,
 * `waiting` is worked on by nobody just now and can go on at any time; `admitted` has an agent at work. `done` needs
 * nothing any more.
 */
export type ArrivalState = 'fetched' | 'waiting' | 'admitted' | 'done'

/** A mail that was taken out of a mailbox, so that it is handled once whatever happens. */
export interface Arrival {
  id: string
  state: ArrivalState
  mailbox: string
  uid_validity: string
  uid: number
  size: number
  /** How often somebody has begun to read it. */
  tries: number
  arrived_at: string
  /** These are known once it was read. */
  message_id: string | null
  sender: string | null
  verdict: string | null
  /** It answers another mail. */
  is_reply: number
  /** Its sender hears from us. */
  is_answered: number
  /** What the answer needs to know of it. */
  task: string | null
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS mail_arrivals (
    id TEXT PRIMARY KEY,
    state TEXT NOT NULL,
    mailbox TEXT NOT NULL,
    uid_validity TEXT NOT NULL,
    uid INTEGER NOT NULL,
    size INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    arrived_at TEXT NOT NULL,
    message_id TEXT,
    sender TEXT,
    verdict TEXT,
    is_reply INTEGER NOT NULL,
    is_answered INTEGER NOT NULL,
    task TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS mail_arrivals_once ON mail_arrivals (mailbox, uid_validity, uid, size);
  CREATE INDEX IF NOT EXISTS mail_arrivals_by_sender ON mail_arrivals (sender, arrived_at);
  CREATE INDEX IF NOT EXISTS mail_arrivals_unfinished ON mail_arrivals (state) WHERE state <> 'done'`

export interface ArrivalsNeeds {
  accounts: Pick<Accounts, 'db'>
}

export type Arrivals = ReturnType<typeof createArrivals>

export function createArrivals(needs: ArrivalsNeeds) {
  let prepared: Database | undefined
  const prepare = prepareOnce(() => {
    const database = needs.accounts.db
    if (prepared !== database) database.exec(SCHEMA)
    prepared = database
    return database
  })

  return {
    insert: (row: Arrival) => void insertRow(prepare, 'mail_arrivals', row),

    update(id: string, changes: Partial<Arrival>): void {
      const columns = Object.keys(changes).map((column) => `${column} = @${column}`)
      prepare(`UPDATE mail_arrivals SET ${columns.join(', ')} WHERE id = @id`).run({ ...changes, id })
    },

    find: (id: string) => prepare<Arrival>('SELECT * FROM mail_arrivals WHERE id = ?').get(id) ?? null,

    /** For one that was let in; false when nobody is owed an answer for it any more. */
    moveAdmitted: (id: string, state: ArrivalState, task: string): boolean =>
      prepare(`UPDATE mail_arrivals SET state = ?, task = ? WHERE id = ? AND state <> 'done'`).run(
        state,
        task,
        id,
      ).changes > 0,

    /** The size tells mails apart where a server begins to number anew and doesn't say so. */
    isKnown: (it: Pick<Arrival, 'mailbox' | 'uid_validity' | 'uid' | 'size'>) =>
      prepare(
        'SELECT 1 FROM mail_arrivals WHERE mailbox = ? AND uid_validity = ? AND uid = ? AND size = ?',
      ).get(it.mailbox, it.uid_validity, it.uid, it.size) !== undefined,

    /** An earlier copy of the same mail. Whoever only pretends to be its sender can't make it one. */
    hasTwin: (of: Pick<Arrival, 'id' | 'message_id' | 'sender' | 'verdict'>, since: Date) =>
      prepare(
        `SELECT 1 FROM mail_arrivals
         WHERE message_id = ? AND sender = ? AND verdict = ? AND arrived_at >= ?
           AND rowid < (SELECT rowid FROM mail_arrivals WHERE id = ?)`,
      ).get(of.message_id, of.sender, of.verdict, since.toISOString(), of.id) !== undefined,

    /** Without this one, which may be looked at again. */
    countAnswered: ({ id, sender }: { id: string; sender: string }, since: Date) =>
      prepare<{ all: number; replies: number }>(
        `SELECT count(*) AS "all", coalesce(sum(is_reply), 0) AS replies FROM mail_arrivals
         WHERE sender = ? AND arrived_at >= ? AND is_answered = 1 AND id <> ?`,
      ).get(sender, since.toISOString(), id)!,

    listUnfinished: () =>
      prepare<Arrival>("SELECT * FROM mail_arrivals WHERE state <> 'done' ORDER BY arrived_at, uid").all(),

    /** Only their places stay: a mail that somebody marks as unread again is not handled once more. */
    forgetSendersBefore: (time: Date) =>
      void prepare(
        `UPDATE mail_arrivals SET message_id = NULL, sender = NULL
         WHERE state = 'done' AND sender IS NOT NULL AND arrived_at < ?`,
      ).run(time.toISOString()),

    /** Whoever has the installation now owes nobody an answer for the one before. */
    finishAll: () => void prepare("UPDATE mail_arrivals SET state = 'done', task = NULL").run(),
  }
}
