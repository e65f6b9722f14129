CREATE UNIQUE INDEX IF NOT EXISTS idx_users_kavro_sub ON users (kavro_sub) WHERE kavro_sub IS NOT NULL;

CREATE TABLE IF NOT EXISTS kavro_orgs (
  org_id TEXT PRIMARY KEY,
  name TEXT,
  ai_api_key TEXT,
  ai_base_url TEXT,
  ai_model TEXT,
  ai_auth_style TEXT,
  ai_model_policy TEXT,
  ai_quota INTEGER,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS kavro_entitlements (
  org_id TEXT PRIMARY KEY,
  connector_presets TEXT,
  mcp_presets TEXT,
  role_template TEXT,
  context_plane TEXT,
  skills TEXT,
  playbooks TEXT,
  config_version TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS kavro_instance (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  instance_id TEXT NOT NULL,
  instance_token TEXT NOT NULL,
  runtime_type TEXT,
  enrolled_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS kavro_config_changes (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  org_id TEXT NOT NULL,
  from_version TEXT,
  to_version TEXT,
  reason TEXT,
  provision_run_id TEXT,
  status TEXT NOT NULL DEFAULT 'pending',
  items TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  applied_at DATETIME
);
CREATE INDEX IF NOT EXISTS idx_kavro_config_changes_org ON kavro_config_changes (org_id, id DESC);

CREATE TABLE IF NOT EXISTS kavro_config_advice (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  org_id TEXT NOT NULL,
  changeset_id INTEGER,
  source TEXT,
  summary_text TEXT,
  recommendations TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  dismissed_at DATETIME
);
CREATE INDEX IF NOT EXISTS idx_kavro_config_advice_org ON kavro_config_advice (org_id, id DESC);

CREATE TABLE IF NOT EXISTS kavro_binding (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  org_id TEXT,
  sub TEXT,
  username TEXT,
  source TEXT,
  bound_at DATETIME,
  prev_org_id TEXT,
  prev_sub TEXT,
  prev_unbound_at DATETIME
);

-- For whom everything that organisations have delivered is in its place. Missing: for nobody.
CREATE TABLE IF NOT EXISTS kavro_settled_owner (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  org_id TEXT,
  sub TEXT,
  stamped_at TEXT
);

-- One row for each thing that the cloud has ever begun to deliver and not withdrawn.
CREATE TABLE IF NOT EXISTS kavro_deliveries (
  org_id TEXT NOT NULL,
  channel TEXT NOT NULL,
  key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  state TEXT NOT NULL,
  version TEXT,
  error TEXT,
  failures INTEGER NOT NULL DEFAULT 0,
  retry_at INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (org_id, channel, key)
);

-- Routines that rest while the installation belongs to another organisation than theirs.
CREATE TABLE IF NOT EXISTS kavro_resting_routines (
  org_id TEXT NOT NULL,
  workspace_path TEXT NOT NULL,
  routine_id TEXT NOT NULL,
  PRIMARY KEY (org_id, workspace_path, routine_id)
);

-- What the cloud's feed has last said about each playbook.
CREATE TABLE IF NOT EXISTS kavro_instance_events (
  catalog_id TEXT PRIMARY KEY,
  local_epoch TEXT NOT NULL,
  payload TEXT NOT NULL,
  is_pending INTEGER NOT NULL DEFAULT 1
);

-- How far the feed has been read, and up to where the cloud knows that.
CREATE TABLE IF NOT EXISTS kavro_instance_feed (
  instance_id TEXT PRIMARY KEY,
  binding_id TEXT,
  cursor TEXT,
  acknowledged TEXT
);
