import { refusal } from '../../refusal.ts'
import type { DatabasePolicy } from '../databasePolicy.ts'
import { readSql, type SqlDialect, type SqlStatement } from './readSql.ts'
import { findTables, type StatementTables } from './statementTables.ts'

export interface GuardedStatement extends SqlStatement {
  tables: StatementTables
}

export interface ReadStatement extends GuardedStatement {
  /** The number of rows to which the statement was limited here; null when it has a limit of its own, or none. */
  automaticLimit: number | null
}

export interface ChangeStatement extends GuardedStatement {
  kind: 'insert' | 'update' | 'delete'
  requiresConfirmation: boolean
}

const DDL = /\b(create|alter|drop|truncate|grant|revoke|vacuum|reindex|comment|analyze)\b/i
const CHANGES = /\b(insert|update|delete)\b/gi
/** Functions whose effects no transaction takes back: on another connection, or in the server's files. */
const WRITES_ELSEWHERE = /^(dblink\w*|lo_export|pg_file_\w+)$/
/** Where databases keep the passwords of their users, or what they have made of them. */
const HOLDS_PASSWORDS =
  /^(mysql\.(user|global_priv|servers)|(pg_catalog\.)?pg_(authid|shadow|user_mappings?|subscription))$/
const DEFAULT_LIMIT = 500
const SUMMARY_LENGTH = 240

/** Fails unless the connector's policy lets the agent read this. What it answers is what may be executed. */
export function validateReadSql(
  text: string,
  policy: DatabasePolicy,
  { dialect, metadataSchemas }: { dialect: SqlDialect; metadataSchemas: readonly string[] },
): ReadStatement {
  const statement = validate(text, policy, dialect, metadataSchemas)
  if (!policy.allowSelect) throw refusal('SELECT is disabled by connector policy')
  if (!/^(select|with|show|explain)\b/i.test(statement.sql)) {
    throw refusal('query_database only allows SELECT / WITH / SHOW / EXPLAIN')
  }
  if (statement.blanked.search(CHANGES) !== -1) {
    throw refusal('Write statements must use execute_database_mutation')
  }
  const { tokens } = statement
  // It makes a table, a file or a variable.
  if (tokens.some(({ kind, name }) => kind === 'word' && name === 'into')) {
    throw refusal('query_database does not allow INTO')
  }
  const isOfPasswords = statement.tables.references.some((name) => HOLDS_PASSWORDS.test(name))
  // One engine shows the connector's own password there.
  if (isOfPasswords || /^show\b.*\bgrants\b/is.test(statement.blanked)) {
    throw refusal('query_database shows no passwords, nor rights together with them')
  }
  const bypass = tokens.find(({ name }, at) => WRITES_ELSEWHERE.test(name) && tokens[at + 1]?.name === '(')
  if (bypass) throw refusal(`query_database does not allow ${bypass.name}`)
  const isLimited =
    !/^(select|with)\b/i.test(statement.sql) || hasOuterWord(statement, 'limit', 'fetch', 'for')
  if (isLimited) return { ...statement, automaticLimit: null }
  const automaticLimit = policy.autoLimit || DEFAULT_LIMIT
  return { ...statement, sql: `${withoutSemicolon(statement.sql)} LIMIT ${automaticLimit}`, automaticLimit }
}

/** The same for what changes data. */
export function validateMutationSql(
  text: string,
  policy: DatabasePolicy,
  { dialect }: { dialect: SqlDialect },
): ChangeStatement {
  const statement = validate(text, policy, dialect, [])
  if (policy.mode !== 'readwrite') throw refusal('Connector is not in readwrite mode')
  const kind = /^(insert|update|delete)\b/i.exec(statement.sql)?.[0].toLowerCase() as
    | ChangeStatement['kind']
    | undefined
  if (!kind) throw refusal('execute_database_mutation only allows INSERT / UPDATE / DELETE')
  const allowed = { insert: policy.allowInsert, update: policy.allowUpdate, delete: policy.allowDelete }
  // An INSERT that updates what is there already is both.
  for (const [word] of statement.blanked.matchAll(CHANGES)) {
    if (!allowed[word.toLowerCase() as typeof kind]) {
      throw refusal(`${word.toUpperCase()} is disabled by connector policy`)
    }
  }
  const needsWhere = policy.requireWhereForUpdateDelete && kind !== 'insert'
  // One in a subquery picks what is read there, not what is changed here.
  if (needsWhere && !hasOuterWord(statement, 'where')) {
    throw refusal('UPDATE / DELETE statements require WHERE')
  }
  const requiresConfirmation =
    policy.requireConfirmationForWrite || (kind === 'delete' && policy.requireConfirmationForDelete)
  return { ...statement, kind, requiresConfirmation }
}

/** A statement as the audit trail keeps it: passwords and the values of rows stand in its texts. */
export const summarizeForAudit = (statement: SqlStatement): string =>
  summarizeSql({ sql: statement.blanked.replaceAll("''", "'…'") })

/** A statement in one line, for whoever has written it. */
export function summarizeSql({ sql }: Pick<SqlStatement, 'sql'>): string {
  const line = sql.replace(/\s+/g, ' ')
  return line.length > SUMMARY_LENGTH ? `${line.slice(0, SUMMARY_LENGTH - 3)}...` : line
}

function validate(
  text: string,
  policy: DatabasePolicy,
  dialect: SqlDialect,
  metadataSchemas: readonly string[],
): GuardedStatement {
  const statement = readSql(text, dialect)
  if (statement.sql === '') throw refusal('SQL is required')
  if (withoutSemicolon(statement.sql).includes(';')) throw refusal('Multiple SQL statements are not allowed')
  if (DDL.test(statement.blanked)) {
    throw refusal('DDL statements are not allowed by database connector policy')
  }
  const tables = findTables(statement)
  assertNotBlocked(statement, tables, policy.blockedTables)
  assertListed(tables, policy, metadataSchemas)
  const { allowedSchemas, allowedTables, blockedTables } = policy
  const isRestricted = namesOf([...allowedSchemas, ...allowedTables, ...blockedTables]).length > 0
  if (isRestricted && tables.readsAnything !== null) {
    throw refusal(`SQL may read tables outside connector policy: ${tables.readsAnything}`)
  }
  return { ...statement, tables }
}

function assertNotBlocked(
  { sql }: SqlStatement,
  { references }: StatementTables,
  blocked?: readonly string[],
) {
  const text = sql.replace(/["`[\]]/g, '').toLowerCase()
  const isBlocked = (name: string) => references.includes(name) || containsName(text, name)
  if (namesOf(blocked).some(isBlocked)) throw refusal('SQL references a blocked table')
}

function assertListed(
  tables: StatementTables,
  { allowedSchemas, allowedTables }: DatabasePolicy,
  metadataSchemas: readonly string[],
) {
  const references = tables.references.filter(
    (reference) => !metadataSchemas.includes(reference.split('.')[0]!),
  )
  const schemas = namesOf(allowedSchemas)
  const foreign = references.find((each) => each.includes('.') && !schemas.includes(each.split('.')[0]!))
  if (schemas.length > 0 && foreign !== undefined) {
    throw refusal(`SQL references schema outside allowedSchemas: ${foreign}`)
  }
  const listed = namesOf(allowedTables)
  const unlisted = references.find((each) => !listed.includes(each) && !listed.includes(lastPartOf(each)))
  if (listed.length > 0 && unlisted !== undefined) {
    throw refusal(`SQL references table outside allowedTables: ${unlisted}`)
  }
}

/** Whether a name stands in a text as a word of its own, in any script. Both are given in lower case. */
export function containsName(text: string, name: string): boolean {
  return new RegExp(`(?<![\\p{L}\\p{N}_$])${RegExp.escape(name)}(?![\\p{L}\\p{N}_$])`, 'u').test(text)
}

/** Whether one of the words stands outside of all parentheses. */
function hasOuterWord({ tokens }: SqlStatement, ...words: string[]): boolean {
  let depth = 0
  return tokens.some(({ kind, name }, at) => {
    if (kind === 'sign') depth += name === '(' ? 1 : name === ')' ? -1 : 0
    const isName = tokens[at - 1]?.kind === 'sign' && tokens[at - 1]!.name === '.'
    return depth === 0 && kind === 'word' && words.includes(name) && !isName
  })
}

const lastPartOf = (reference: string) => reference.slice(reference.lastIndexOf('.') + 1)
const namesOf = (given: readonly string[] = []) =>
  given.map((name) => name.replace(/["`]/g, '').trim().toLowerCase()).filter(Boolean)

/** Letter by letter: a pattern would look at every run of blanks again and again. */
function withoutSemicolon(sql: string): string {
  let end = sql.length
  while (end > 0 && /[;\s]/.test(sql[end - 1]!)) end--
  return sql.slice(0, end)
}
