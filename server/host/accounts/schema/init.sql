CREATE TABLE IF NOT EXISTS users (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  username TEXT UNIQUE NOT NULL,
  password_hash TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  last_login DATETIME,
  is_active BOOLEAN DEFAULT 1
);

CREATE INDEX IF NOT EXISTS idx_users_username ON users (username);
CREATE INDEX IF NOT EXISTS idx_users_active ON users (is_active);

CREATE TABLE IF NOT EXISTS client_api_keys (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  key_hash TEXT UNIQUE NOT NULL,
  key_prefix TEXT NOT NULL,
  label TEXT,
  scopes TEXT,
  status TEXT DEFAULT 'active',
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  last_used_at DATETIME,
  revoked_at DATETIME
);

CREATE TABLE IF NOT EXISTS client_tasks (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT UNIQUE NOT NULL,
  workspace_id TEXT NOT NULL,
  session_id TEXT,
  status TEXT NOT NULL,
  stage TEXT,
  summary TEXT,
  artifacts TEXT,
  metadata TEXT,
  failure_reason TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS client_files (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  file_id TEXT UNIQUE NOT NULL,
  workspace_id TEXT NOT NULL,
  filename TEXT NOT NULL,
  storage_path TEXT NOT NULL,
  size INTEGER NOT NULL,
  mime_type TEXT,
  purpose TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS client_audit_logs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  request_id TEXT,
  workspace_id TEXT,
  key_id INTEGER,
  endpoint TEXT,
  method TEXT,
  status_code INTEGER,
  client_id TEXT,
  device_id TEXT,
  ip TEXT,
  user_agent TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX IF NOT EXISTS idx_client_api_keys_workspace ON client_api_keys (workspace_id);
CREATE INDEX IF NOT EXISTS idx_client_tasks_workspace ON client_tasks (workspace_id);
CREATE INDEX IF NOT EXISTS idx_client_files_workspace ON client_files (workspace_id);
CREATE INDEX IF NOT EXISTS idx_client_audit_workspace ON client_audit_logs (workspace_id);

-- Only what is missing: with nothing to write, a server also starts on a full disk.
INSERT INTO permission_templates
  (workspace_id, name, can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time, custom_rules)
SELECT * FROM (VALUES
  ('default', '财务经理', 1, '["*.py","*.js","*.xlsx","*.json","*.csv"]',
   '["scripts/","data/","config/","results/"]', 600,
   '{"allow_data_export":true,"allow_report_generation":true,"allow_config_access":true}'),
  ('default', '普通员工', 0, '["*.xlsx","*.pdf","*.txt","*.csv"]',
   '["data/","results/"]', 0,
   '{"allow_data_export":false,"allow_report_generation":false,"allow_config_access":false}'),
  ('default', '系统管理员', 1, '["*"]', '["*"]', 1800,
   '{"allow_data_export":true,"allow_report_generation":true,"allow_config_access":true,"allow_system_management":true}'),
  ('default', '部门主管', 1, '["*.py","*.js","*.xlsx","*.json"]',
   '["scripts/","data/","results/"]', 300,
   '{"allow_data_export":true,"allow_report_generation":true,"allow_config_access":false}')) AS template
WHERE NOT EXISTS (
  SELECT 1 FROM permission_templates WHERE workspace_id = template.column1 AND name = template.column2
);
