import { join } from 'node:path'
import { addMissingColumns, type Database } from '../../base/data/databases.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import { DatabaseMigrator } from './databaseMigrator.ts'
import { runScripts } from './sqlScripts.ts'

/**
 * Opens the one database of accounts and of the state that subsystems share. It belongs to the data folder:
 * another folder has other accounts.
 */
export function openApplicationDatabase(env: Environment): Database {
  const path = env.variables.SORVANE_DB_PATH || join(env.paths.getSorvaneDir(), 'auth.db')
  const database = env.databases.open(path, undefined, { evenOnFullDisk: true })
  env.log.info('Connected to SQLite database at:', path)
  return database
}

/** Creates what is missing and brings the file of an earlier release up to date; runs at every start. */
export async function initializeDatabase(database: Database, log: Log): Promise<void> {
  try {
    runScripts(database, ['contacts.sql', 'init.sql'])
    log.info('Database initialized successfully')

    log.info('🔄 Running contacts system migration...')
    const result = new DatabaseMigrator(database, log).migrate()
    if (!result.success) throw new Error(`Contacts system migration failed: ${result.error}`)
    log.info('✅ Contacts system migration completed')

    runKavroAuthMigration(database)
    log.info('✅ Kavro Cloud auth migration completed')
  } catch (error) {
    log.error('Error initializing database:', messageOf(error))
    throw error
  }
}

/** Adds the cloud's tables, and the columns that accounts and earlier cloud tables don't have yet. */
function runKavroAuthMigration(database: Database): void {
  const migrate = database.transaction(() => {
    addMissingColumns(database, 'users', {
      auth_mode: `TEXT DEFAULT 'local'`,
      kavro_sub: 'TEXT',
      kavro_org_id: 'TEXT',
      kavro_refresh_token: 'TEXT',
      display_name: 'TEXT',
    })
    runScripts(database, ['migrate-kavro-auth.sql'])
    for (const table of ['client_api_keys', 'client_tasks', 'client_files']) {
      addMissingColumns(database, table, { user_id: 'INTEGER' })
    }
    // What programs call a workspace stays as it was when the workspace gets another name.
    addMissingColumns(database, 'client_api_keys', { known_as: 'SEALED TEXT' })
    addMissingColumns(database, 'kavro_entitlements', {
      context_plane: 'TEXT',
      skills: 'TEXT',
      playbooks: 'TEXT',
      config_version: 'TEXT',
    })
    addMissingColumns(database, 'kavro_orgs', {
      ai_model: 'TEXT',
      ai_auth_style: 'TEXT',
      ai_model_policy: 'TEXT',
    })
    addMissingColumns(database, 'kavro_binding', {
      local_epoch: 'TEXT',
      epoch_identity: 'TEXT',
      prev_epochs: `TEXT NOT NULL DEFAULT '[]'`,
      company_id: 'TEXT',
      employee_id: 'TEXT',
    })
  })
  migrate.immediate()
}
