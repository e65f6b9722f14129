import type { SchemaContributor } from '../ledgerDatabase.ts'

/** Facts are appended; of a row that stands only the status changes, and an empty hash is filled once. */
export const factSchema: SchemaContributor = {
  createSql: `
    CREATE TABLE IF NOT EXISTS facts (
      id TEXT PRIMARY KEY,
      fact_type TEXT NOT NULL,
      subject_key TEXT NOT NULL,
      payload TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active',
      supersedes_id TEXT,
      workspace_id TEXT,
      employee_id TEXT,
      run_id TEXT,
      conversation_id TEXT,
      skill_ref TEXT,
      actor_kind TEXT NOT NULL,
      confirmed_by TEXT NOT NULL,
      confirmed_at TEXT NOT NULL,
      confirmation_ref TEXT NOT NULL,
      created_at TEXT NOT NULL,
      content_hash TEXT,
      bound_record_hash TEXT
    );
    -- What makes a second stamp of the same subject a duplicate.
    CREATE UNIQUE INDEX IF NOT EXISTS idx_facts_active_subject
      ON facts (fact_type, subject_key) WHERE status = 'active';
    CREATE INDEX IF NOT EXISTS idx_facts_type_time ON facts (fact_type, confirmed_at);
    CREATE INDEX IF NOT EXISTS idx_facts_run ON facts (run_id);
    CREATE INDEX IF NOT EXISTS idx_facts_time ON facts (confirmed_at);
    CREATE INDEX IF NOT EXISTS idx_facts_subject ON facts (subject_key);
    -- Counts are taken from this one alone, without reading the facts.
    CREATE INDEX IF NOT EXISTS idx_facts_counts ON facts (fact_type, status, confirmed_at);
    CREATE INDEX IF NOT EXISTS idx_facts_supersedes ON facts (supersedes_id) WHERE supersedes_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_facts_confirmation ON facts (confirmation_ref);

    CREATE TABLE IF NOT EXISTS fact_types (
      type TEXT PRIMARY KEY,
      description TEXT NOT NULL,
      subject_key_rule TEXT NOT NULL,
      field_hints TEXT,
      sensitivity TEXT NOT NULL DEFAULT 'normal',
      origin TEXT NOT NULL,
      origin_ref TEXT,
      status TEXT NOT NULL DEFAULT 'active',
      created_at TEXT NOT NULL
    );

    CREATE TABLE IF NOT EXISTS ledger_audit (
      id TEXT PRIMARY KEY,
      action TEXT NOT NULL,
      fact_id TEXT,
      fact_type TEXT,
      actor TEXT,
      detail TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_ledger_audit_time ON ledger_audit (created_at);
    CREATE INDEX IF NOT EXISTS idx_ledger_audit_fact ON ledger_audit (fact_id);

    CREATE TABLE IF NOT EXISTS fact_references (
      id TEXT PRIMARY KEY,
      fact_id TEXT NOT NULL,
      source_kind TEXT NOT NULL,
      source_ref TEXT NOT NULL,
      run_id TEXT,
      conversation_id TEXT,
      workspace_id TEXT,
      employee_id TEXT,
      user_id TEXT,
      cited_at TEXT NOT NULL
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_fact_ref_dedupe
      ON fact_references (fact_id, source_kind, source_ref);
    CREATE INDEX IF NOT EXISTS idx_fact_ref_fact ON fact_references (fact_id, cited_at);
    CREATE INDEX IF NOT EXISTS idx_fact_ref_run ON fact_references (run_id);
    CREATE INDEX IF NOT EXISTS idx_fact_ref_source ON fact_references (source_kind, source_ref);
  `,
  columns: {
    facts: { content_hash: 'TEXT', bound_record_hash: 'TEXT' },
    ledger_audit: { fact_type: 'TEXT' },
  },
}
