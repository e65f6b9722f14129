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
