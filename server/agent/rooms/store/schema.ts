/** The structure probe looks for the quoted kinds in this text. */
export const messagesTable = (name: string) => `
  CREATE TABLE IF NOT EXISTS ${name} (
    message_id TEXT NOT NULL PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    seq INTEGER NOT NULL CHECK (seq >= 1),
    author_kind TEXT NOT NULL CHECK (author_kind IN ('user', 'employee', 'mivo', 'workspace')),
    author_id TEXT,
    author_name TEXT,
    to_kind TEXT,
    to_id TEXT,
    content TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('streaming', 'complete', 'degraded', 'cancelled')),
    reply_to_message_id TEXT,
    run_ref TEXT,
    sources_json TEXT DEFAULT '[]',
    usage_json TEXT DEFAULT '{}',
    retrieved_at TEXT,
    model TEXT,
    persona_version TEXT,
    latency_ms INTEGER,
    created_at TEXT NOT NULL,
    completed_at TEXT,
    relayed_at TEXT,
    mirror_of TEXT,
    message_kind TEXT NOT NULL DEFAULT 'chat'
      CHECK (message_kind IN ('chat', 'work_result', 'work_blocker', 'work_notice')),
    reasoning_content TEXT NOT NULL DEFAULT '',
    CHECK ((author_kind = 'mivo') = (author_id IS NULL)),
    CHECK (CASE to_kind
      WHEN 'mivo' THEN to_id IS NULL
      WHEN 'employee' THEN to_id IS NOT NULL
      ELSE to_kind IS NULL AND to_id IS NULL END),
    CHECK (message_kind <> 'work_notice' OR author_kind = 'mivo'),
    CHECK (message_kind = 'chat' OR author_kind IN ('employee', 'workspace', 'mivo'))
  )`

/**
 * Dropping a table drops its indexes too, so the rebuild of room_messages has to run this again
 * after the renaming. The first index serves reads by user and time, the second the search for the
 * highest seq and the listing in order. Neither is unique: distinct places depend on taking seq
 * inside a write transaction.
 */
export const MESSAGE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_room_messages_user ON room_messages (user_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_room_messages_conversation ON room_messages (conversation_id, seq)`

/**
 * IF NOT EXISTS leaves a table that is already there as it is, so a column added here reaches only
 * new files; older ones need a step of their own. No table refers to another by a foreign key, so
 * deleting messages removes nothing here. The partial unique index allows one takeover per
 * conversation in the three listed states: a second insert fails while one is 'running', but any
 * number may be 'done'.
 */
export const OTHER_TABLES = `
  CREATE TABLE IF NOT EXISTS room_participant_cursors (
    conversation_id TEXT NOT NULL,
    participant_key TEXT NOT NULL,
    last_delivered_seq INTEGER NOT NULL,
    updated_at TEXT NOT NULL,
    delivery_metrics_json TEXT NOT NULL DEFAULT '{}',
    PRIMARY KEY (conversation_id, participant_key)
  );
  CREATE TABLE IF NOT EXISTS room_deleted_sessions (
    conversation_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    deleted_at TEXT NOT NULL,
    PRIMARY KEY (conversation_id, workspace_id, user_id)
  );
  CREATE TABLE IF NOT EXISTS room_takeovers (
    takeover_id TEXT NOT NULL PRIMARY KEY,
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    conversation_id TEXT NOT NULL,
    inbound_message_id TEXT NOT NULL,
    receipt_message_id TEXT,
    kind TEXT NOT NULL,
    trigger_kind TEXT NOT NULL,
    state TEXT NOT NULL,
    undo_until TEXT,
    hand_session_ref TEXT,
    question_message_id TEXT,
    committed INTEGER NOT NULL DEFAULT 0,
    committed_json TEXT NOT NULL DEFAULT '[]',
    failure_reason TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    finished_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_room_takeovers_active ON room_takeovers (conversation_id)
    WHERE state IN ('undo_window', 'running', 'awaiting_user');
  CREATE INDEX IF NOT EXISTS idx_room_takeovers_inbound ON room_takeovers (conversation_id, inbound_message_id)`
