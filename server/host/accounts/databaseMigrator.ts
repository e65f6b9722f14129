/*
 * Brings the tables of mail contacts up to date and reports on their state. The migrate method
 * asks the schema which steps a file still needs, runs the SQL scripts for those and ends with a
 * check of the required tables. The order counts, because the global list is filled from the
 * contacts of the workspaces. Nothing is remembered between calls: the answers come from
 * sqlite_master each time, so a finished file passes through without a script.
 */
import type { Database } from '../../base/data/databases.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import { runScripts } from './sqlScripts.ts'

/**
 * These stay required after the move to the global list; verifyMigration fails without them.
 */
const WORKSPACE_TABLES = [
  'workspace_security_configs',
  'workspace_contacts',
  'permission_templates',
  'email_filter_logs',
]
const GLOBAL_TABLES = [
  'global_contacts',
  'workspace_contact_permissions',
  'global_permission_templates',
  'workspace_security_configs_v2',
  'email_filter_logs_v2',
]

export type MigrationResult =
  { success: true; message: string; timestamp: string } | { success: false; error: string; timestamp: string }

/** Moves the mail contacts from one list a workspace to one list for all, with permissions a workspace. */
export class DatabaseMigrator {
  readonly #database: Database
  readonly #log: Log

  constructor(database: Database, log: Log) {
    this.#database = database
    this.#log = log
  }

  /**
   * Failures come back as a result, not as an exception, so a caller has to look at success. At a
   * server start initializeDatabase turns a failed result into an error.
   */
  migrate(): MigrationResult {
    const timestamp = new Date().toISOString()
    try {
      this.#log.info('🚀 Starting contacts migration...')
      // Each question is asked after the step before it has run. A file with workspace_contacts
      // but no global_contacts skips this line and runs the next; a file with neither runs both.
      if (this.needsMigration()) runScripts(this.#database, ['contacts.sql', 'migrate-contacts.sql'])
      if (this.needsGlobalMigration()) runScripts(this.#database, ['migrate-global-contacts.sql'])
      if (this.#logKeepsContacts()) runScripts(this.#database, ['migrate-filter-log.sql'])
      // What this throws is caught below, so a missing table makes the migration fail even when
      // all the scripts succeeded.
      this.verifyMigration()
      this.#log.info('✅ Contacts migration completed')
      return { success: true, message: 'Migration completed successfully', timestamp }
    } catch (error) {
      this.#log.error('❌ Database migration failed:', messageOf(error))
      return { success: false, error: messageOf(error), timestamp }
    }
  }

  needsMigration(): boolean {
    try {
      return !this.#exists('workspace_contacts')
    } catch (error) {
      this.#log.error('Error checking migration status:', messageOf(error))
      // A schema that can't be read counts as not migrated, so migrate tries the scripts rather
      // than skipping them.
      return true
    }
  }

  /**
   * Looks at one table for the whole step, which works only because a failed script leaves none of
   * its tables behind. If global_contacts exists and a sister table doesn't, the step isn't
   * repeated and verifyMigration reports the gap.
   */
  needsGlobalMigration(): boolean {
    try {
      return !this.#exists('global_contacts')
    } catch (error) {
      this.#log.error('Error checking global migration status:', messageOf(error))
      return true
    }
  }

  /** Logs what there is, and fails when a table is missing that the contacts can't do without. */
  verifyMigration(): void {
    const tables = this.#names('table')
    const present = (wanted: readonly string[]) => wanted.filter((name) => tables.includes(name))
    // Leaves out the indexes that SQLite makes by itself, whose names begin with
    // sqlite_autoindex_.
    const indexes = this.#names('index').filter((name) => name.startsWith('idx_'))
    this.#log.info('📋 Workspace contacts tables:', present(WORKSPACE_TABLES).join(', '))
    this.#log.info('📋 Global contacts tables:', present(GLOBAL_TABLES).join(', '))
    this.#log.info('📋 Indexes:', indexes.length)
    this.#log.info(
      '📋 Global permission templates:',
      tables.includes('global_permission_templates')
        ? this.#count('global_permission_templates')
        : 'none yet',
    )
    this.#log.info('📋 Views:', this.#names('view').join(', '))

    // Collects all the missing names before failing, in the order of the two lists, so one error
    // tells the whole gap.
    const missing = [...WORKSPACE_TABLES, ...GLOBAL_TABLES].filter((name) => !tables.includes(name))
    if (missing.length > 0) {
      throw new Error(`Contacts migration missing required tables: ${missing.join(', ')}`)
    }
  }

  /**
   * Looks at four of the nine tables that verifyMigration requires, so it is the milder check: a
   * file without email_filter_logs_v2 still counts as completed here. When reading fails, the
   * answer has error in place of basic and global.
   */
  getMigrationStatus() {
    const lastChecked = new Date().toISOString()
    try {
      const contactsTableExists = this.#exists('workspace_contacts')
      const configTableExists = this.#exists('workspace_security_configs')
      const globalContactsTableExists = this.#exists('global_contacts')
      const workspacePermissionsTableExists = this.#exists('workspace_contact_permissions')
      const basic = {
        contactsTableExists,
        configTableExists,
        templatesCount: this.#count('permission_templates', `WHERE workspace_id = 'default'`),
        contactsCount: this.#count('workspace_contacts'),
        migrationCompleted: contactsTableExists && configTableExists,
      }
      const global = {
        globalContactsTableExists,
        workspacePermissionsTableExists,
        globalContactsCount: this.#count('global_contacts'),
        migrationCompleted: globalContactsTableExists && workspacePermissionsTableExists,
      }
      const overallCompleted = basic.migrationCompleted && global.migrationCompleted
      return { basic, global, overallCompleted, lastChecked }
    } catch (error) {
      return { error: messageOf(error), overallCompleted: false, lastChecked }
    }
  }

  /** Fills a workspace with contacts and mail to try the contact filter on. */
  createSampleData(workspaceId = 'test-workspace') {
    try {
      // All samples or none: if a contact is refused, the changed security settings of the
      // workspace are taken back too.
      this.#database.transaction(() => this.#insertSamples(workspaceId)).immediate()
      return { success: true as const, message: 'Sample data created successfully' }
    } catch (error) {
      return { success: false as const, error: messageOf(error) }
    }
  }

  #insertSamples(workspaceId: string): void {
    // Replaces the whole row of a workspace that has one already, so columns not named here return
    // to their defaults.
    this.#database
      .prepare(
        `INSERT OR REPLACE INTO workspace_security_configs
           (workspace_id, security_strategy, enable_contact_filter) VALUES (?, 'whitelist', 1)`,
      )
      .run(workspaceId)
    // A plain INSERT, unlike the one above, so a second run for the same workspace fails on the
    // first contact.
    const addContact = this.#database.prepare(
      `INSERT INTO workspace_contacts (workspace_id, name, email, position, department, phone, notes, status)
       VALUES (?, ?, ?, ?, ?, ?, ?, 'active')`,
    )
    addContact.run(workspaceId, '张三', 'zhangsan@example.com', '财务经理', '财务部', '13800000001', '示例')
    addContact.run(workspaceId, '李四', 'lisi@example.com', '普通员工', '市场部', '13800000002', '示例')
    addContact.run(workspaceId, '王五', 'wangwu@example.com', '部门主管', '技术部', '13800000003', '示例')
    const addMail = this.#database.prepare(
      `INSERT INTO email_filter_logs (workspace_id, sender_email, subject, was_filtered, filter_reason)
       VALUES (?, ?, ?, ?, ?)`,
    )
    addMail.run(workspaceId, 'zhangsan@example.com', '月度财务报告', 0, null)
    addMail.run(workspaceId, 'stranger@example.net', '推广邮件', 1, 'Sender not in contacts')
  }

  /** The filter log of an earlier release refuses that a contact who once sent mail is deleted. */
  #logKeepsContacts(): boolean {
    // A key declared without ON DELETE is listed as 'NO ACTION', which makes this true; after the
    // script it reads 'SET NULL' and the step isn't run again. A missing table lists no keys and
    // gives false, which leaves it to verifyMigration.
    return this.#database
      .prepare<[], { on_delete: string }>(
        `SELECT on_delete FROM pragma_foreign_key_list('email_filter_logs_v2')`,
      )
      .all()
      .some((key) => key.on_delete !== 'SET NULL')
  }

  #names(type: 'table' | 'index' | 'view'): string[] {
    return this.#database
      .prepare<[string], string>('SELECT name FROM sqlite_master WHERE type = ?')
      .pluck()
      .all(type)
  }

  #exists(table: string): boolean {
    // An index or view of that name doesn't count.
    return this.#names('table').includes(table)
  }

  #count(table: string, condition = ''): number {
    // Lets the status of an incomplete file be read: a table that isn't there counts 0 rows
    // instead of failing the query.
    if (!this.#exists(table)) return 0
    // SQLite can't bind a table name as a parameter, so both strings become part of the statement.
    // Callers pass only constants written in this class.
    return this.#database.prepare<[], number>(`SELECT COUNT(*) FROM ${table} ${condition}`).pluck().get() ?? 0
  }
}
