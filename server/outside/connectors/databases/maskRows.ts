import type { StatementResult } from './engines/engine.ts'
import { containsName, type GuardedStatement } from './sql/sqlGuard.ts'

export const MASKED = '***MASKED***'

export interface ShownColumn {
  key: string
  label: string
  dataTypeId: number | string | null
}

export interface ShownRows {
  columns: ShownColumn[]
  rows: Record<string, unknown>[]
}

/**
 * The rows by the names of their columns, without the values of sensitive fields. Where a column comes from the
 * database has said; what it has worked out may hold such a value as soon as the statement has touched one.
 */
export function maskRows(
  { columns, rows }: Pick<StatementResult, 'columns' | 'rows'>,
  statement: GuardedStatement,
  sensitiveFields: readonly string[],
): ShownRows {
  const { tables } = statement
  const sensitive = namesOf(sensitiveFields)
  const isTouched = touches(statement, sensitive)
  const isMasked = columns.map(({ name, origin }) => {
    if (sensitive.size === 0) return false
    if (sensitive.has(name.toLowerCase())) return true
    // Drivers name only one half of a UNION, and give the names of subqueries for those of tables.
    const isOwn = tables.readsAnything === null && !tables.hasSetOperation
    const isKnown = origin && isOwn && !tables.derivedNames.has(origin.table.toLowerCase())
    return isKnown ? sensitive.has(origin.column.toLowerCase()) : isTouched
  })
  const keys = numberEqualNames(columns.map(({ name }) => name))
  return {
    columns: columns.map(({ typeId }, at) => ({ key: keys[at]!, label: keys[at]!, dataTypeId: typeId })),
    // Thousands of them: lists of pairs in between would take longer than all the rest.
    rows: rows.map((row) => {
      const shown: Record<string, unknown> = {}
      for (const [at, key] of keys.entries()) shown[key] = isMasked[at] ? MASKED : row[at]
      return shown
    }),
  }
}

/**
 * What a database says of a failure, without the values that it quotes: made to read a text as a number, it tells the
 * text. Words of the statement itself stay.
 */
export function maskFailure(
  message: string,
  statement: GuardedStatement,
  sensitiveFields: readonly string[],
): string {
  if (!touches(statement, namesOf(sensitiveFields))) return message
  const text = statement.sql.toLowerCase()
  const foreign = [...message.matchAll(/(["'`])(.*?)\1/gs)].find(
    ([, , quoted]) => !containsName(text, quoted!.toLowerCase()),
  )
  if (!foreign) return message
  // A value may hold quotation marks, too.
  const end = Math.max(...['"', "'", '`'].map((mark) => message.lastIndexOf(mark)))
  return message.slice(0, foreign.index) + MASKED + message.slice(end + 1)
}

const namesOf = (fields: readonly string[]) =>
  new Set(fields.map((field) => field.trim().toLowerCase()).filter(Boolean))

function touches({ tables, sql }: GuardedStatement, sensitive: ReadonlySet<string>): boolean {
  const text = sql.toLowerCase()
  return (
    sensitive.size > 0 &&
    (tables.readsAnything !== null ||
      tables.passesWholeRows ||
      [...sensitive].some((field) => containsName(text, field)))
  )
}

/** Two columns of one name would be one in an object, and one name is none there. */
function numberEqualNames(names: readonly string[]): string[] {
  const taken = new Set(['__proto__'])
  return names.map((name) => {
    let key = name
    for (let number = 2; taken.has(key); number++) key = `${name}_${number}`
    taken.add(key)
    return key
  })
}
