import { addMissingColumns, type Database } from '../../base/databases.ts'

/** The tables that one owner keeps in the ledger's file. Applied at every opening, so all of it is repeatable. */
export interface SchemaContributor {
  /** `CREATE TABLE IF NOT EXISTS …` and the indexes. */
  createSql?: string
  /**
   * Columns that tables of an earlier release lack, each with its declaration: `{ facts: { content_hash: 'TEXT' } }`.
   * They are there before the indexes of `createSql` are made.
   */
  columns?: Record<string, Record<string, string>>
  /** Runs when the tables stand. It must not take long, and its failure is only logged. */
  afterApply?(database: Database): void
}

export function applySchema(database: Database, { createSql = '', columns = {} }: SchemaContributor): void {
  addColumns(database, columns)
  database.exec(createSql)
  addColumns(database, columns)
}

function addColumns(database: Database, columns: Record<string, Record<string, string>>): void {
  for (const [table, declarations] of Object.entries(columns)) {
    if (!lacksColumns(database, table, declarations)) continue
    // Another process may be opening the same older file; whoever comes second finds the columns there.
    database.transaction(() => addMissingColumns(database, table, declarations)).immediate()
  }
}

/** False also for a table that doesn't exist yet. */
function lacksColumns(database: Database, table: string, declarations: Record<string, string>): boolean {
  const names = database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)
  return names.length > 0 && Object.keys(declarations).some((name) => !names.includes(name))
}
