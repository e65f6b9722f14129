CREATE TABLE IF NOT EXISTS global_contacts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  email TEXT NOT NULL UNIQUE,
  position TEXT,
  department TEXT,
  phone TEXT,
  company TEXT,
  notes TEXT,
  status TEXT DEFAULT 'active',
  created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS workspace_contact_permissions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  contact_id INTEGER NOT NULL,
  is_enabled BOOLEAN DEFAULT 1,
  permissions TEXT,
  custom_permissions TEXT,
  assigned_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  assigned_by TEXT,
  UNIQUE (workspace_id, contact_id),
  FOREIGN KEY (contact_id) REFERENCES global_contacts (id) ON DELETE CASCADE
);

CREATE TABLE IF NOT EXISTS global_permission_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL UNIQUE,
  description TEXT,
  can_execute_scripts BOOLEAN DEFAULT 0,
  allowed_file_types TEXT,
  allowed_directories TEXT,
  max_execution_time INTEGER DEFAULT 0,
  custom_rules TEXT,
  is_default BOOLEAN DEFAULT 0,
  created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS workspace_security_configs_v2 (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL UNIQUE,
  security_strategy TEXT DEFAULT 'whitelist', -- whitelist, all, custom
  enable_global_contacts BOOLEAN DEFAULT 1,
  default_permissions TEXT,
  external_email_handling TEXT DEFAULT 'block', -- block, allow, notify
  created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS email_filter_logs_v2 (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  sender_email TEXT NOT NULL,
  contact_id INTEGER,
  subject TEXT,
  was_filtered BOOLEAN DEFAULT 0,
  filter_reason TEXT, -- blocked, allowed, no_contact_in_workspace
  permissions_granted TEXT,
  received_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (contact_id) REFERENCES global_contacts (id) ON DELETE SET NULL
);

INSERT OR IGNORE INTO global_contacts
  (name, email, position, department, phone, status, notes, created_at, updated_at)
SELECT name, email, position, department, phone, status, notes, created_at, updated_at
FROM workspace_contacts
ORDER BY id;

INSERT OR IGNORE INTO workspace_contact_permissions (workspace_id, contact_id, is_enabled, assigned_at)
SELECT old.workspace_id, contact.id, 1, CURRENT_TIMESTAMP
FROM workspace_contacts AS old
JOIN global_contacts AS contact ON contact.email = old.email
WHERE old.status = 'active';

INSERT OR IGNORE INTO global_permission_templates
  (name, description, can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time, custom_rules)
SELECT
  name, name || ' template', can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time,
  custom_rules
FROM permission_templates
ORDER BY id;

INSERT OR IGNORE INTO workspace_security_configs_v2
  (workspace_id, security_strategy, enable_global_contacts, default_permissions, external_email_handling,
   created_at, updated_at)
SELECT
  workspace_id, security_strategy, enable_contact_filter, default_permissions, external_email_handling,
  created_at, updated_at
FROM workspace_security_configs;

INSERT OR IGNORE INTO global_permission_templates
  (name, description, can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time, custom_rules,
   is_default)
VALUES
  ('超级员工', '拥有所有权限的超级员工模板', 1, '["*"]', '["*"]', 1800,
   '{"allow_data_export":true,"allow_report_generation":true,"allow_config_access":true,"allow_system_management":true}',
   1);

CREATE INDEX IF NOT EXISTS idx_global_contacts_email ON global_contacts (email);
CREATE INDEX IF NOT EXISTS idx_global_contacts_status ON global_contacts (status);
CREATE INDEX IF NOT EXISTS idx_workspace_contact_permissions_workspace ON workspace_contact_permissions (workspace_id);
CREATE INDEX IF NOT EXISTS idx_workspace_contact_permissions_contact ON workspace_contact_permissions (contact_id);
CREATE INDEX IF NOT EXISTS idx_email_filter_logs_workspace_v2 ON email_filter_logs_v2 (workspace_id);
CREATE INDEX IF NOT EXISTS idx_email_filter_logs_sender_v2 ON email_filter_logs_v2 (sender_email);

CREATE TRIGGER IF NOT EXISTS update_global_contacts_timestamp
AFTER UPDATE ON global_contacts
BEGIN
  UPDATE global_contacts SET updated_at = CURRENT_TIMESTAMP WHERE id = NEW.id;
END;

CREATE TRIGGER IF NOT EXISTS update_global_permission_templates_timestamp
AFTER UPDATE ON global_permission_templates
BEGIN
  UPDATE global_permission_templates SET updated_at = CURRENT_TIMESTAMP WHERE id = NEW.id;
END;

CREATE TRIGGER IF NOT EXISTS update_workspace_security_configs_v2_timestamp
AFTER UPDATE ON workspace_security_configs_v2
BEGIN
  UPDATE workspace_security_configs_v2 SET updated_at = CURRENT_TIMESTAMP WHERE workspace_id = NEW.workspace_id;
END;
