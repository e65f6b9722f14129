import type { Statement } from 'better-sqlite3'
import type { Database } from './databases.ts'

/** Gives the statement of an SQL text, compiled at its first use. */
export type Prepare = <Row = unknown>(sql: string) => Statement<unknown[], Row>

/** Takes the database as a function, since stores are created before it is open. */
export function prepareOnce(database: () => Database): Prepare {
  const statements = new Map<string, Statement<unknown[], unknown>>()
  return <Row>(sql: string) => {
    const statement = statements.get(sql) ?? database().prepare<unknown[], unknown>(sql)
    statements.set(sql, statement)
    return statement as Statement<unknown[], Row>
  }
}
