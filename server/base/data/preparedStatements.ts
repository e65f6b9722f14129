import type { Statement } from 'better-sqlite3'
import type { Database } from './databases.ts'

/** Gives the statement of an SQL text, compiled at its first use. */
export type Prepare = <Row = unknown>(sql: string) => Statement<unknown[], Row>

/** Asks for the database at every use: statements are compiled anew when it has been opened again. */
export function prepareOnce(database: () => Database): Prepare {
  const statements = new Map<string, Statement<unknown[], unknown>>()
  let compiledFor: Database | undefined
  return <Row>(sql: string) => {
    const present = database()
    if (present !== compiledFor) statements.clear()
    compiledFor = present
    const statement = statements.get(sql) ?? present.prepare<unknown[], unknown>(sql)
    statements.set(sql, statement)
    return statement as Statement<unknown[], Row>
  }
}

/** Writes one row, column by column as it names them; the others get their defaults. Answers whether it did. */
export function insertRow<Row extends object>(
  prepare: Prepare,
  table: string,
  row: Partial<Row>,
  verb: 'INSERT' | 'INSERT OR IGNORE' | 'INSERT OR REPLACE' = 'INSERT',
): boolean {
  const columns = Object.keys(row)
  const values = columns.map((column) => `@${column}`)
  const sql = `${verb} INTO ${table} (${columns.join(', ')}) VALUES (${values.join(', ')})`
  return prepare(sql).run(row).changes > 0
}
