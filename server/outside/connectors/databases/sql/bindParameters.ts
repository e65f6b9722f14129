import { isJsonObject, listOf } from '../../../../base/data/jsonValues.ts'
import type { SqlDialect, SqlStatement } from './readSql.ts'

/** The placeholder of the value with this number, from 1 on. */
const PLACEHOLDERS: Readonly<Record<SqlDialect, (number: number) => string>> = {
  postgresql: (number) => `$${number}`,
  mysql: () => '?',
  sqlite: () => '?',
}

/** A list is for the engine's own placeholders; the names of an object stand in the statement as ":name". */
export function bindParameters(
  statement: SqlStatement,
  params: unknown,
): { sql: string; values: readonly unknown[] } {
  // One engine has lists of its own, and its driver writes them.
  const toValue = (value: unknown) =>
    typeof value === 'object' && value !== null && statement.dialect !== 'postgresql'
      ? JSON.stringify(value)
      : (value ?? null)
  if (!isJsonObject(params)) {
    return { sql: statement.sql, values: listOf(params).map(toValue) }
  }
  const values: unknown[] = []
  let sql = ''
  let copied = 0
  const { tokens } = statement
  for (const [index, { kind, from, to }] of tokens.entries()) {
    const sign = tokens[index - 1]
    const name = statement.sql.slice(from, to)
    const isNamed = kind === 'word' && sign?.kind === 'sign' && sign.name === ':' && sign.to === from
    // Two of them stand before a type.
    const isType = tokens[index - 2]?.name === ':' && tokens[index - 2]?.to === sign?.from
    if (!isNamed || isType || !Object.hasOwn(params, name)) continue
    values.push(toValue(params[name]))
    sql += statement.sql.slice(copied, sign.from) + PLACEHOLDERS[statement.dialect](values.length)
    copied = to
  }
  return { sql: sql + statement.sql.slice(copied), values }
}
