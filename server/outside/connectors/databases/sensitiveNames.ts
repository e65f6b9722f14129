import { createCatalogueReader, type TableName } from './catalogue.ts'
import type { DatabaseEngine, OpenDatabase } from './engines/engine.ts'
import { readSql } from './sql/readSql.ts'
import type { GuardedStatement } from './sql/sqlGuard.ts'
import { findTables } from './sql/statementTables.ts'
import { type StoredView, withRenamedColumns } from './sql/viewColumns.ts'

const MOST_TABLES = 10_000
const NUMBER = /^(\w*int\w*|numeric|decimal|double|float|real)/i

/**
 * The names under which a statement may meet sensitive values: those that people have named, and what the views that it
 * reads make of them.
 */
export async function findSensitiveNames(
  { dialect }: Pick<DatabaseEngine, 'dialect'>,
  database: OpenDatabase,
  { tables }: GuardedStatement,
  sensitiveFields: readonly string[],
): Promise<readonly string[]> {
  if (sensitiveFields.length === 0) return sensitiveFields
  const sensitive = new Set(sensitiveFields.map((field) => field.trim().toLowerCase()))
  const catalogue = createCatalogueReader({ dialect }, database)

  /** Of a view that can't be looked into: what no table has, unless it can only be a count or a sum. */
  async function unmatchedColumns(view: TableName): Promise<string[]> {
    const own = (await catalogue.listColumns([view])).get(view.qualifiedName) ?? []
    const stored = await catalogue.listColumns(await catalogue.listTables([view.schema], MOST_TABLES))
    const known = [...stored.values()].flat()
    const harmless = new Set(
      known.map(({ name }) => name.toLowerCase()).filter((name) => !sensitive.has(name)),
    )
    const hasNumbers = known.some(({ name, type }) => sensitive.has(name.toLowerCase()) && NUMBER.test(type))
    return own
      .filter(({ name, type }) => !harmless.has(name.toLowerCase()) && (hasNumbers || !NUMBER.test(type)))
      .map(({ name }) => name.toLowerCase())
  }

  const views: StoredView[] = []
  const seen = new Set<string>()
  for (let names = namesOf(tables.references); names.length > 0; ) {
    for (const name of names) seen.add(name)
    const behind: string[] = []
    for (const { definition, columns, ...view } of await catalogue.listViews(names)) {
      if (definition === '') {
        views.push({ definition: null, columns: await unmatchedColumns(view) })
        continue
      }
      views.push({ definition, columns: columns.map((name) => name.toLowerCase()) })
      behind.push(...namesOf(findTables(readSql(definition, dialect)).references))
    }
    names = behind.filter((name) => !seen.has(name))
  }
  return [...withRenamedColumns(views, sensitive, dialect)]
}

/** Without their schemas: those of one name are taken for each other. */
const namesOf = (references: readonly string[]) => [
  ...new Set(references.map((reference) => reference.slice(reference.lastIndexOf('.') + 1))),
]
