CREATE INDEX IF NOT EXISTS idx_contacts_email ON workspace_contacts (email);
CREATE INDEX IF NOT EXISTS idx_email_logs_filtered ON email_filter_logs (was_filtered);
CREATE INDEX IF NOT EXISTS idx_security_configs_strategy ON workspace_security_configs (security_strategy);
CREATE INDEX IF NOT EXISTS idx_permission_templates_name ON permission_templates (name);

INSERT OR IGNORE INTO permission_templates
  (workspace_id, name, can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time, custom_rules)
VALUES
  ('default', '超级员工', 1, '["*"]', '["*"]', 1800,
   '{"allow_data_export":true,"allow_report_generation":true,"allow_config_access":true,"allow_system_management":true}');

CREATE VIEW IF NOT EXISTS v_contact_details AS
SELECT
  contact.id, contact.workspace_id, contact.name, contact.email, contact.position, contact.department,
  contact.phone, contact.status, contact.notes, contact.created_at, contact.updated_at,
  template.name AS template_name, template.can_execute_scripts, template.allowed_file_types,
  template.allowed_directories, template.max_execution_time, template.custom_rules
FROM workspace_contacts AS contact
LEFT JOIN permission_templates AS template
  ON template.name = contact.position AND template.workspace_id IN (contact.workspace_id, 'default')
WHERE contact.status = 'active';

CREATE VIEW IF NOT EXISTS v_email_filter_stats AS
SELECT
  workspace_id,
  DATE(received_at) AS date,
  COUNT(*) AS total_emails,
  SUM(was_filtered = 0) AS processed_emails,
  SUM(was_filtered = 1) AS blocked_emails,
  COUNT(DISTINCT sender_email) AS unique_senders
FROM email_filter_logs
GROUP BY workspace_id, DATE(received_at);
