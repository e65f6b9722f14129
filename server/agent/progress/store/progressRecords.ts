/*
 * Reads and writes the progress tables: conversations with their owners, other ids that lead to
 * them, the events of their turns, and large requests stored apart. New records go in through one
 * transaction that also moves the time of the last event, by which recent conversations are found.
 * Events come back in rowid order, so that a state can be built from them again. The schema at the
 * end has to exist before any of the queries is prepared.
 */
import { type Database, emptyLog } from '../../../base/data/databases.ts'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import { unsupportedProgress } from '../errors.ts'
import { type DecisionRequest, PROGRESS_VERSION, type ProgressEvent } from '../state/progressEvent.ts'

/** Whose a conversation is. */
export interface ProgressOwner {
  /**
   * Named like the columns, so a row serves as the object without any mapping.
   */
  conversation_id: string
  user_id: string
  project_name: string | null
}

/**
 * With a null owner the conversation's row keeps its owner and project.
 */
interface NewRecords {
  owner: ProgressOwner | null
  aliases: readonly string[]
  events: readonly ProgressEvent[]
}

/**
 * The rowid is what a reader passes back to history to go on from there.
 */
interface StoredEvent {
  rowid: number
  event: ProgressEvent
}

/** The tables as they are; what happens in memory beside them is not known here. */
export type ProgressRecords = ReturnType<typeof createProgressRecords>

const OWNER = 'SELECT conversation_id, user_id, project_name FROM progress_conversations'

export function createProgressRecords(prepare: Prepare, database: () => Database) {
  // Each query given to this must call its column "id", hence the AS id in them.
  const ids = (sql: string, ...values: unknown[]) =>
    prepare<{ id: string }>(sql)
      .all(...values)
      .map((row) => row.id)

  return {
    /** The conversation that the id leads to; an unknown id is its own. */
    resolve: (id: string): string =>
      ids('SELECT conversation_id AS id FROM progress_aliases WHERE alias = ?', id)[0] ?? id,

    owner: (id: string): ProgressOwner | null =>
      prepare<ProgressOwner>(`${OWNER} WHERE conversation_id = ?`).get(id) ?? null,

    aliasesOf: (id: string): string[] =>
      ids('SELECT alias AS id FROM progress_aliases WHERE conversation_id = ?', id),

    /** Adds what is new of a conversation, all of it or nothing: the disk takes its time for each transaction. */
    write(id: string, { owner, aliases, events }: NewRecords): void {
      const write = database().transaction(() => {
        // The owner goes first: the update of the last event time below needs the row to exist,
        // and would otherwise change nothing without an error.
        if (owner) {
          // On a conflict only the project name is replaced; the user who was stored first stays.
          prepare(
            `INSERT INTO progress_conversations (conversation_id, user_id, project_name) VALUES (?, ?, ?)
             ON CONFLICT DO UPDATE SET project_name = excluded.project_name`,
          ).run(owner.conversation_id, owner.user_id, owner.project_name)
        }
        for (const alias of aliases) {
          // The latest conversation to use an id has it: the page answers its questions under that id.
          prepare(
            `INSERT INTO progress_aliases (alias, conversation_id) VALUES (?, ?)
             ON CONFLICT DO UPDATE SET conversation_id = excluded.conversation_id`,
          ).run(alias, id)
        }
        for (const event of events) {
          prepare(
            'INSERT INTO progress_events (conversation_id, run_id, type, event_json) VALUES (?, ?, ?, ?)',
          ).run(id, event.runId, event.type, JSON.stringify(event))
          // Never moves the time back: with 500 stored, an event at 300 leaves 500.
          prepare(
            'UPDATE progress_conversations SET last_event_at = max(last_event_at, ?) WHERE conversation_id = ?',
          ).run(event.at, id)
        }
      })
      // If any statement throws, the whole transaction is rolled back and the error reaches the
      // caller.
      write()
    },

    /** In the order in which they happened, from behind a row on. */
    *history(id: string, afterRowid = 0): Generator<StoredEvent> {
      // The given row itself is left out, so passing the last rowid seen yields only newer events.
      // The default of 0 reads from the beginning. All rows are fetched at the first step of the
      // generator, so events added during the loop are not part of it.
      const rows = prepare<{ rowid: number; event_json: string }>(
        'SELECT rowid, event_json FROM progress_events WHERE conversation_id = ? AND rowid > ? ORDER BY rowid',
      ).all(id, afterRowid)
      for (const { rowid, event_json } of rows) {
        const event = JSON.parse(event_json) as ProgressEvent
        // Thrown only when the reader gets to that event; those before it have already been
        // yielded. A caller that builds a state on the way must discard the partial one.
        if (event.version !== PROGRESS_VERSION) throw unsupportedProgress(event.version)
        yield { rowid, event }
      }
    },

    request(id: string, decisionId: string): DecisionRequest | null {
      const row = prepare<{ request_json: string }>(
        'SELECT request_json FROM progress_waits WHERE conversation_id = ? AND decision_id = ?',
      ).get(id, decisionId)
      return row ? (JSON.parse(row.request_json) as DecisionRequest) : null
    },

    putRequest(id: string, decisionId: string, request: DecisionRequest): void {
      // A request stored again for the same decision replaces the earlier one.
      prepare(
        'INSERT OR REPLACE INTO progress_waits (conversation_id, decision_id, request_json) VALUES (?, ?, ?)',
      ).run(id, decisionId, JSON.stringify(request))
    },

    /** Conversations with a turn that has neither an end nor one for each of its waits. */
    cutOffWhileWaiting: (): string[] =>
      ids(`
        SELECT DISTINCT conversation_id AS id FROM progress_events AS wait
        WHERE type = 'wait.begin' AND NOT EXISTS (
          SELECT 1 FROM progress_events
          WHERE type = 'run.end' AND conversation_id = wait.conversation_id AND run_id = wait.run_id)
        GROUP BY conversation_id, run_id
        HAVING count(*) > (
          SELECT count(*) FROM progress_events
          WHERE type = 'wait.end' AND conversation_id = wait.conversation_id AND run_id = wait.run_id)`),

    // The limit itself is included. A conversation without events has a last time of 0 and so is
    // found only with a limit of 0 or less.
    recentConversations: (sinceMs: number): ProgressOwner[] =>
      prepare<ProgressOwner>(`${OWNER} WHERE last_event_at >= ?`).all(sinceMs),

    /** Whether its user was ever promised to be told. */
    hasPromise: (id: string): boolean =>
      prepare(`SELECT 1 FROM progress_events WHERE type = 'run.promise' AND conversation_id = ?`).get(id) !==
      undefined,

    conversationsOf: (projectName: string, userId: string): string[] =>
      ids(
        'SELECT conversation_id AS id FROM progress_conversations WHERE project_name = ? AND user_id = ?',
        projectName,
        userId,
      ),

    /** Removes the conversation, with what was confirmed under any of its ids. */
    remove(id: string, identifiers: readonly string[]): void {
      // Everything goes in one transaction, so a failure can't leave events behind without their
      // conversation.
      const remove = database().transaction(() => {
        // One JSON parameter holds the whole list, so the SQL text stays the same for any number
        // of ids. The conversation's own id is not added here: it has to be among the identifiers,
        // or what was confirmed under it stays.
        const list = JSON.stringify(identifiers)
        for (const [table, fact] of [
          ['confirmation_plans', 'plan_json'],
          ['confirmation_executions', 'fact_json'],
        ]) {
          // Table and column names can't be bound as parameters; they come from the fixed list
          // above, while the ids are bound.
          prepare(
            `DELETE FROM ${table} WHERE ${fact} ->> '$.conversationId' IN (SELECT value FROM json_each(?))`,
          ).run(list)
        }
        for (const table of [
          ...['progress_waits', 'progress_events', 'progress_conversations', 'progress_aliases'],
        ]) {
          // The aliases go as well, so a caller that needs them for the identifiers has to read
          // them before this runs.
          prepare(`DELETE FROM ${table} WHERE conversation_id = ?`).run(id)
        }
      })
      // Asks for the write lock at the start rather than at the first delete.
      remove.immediate()
    },

    emptyLog: () => emptyLog(database()),
  }
}

/**
 * Can run at every start, as each statement skips what exists already. For the same reason, a
 * changed column here does not reach a table that was created before. The partial indexes help
 * only queries that repeat their WHERE condition, and those on JSON only queries with the same
 * expression, such as fact_json ->> '$.runId'. Changing one side alone gives the same results, but
 * by a slower search.
 */
export function createProgressSchema(database: Database): void {
  database.exec(`
    CREATE TABLE IF NOT EXISTS progress_conversations (
      conversation_id TEXT NOT NULL PRIMARY KEY,
      user_id TEXT NOT NULL,
      project_name TEXT,
      last_event_at INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX IF NOT EXISTS progress_conversations_by_time ON progress_conversations (last_event_at);

    CREATE TABLE IF NOT EXISTS progress_aliases (
      alias TEXT NOT NULL PRIMARY KEY,
      conversation_id TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS progress_aliases_by_conversation ON progress_aliases (conversation_id);

    -- The rowid is the order in which the events happened.
    CREATE TABLE IF NOT EXISTS progress_events (
      conversation_id TEXT NOT NULL,
      run_id TEXT,
      type TEXT NOT NULL,
      event_json TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS progress_events_by_conversation ON progress_events (conversation_id);
    -- A start looks only at the turns that were cut off while they waited.
    CREATE INDEX IF NOT EXISTS progress_events_waits ON progress_events (conversation_id, run_id)
      WHERE type = 'wait.begin';
    CREATE INDEX IF NOT EXISTS progress_events_ends ON progress_events (conversation_id, run_id)
      WHERE type = 'run.end';
    CREATE INDEX IF NOT EXISTS progress_events_promises ON progress_events (conversation_id)
      WHERE type = 'run.promise';

    -- Requests too large for an event.
    CREATE TABLE IF NOT EXISTS progress_waits (
      conversation_id TEXT NOT NULL,
      decision_id TEXT NOT NULL,
      request_json TEXT NOT NULL,
      PRIMARY KEY (conversation_id, decision_id)
    );

    CREATE TABLE IF NOT EXISTS sent_messages (
      key TEXT NOT NULL PRIMARY KEY,
      sent_at INTEGER NOT NULL,
      outcome_json TEXT
    );
    CREATE INDEX IF NOT EXISTS sent_messages_by_time ON sent_messages (sent_at);

    CREATE TABLE IF NOT EXISTS confirmation_plans (
      id TEXT NOT NULL PRIMARY KEY,
      state TEXT NOT NULL,
      plan_json TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS confirmation_plans_by_conversation
      ON confirmation_plans (plan_json ->> '$.conversationId');

    CREATE TABLE IF NOT EXISTS confirmation_executions (fact_json TEXT NOT NULL);
    CREATE INDEX IF NOT EXISTS confirmation_executions_by_run
      ON confirmation_executions (fact_json ->> '$.runId');
    CREATE INDEX IF NOT EXISTS confirmation_executions_by_conversation
      ON confirmation_executions (fact_json ->> '$.conversationId');
  `)
}
