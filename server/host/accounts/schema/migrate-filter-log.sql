-- SQLite can't change a foreign key in place: the log of an earlier release, which kept its contacts from
-- being deleted, is copied into a table that lets them go.
CREATE TABLE email_filter_logs_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workspace_id TEXT NOT NULL,
  sender_email TEXT NOT NULL,
  contact_id INTEGER,
  subject TEXT,
  was_filtered BOOLEAN DEFAULT 0,
  filter_reason TEXT,
  permissions_granted TEXT,
  received_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (contact_id) REFERENCES global_contacts (id) ON DELETE SET NULL
);

INSERT INTO email_filter_logs_new
  (id, workspace_id, sender_email, contact_id, subject, was_filtered, filter_reason, permissions_granted, received_at)
SELECT
  id, workspace_id, sender_email, (SELECT contact.id FROM global_contacts AS contact WHERE contact.id = log.contact_id),
  subject, was_filtered, filter_reason, permissions_granted, received_at
FROM email_filter_logs_v2 AS log;

DROP TABLE email_filter_logs_v2;
ALTER TABLE email_filter_logs_new RENAME TO email_filter_logs_v2;

CREATE INDEX idx_email_filter_logs_workspace_v2 ON email_filter_logs_v2 (workspace_id);
CREATE INDEX idx_email_filter_logs_sender_v2 ON email_filter_logs_v2 (sender_email);
