import type { Recipients } from '../writing/recipients.ts'

/** `held` waits for a person. A mail leaves in `sending`, from where only the server's answer, or its loss, leads on. */
export type MailState = 'held' | 'sending' | 'sent' | 'failed' | 'expired' | 'discarded' | 'blocked'
export type HoldReason = 'draft' | 'trial' | 'empty_result' | 'needs_review' | 'policy' | 'paused'
/** On whose behalf it was written: a person's in a conversation, a routine's, the house's own, or an answer's. */
export type MailSource = 'chat' | 'routine' | 'self_notice' | 'reply'
/** Who has agreed to its being sent. */
export type MailApproval = 'user' | 'routine' | 'system'

/** Nobody can know whether the mail has arrived. */
export const OUTCOME_UNKNOWN = 'outcome_unknown'

export interface FrozenAttachment {
  /** As it was named: a path of the workspace, or "delivery:<id>@<revision>". */
  path: string
  /** The workspace's file that it is; null for an archive. */
  sourcePath: string | null
  name: string
  size: number
  sha256: string
}

/** What goes out, to the letter. It never changes. */
export interface FrozenMail extends Recipients {
  fromName: string
  subject: string
  body: string
  attachments: FrozenAttachment[]
  /** Of the mail that it answers. */
  inReplyTo?: string
  references?: string[]
  /** Whom its head names, where some of them have it already. */
  addressed?: Recipients
}

/** Where a mail comes from. */
export interface MailOrigin {
  /** The key of the workspace, and its folder. */
  workspaceId?: string | null
  workspacePath?: string | null
  /** The agent's session. */
  conversationId?: string | null
  runId?: string | null
  routineId?: string | null
}

/** A mail as `mail_outbox` keeps it. */
export interface MailRow {
  id: string
  state: MailState
  hold_reason: HoldReason | null
  source: MailSource
  approval_source: MailApproval | null
  owner_id: number
  mailbox_id: string
  from_address: string
  workspace_id: string | null
  workspace_path: string | null
  conversation_id: string | null
  run_id: string | null
  routine_id: string | null
  /** Which definition of its routine has written it: after enough of them a person isn't asked any more. */
  definition: string | null
  message_id: string
  /** Null when it was erased. */
  mail: string | null
  /** The same for the same mail. */
  digest: string
  /** The files of its attachments, once they are registered. */
  files: string | null
  rejected: string | null
  error_code: string | null
  created_at: string
  deadline_at: string | null
  /** When it left, or may have. */
  sent_at: string | null
  /** When a failed one is tried once more; null when nobody does that by itself. */
  retry_at: string | null
  /** How often that may still happen. Null for what only people send, and once they know that it has failed. */
  retries_left: number | null
  /** Whom its server would not serve just then, in JSON, until a mail for them alone is written. */
  deferred: string | null
}

/** What a mail from an earlier release lacks. */
export const MAIL_COLUMNS = { retry_at: 'TEXT', retries_left: 'INTEGER', deferred: 'TEXT' }

export const MAIL_SCHEMA = `
  CREATE TABLE IF NOT EXISTS mail_outbox (
    id TEXT PRIMARY KEY,
    state TEXT NOT NULL,
    hold_reason TEXT,
    source TEXT NOT NULL,
    approval_source TEXT,
    owner_id INTEGER NOT NULL,
    mailbox_id TEXT NOT NULL,
    from_address TEXT NOT NULL,
    workspace_id TEXT,
    workspace_path TEXT,
    conversation_id TEXT,
    run_id TEXT,
    routine_id TEXT,
    definition TEXT,
    message_id TEXT NOT NULL,
    mail SEALED TEXT,
    digest TEXT NOT NULL,
    files TEXT,
    rejected TEXT,
    error_code TEXT,
    created_at TEXT NOT NULL,
    deadline_at TEXT,
    sent_at TEXT
  );
  CREATE INDEX IF NOT EXISTS mail_outbox_of_owner ON mail_outbox (owner_id, created_at);
  CREATE INDEX IF NOT EXISTS mail_outbox_by_state ON mail_outbox (state);
  CREATE INDEX IF NOT EXISTS mail_outbox_sent ON mail_outbox (sent_at);
  CREATE INDEX IF NOT EXISTS mail_outbox_erased ON mail_outbox (id) WHERE mail IS NULL;
  CREATE INDEX IF NOT EXISTS mail_outbox_of_definition ON mail_outbox (definition) WHERE definition IS NOT NULL;
  CREATE UNIQUE INDEX IF NOT EXISTS mail_outbox_one_a_run ON mail_outbox (run_id) WHERE source = 'routine';
  CREATE INDEX IF NOT EXISTS mail_outbox_replies ON mail_outbox (run_id) WHERE source = 'reply';
  CREATE TABLE IF NOT EXISTS mail_pauses (owner_id INTEGER PRIMARY KEY, since TEXT NOT NULL)`
