/*
 * Sets up the tables and indexes for a conversation's progress events, its aliases and waits, and
 * for confirmation plans and executions. Each statement skips what exists already, so it can run
 * again on the same database, but a column changed here doesn't reach a table that was created
 * before. No foreign keys tie the tables together: whoever deletes a conversation has to clear
 * each of them.
 */
import type { Database } from '../../../base/databases.ts'

export function createProgressSchema(database: Database): void {
  // The two partial indexes serve only queries that name the same `type` in their WHERE. The
  // indexes on `plan_json` and `fact_json` hold the value of a JSON path, so a query has to use
  // the same `->>` expression to profit from them.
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

    -- Requests too large for an event.
    CREATE TABLE IF NOT EXISTS progress_waits (
      conversation_id TEXT NOT NULL,
      decision_id TEXT NOT NULL,
      request_json TEXT NOT NULL,
      PRIMARY KEY (conversation_id, decision_id)
    );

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
