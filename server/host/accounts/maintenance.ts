import { createEnvironment, type Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { openApplicationDatabase } from './applicationDatabase.ts'
import { DatabaseMigrator } from './databaseMigrator.ts'

/**
 * Migrates the contacts of a data folder without starting the server; `--sample-data` adds contacts to try
 * them with. Answers the exit status.
 */
export function migrateContacts(env: Environment, options: readonly string[]): 0 | 1 {
  try {
    const migrator = new DatabaseMigrator(openApplicationDatabase(env), env.log)
    const result = migrator.migrate()
    if (!result.success) throw new Error(result.error)
    if (options.includes('--sample-data')) env.log.info('Sample data:', migrator.createSampleData())
    return 0
  } catch (error) {
    env.log.error('❌ Migration failed:', messageOf(error))
    return 1
  }
}

if (import.meta.main) {
  const env = createEnvironment()
  process.exitCode = migrateContacts(env, process.argv.slice(2))
  await env.closing.closeAll()
}
