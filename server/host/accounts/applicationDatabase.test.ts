/*
 * Checks what a start does to the application database: on an empty file, on files with older
 * tables, after a failed migration and with a table missing. It also runs the contacts migration
 * without a server. Tests mostly build a file with openWith, run start, which is the server's own
 * initializeDatabase, and then read the tables with plain SQL. They share env, which a test has to
 * set before it calls start and which is ended after each test.
 */
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, expect, test } from 'vitest'
import type { Database } from '../../base/data/databases.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { initializeDatabase, openApplicationDatabase } from './applicationDatabase.ts'
import { DatabaseMigrator } from './databaseMigrator.ts'
import { migrateContacts } from './maintenance.ts'

let env: TestEnvironment

afterEach(() => env.end())

/** Opens the database as a server finds it: empty, or with what an earlier release left. */
function openWith(earlier = ''): Database {
  env = createTestEnvironment()
  const database = openApplicationDatabase(env)
  database.exec(earlier)
  return database
}

const start = (database: Database) => initializeDatabase(database, env.log)

/** Everything in the file: the declarations and the rows. */
function contentsOf(database: Database) {
  // The sql is null for indexes that SQLite makes itself for UNIQUE and PRIMARY KEY.
  const objects = database
    .prepare<[], { name: string; type: string; sql: string | null }>(
      'SELECT name, type, sql FROM sqlite_master',
    )
    .all()
  // SQLite counts the ids that ignored insertions would have got.
  const tables = objects.filter(({ type, name }) => type === 'table' && name !== 'sqlite_sequence')
  return { objects, rows: tables.map(({ name }) => database.prepare(`SELECT * FROM "${name}"`).all()) }
}

test('a second start changes nothing that the first one made', async () => {
  const database = openWith()
  await start(database)
  const templates = database.prepare('SELECT name, description, is_default FROM global_permission_templates')
  expect(templates.raw().all()).toEqual([
    ['财务经理', '财务经理 template', 0],
    ['普通员工', '普通员工 template', 0],
    ['系统管理员', '系统管理员 template', 0],
    ['部门主管', '部门主管 template', 0],
    ['超级员工', '拥有所有权限的超级员工模板', 1],
  ])

  // Comparing rows as well as declarations also catches default rows that a second start would
  // insert twice.
  const before = contentsOf(database)
  await start(database)
  expect(contentsOf(database)).toEqual(before)
  // The 4 counts permission_templates of the workspace 'default', not the five global templates
  // above.
  expect(new DatabaseMigrator(database, env.log).getMigrationStatus()).toMatchObject({
    basic: { templatesCount: 4, contactsCount: 0, migrationCompleted: true },
    overallCompleted: true,
  })
})

test('a file from before the cloud and the shared contacts keeps its accounts and contacts', async () => {
  // Here workspace_contacts exists and global_contacts doesn't, so the migrator skips its first
  // step and runs the global one. The accounts and the binding lack the columns that the cloud
  // migration adds.
  const database = openWith(`
    CREATE TABLE users (
      id INTEGER PRIMARY KEY AUTOINCREMENT, username TEXT UNIQUE NOT NULL, password_hash TEXT NOT NULL,
      created_at DATETIME, last_login DATETIME, is_active BOOLEAN DEFAULT 1
    );
    INSERT INTO users (username, password_hash) VALUES ('ada', 'hash');
    CREATE TABLE kavro_binding (
      id INTEGER PRIMARY KEY, org_id TEXT, sub TEXT, username TEXT, source TEXT, bound_at DATETIME,
      prev_org_id TEXT, prev_sub TEXT, prev_unbound_at DATETIME
    );
    INSERT INTO kavro_binding (id, org_id) VALUES (1, 'org');
    CREATE TABLE workspace_contacts (
      id INTEGER PRIMARY KEY, workspace_id TEXT, name TEXT, email TEXT, position TEXT, department TEXT,
      phone TEXT, permissions TEXT, status TEXT, notes TEXT, created_at DATETIME, updated_at DATETIME,
      UNIQUE (workspace_id, email)
    );
    INSERT INTO workspace_contacts (workspace_id, name, email, status) VALUES
      ('one', 'Bo', 'bo@example.com', 'active'),
      ('two', 'Bo again', 'bo@example.com', 'active'),
      ('two', 'Cy', 'cy@example.com', 'inactive');
  `)
  await start(database)
  // The row of ada was there before the column; 'local' comes from the column's default.
  expect(database.prepare('SELECT username, auth_mode, kavro_sub FROM users').raw().all()).toEqual([
    ['ada', 'local', null],
  ])
  expect(database.prepare('SELECT org_id, prev_epochs FROM kavro_binding').raw().get()).toEqual(['org', '[]'])
  // The address that both workspaces list becomes one contact, with the name from the first row,
  // 'Bo'; 'Bo again' is dropped.
  expect(database.prepare('SELECT name, email FROM global_contacts ORDER BY id').raw().all()).toEqual([
    ['Bo', 'bo@example.com'],
    ['Cy', 'cy@example.com'],
  ])
  // Both workspaces point to the shared contact 1. Cy is inactive in workspace two, so he is in
  // the global list but has no permission there.
  expect(
    database
      .prepare('SELECT workspace_id, contact_id FROM workspace_contact_permissions ORDER BY workspace_id')
      .raw()
      .all(),
  ).toEqual([
    ['one', 1],
    ['two', 1],
  ])
})

test('a contact who sent mail can be deleted, also in the file of an earlier release', async () => {
  const database = openWith()
  await start(database)
  // Puts back a log whose foreign key has no ON DELETE clause, which makes SQLite refuse to delete
  // a contact that a log row refers to.
  database.exec(`
    DROP TABLE email_filter_logs_v2;
    CREATE TABLE email_filter_logs_v2 (
      id INTEGER PRIMARY KEY AUTOINCREMENT, workspace_id TEXT NOT NULL, sender_email TEXT NOT NULL,
      contact_id INTEGER, subject TEXT, was_filtered BOOLEAN DEFAULT 0, filter_reason TEXT,
      permissions_granted TEXT, received_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
      FOREIGN KEY (contact_id) REFERENCES global_contacts (id)
    );
    INSERT INTO global_contacts (id, name, email) VALUES (1, 'Bo', 'bo@example.com'), (2, 'Cy', 'cy@example.com');
    INSERT INTO workspace_contact_permissions (workspace_id, contact_id) VALUES ('one', 1), ('one', 2);
    INSERT INTO email_filter_logs_v2 (id, workspace_id, sender_email, contact_id, subject) VALUES
      (7, 'one', 'bo@example.com', 1, 'Hello'), (9, 'one', 'cy@example.com', 2, 'Hi');
  `)
  // Shows that foreign keys are enforced and the old table does refuse; otherwise the deletion
  // below would prove nothing.
  expect(() => database.exec('DELETE FROM global_contacts WHERE id = 1')).toThrow('FOREIGN KEY')

  await start(database)
  database.exec('DELETE FROM global_contacts WHERE id = 1')
  // The log is rebuilt with its ids 7 and 9. Deleting contact 1 empties only the reference in row
  // 7 and keeps the mail's entry.
  expect(
    database.prepare('SELECT id, contact_id, subject FROM email_filter_logs_v2 ORDER BY id').raw().all(),
  ).toEqual([
    [7, null, 'Hello'],
    [9, 2, 'Hi'],
  ])
  // The deleted contact's permission went with it, and the one of contact 2 stayed.
  expect(database.prepare('SELECT contact_id FROM workspace_contact_permissions').pluck().all()).toEqual([2])
})

test('a migration that fails half-way leaves nothing behind and succeeds once the cause is gone', async () => {
  // SQLite refuses a table with the name of an existing index, even under IF NOT EXISTS. The
  // migrator looks for tables only, so it doesn't mistake the index for a finished migration.
  const database = openWith()
  // Takes the name of the third table that the migration makes.
  database.exec(`CREATE TABLE other (id); CREATE INDEX global_permission_templates ON other (id)`)
  await expect(start(database)).rejects.toThrow('Contacts system migration failed: ')
  expect(database.inTransaction).toBe(false)
  // This table is made before the failing one. Had it stayed, the next start would take the global
  // migration for done and skip the rest.
  expect(database.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'global_contacts'`).get()).toBeUndefined()

  database.exec('DROP INDEX global_permission_templates')
  // Not throwing is the check: verifyMigration has then found all required tables.
  await start(database)
})

test('a file that lacks a contacts table stops the start', async () => {
  const database = openWith()
  await start(database)
  // With global_contacts still in place the global script isn't run again, so nothing recreates
  // these two and verifyMigration reports them.
  database.exec('DROP TABLE workspace_contact_permissions; DROP TABLE email_filter_logs_v2')
  await expect(start(database)).rejects.toThrow(
    'Contacts migration missing required tables: workspace_contact_permissions, email_filter_logs_v2',
  )
})

test('the contacts can be migrated without a server, which later finds them complete', async () => {
  env = createTestEnvironment()
  // None of these folders exist, so the migration has to create them before it can open the file.
  const path = join(env.root, 'not', 'there', 'yet.db')
  env.variables.SORVANE_DB_PATH = path
  expect(migrateContacts(env, ['--sample-data'])).toBe(0)
  // Opened apart from the environment, to read what really got into the file.
  const database = new Sqlite(path)
  const stats = database.prepare(
    'SELECT total_emails, processed_emails, blocked_emails FROM v_email_filter_stats',
  )
  // The samples hold two mails, one let through and one filtered, which gives 2, 1 and 1.
  expect(stats.raw().all()).toEqual([[2, 1, 1]])
  database.close()

  await start(openApplicationDatabase(env))
  // The samples are in the file already, so adding them again fails, and createSampleData returns
  // that instead of throwing.
  expect(new DatabaseMigrator(openApplicationDatabase(env), env.log).createSampleData().success).toBe(false)
})
