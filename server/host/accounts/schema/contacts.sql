CREATE TABLE IF NOT EXISTS workspace_security_configs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT UNIQUE NOT NULL,
  security_strategy TEXT DEFAULT 'legacy', -- legacy, whitelist, fine_grained
  enable_contact_filter BOOLEAN DEFAULT FALSE,
  allowed_domains TEXT,
  external_email_handling TEXT DEFAULT 'block',
  default_permissions TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS workspace_contacts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  name TEXT NOT NULL,
  email TEXT NOT NULL,
  position TEXT,
  department TEXT,
  phone TEXT,
  permissions TEXT,
  status TEXT DEFAULT 'active', -- active, inactive
  notes TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (workspace_id, email)
);

CREATE TABLE IF NOT EXISTS permission_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  name TEXT NOT NULL,
  can_execute_scripts BOOLEAN DEFAULT FALSE,
  allowed_file_types TEXT,
  allowed_directories TEXT,
  max_execution_time INTEGER DEFAULT 300,
  custom_rules TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (workspace_id, name)
);

CREATE TABLE IF NOT EXISTS email_filter_logs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  sender_email TEXT NOT NULL,
  subject TEXT,
  was_filtered BOOLEAN NOT NULL,
  filter_reason TEXT,
  received_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  processed_at DATETIME,
  contact_id INTEGER,
  FOREIGN KEY (contact_id) REFERENCES workspace_contacts (id) ON DELETE SET NULL
);

CREATE INDEX IF NOT EXISTS idx_contacts_workspace_email ON workspace_contacts (workspace_id, email);
CREATE INDEX IF NOT EXISTS idx_contacts_workspace_status ON workspace_contacts (workspace_id, status);
CREATE INDEX IF NOT EXISTS idx_email_logs_workspace_date ON email_filter_logs (workspace_id, received_at);
CREATE INDEX IF NOT EXISTS idx_email_logs_sender ON email_filter_logs (sender_email);
CREATE INDEX IF NOT EXISTS idx_security_configs_workspace ON workspace_security_configs (workspace_id);
CREATE INDEX IF NOT EXISTS idx_permission_templates_workspace ON permission_templates (workspace_id, name);
