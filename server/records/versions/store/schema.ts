import type { SchemaContributor } from '../../ledger/index.ts'

/** Versions are appended; of a row that stands only gaps are filled, and its bytes are marked as kept. */
export const fileSchema: SchemaContributor = {
  createSql: `
    CREATE TABLE IF NOT EXISTS file_objects (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      path TEXT NOT NULL,
      name TEXT NOT NULL,
      kind TEXT NOT NULL,
      mime_type TEXT,
      owner_org_id TEXT,
      current_version INTEGER NOT NULL DEFAULT 0,
      current_hash TEXT,
      presence TEXT NOT NULL DEFAULT 'present',
      origin TEXT NOT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_file_objects_path ON file_objects (workspace_id, path);
    CREATE INDEX IF NOT EXISTS idx_file_objects_hash ON file_objects (current_hash);

    CREATE TABLE IF NOT EXISTS file_versions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      file_id TEXT NOT NULL,
      version INTEGER NOT NULL,
      content_hash TEXT NOT NULL,
      size_bytes INTEGER NOT NULL,
      mime_type TEXT,
      stored INTEGER NOT NULL DEFAULT 0,
      snapshot_ref TEXT,
      origin TEXT NOT NULL,
      run_id TEXT,
      conversation_id TEXT,
      employee_id TEXT,
      skill_ref TEXT,
      actor_type TEXT,
      actor_id TEXT,
      created_at TEXT NOT NULL,
      path TEXT,
      snapshot_path TEXT
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_file_versions_unique ON file_versions (file_id, version);
    CREATE INDEX IF NOT EXISTS idx_file_versions_hash ON file_versions (content_hash);

    CREATE TABLE IF NOT EXISTS file_references (
      id TEXT PRIMARY KEY,
      file_id TEXT NOT NULL,
      version INTEGER,
      source_kind TEXT NOT NULL,
      source_ref TEXT NOT NULL,
      run_id TEXT,
      conversation_id TEXT,
      workspace_id TEXT,
      employee_id TEXT,
      user_id TEXT,
      cited_at TEXT NOT NULL
    );
    -- A source cites a file once, in whichever version.
    CREATE UNIQUE INDEX IF NOT EXISTS idx_file_ref_dedupe
      ON file_references (file_id, source_kind, source_ref);
    CREATE INDEX IF NOT EXISTS idx_file_ref_file ON file_references (file_id, cited_at);
  `,
  columns: { file_versions: { path: 'TEXT', snapshot_path: 'TEXT' } },
}
