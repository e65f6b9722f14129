import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Database } from '../../base/data/databases.ts'
import { codeOf } from '../../base/errors.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import type { Replace } from './replaceAllKnown.ts'

interface Column {
  table_name: string
  column_name: string
}

/**
 * Texts that a hash covers have to stay as they were written. A column says so in its declaration, `SEALED TEXT`;
 * these are older than the word.
 */
const SEALED_BEFORE = new Set([
  ...['facts.subject_key', 'facts.payload', 'facts.confirmed_by', 'facts.confirmation_ref'],
  ...['records.business_key', 'records.payload_json'],
  ...['record_revisions.business_key', 'record_revisions.payload_json'],
  ...['cw_works.contract_json', 'cw_revisions.contract_json', 'cw_handoff_drafts.contract_json'],
  ...['delivery_revisions.contract_json', 'delivery_revisions.declaration_json'],
  'delivery_requests.declaration_json',
])

/** The databases of the system itself: tool servers bring their own, about which nobody here knows anything. */
export async function collectMigratedDatabases(
  dataFolder: string,
  files: readonly string[],
  elsewhere: readonly string[] = [],
): Promise<string[]> {
  const toolServers = join(dataFolder, '.system', 'mcp-servers')
  const databases: string[] = []
  for (const file of files) {
    // Who puts one elsewhere calls it as he likes.
    const isNamedSo = /\.(db|sqlite)$/.test(file) || elsewhere.includes(file)
    if (!isNamedSo || isPathInside(toolServers, file)) continue
    if (await isSqliteFile(file)) databases.push(file)
  }
  return databases
}

/**
 * Answers whether the database has texts at all. Where it is known what is looked for, only texts with one of these
 * `mentions` are held against the names: others may be working with the database.
 */
export async function migrateSqliteFile(
  path: string,
  replace: Replace,
  mentions: readonly string[] | null = null,
): Promise<boolean> {
  const { default: Sqlite } = await import('better-sqlite3')
  const database = new Sqlite(path, { fileMustExist: true })
  try {
    // As everywhere: what is deleted is overwritten.
    database.pragma('secure_delete = ON')
    // Parents and their children change one after the other.
    database.pragma('foreign_keys = OFF')
    database.function('realign', { deterministic: true }, (value) => {
      const text = replace(value as string)
      return text === value ? null : text
    })
    const columns = textColumnsOf(database).filter(
      ({ table_name, column_name }) => !SEALED_BEFORE.has(`${table_name}.${column_name}`),
    )
    database
      .transaction(() => {
        for (const column of columns) realignColumn(database, column, mentions)
        if (mentions) return
        const state = database.pragma('integrity_check', { simple: true })
        if (state !== 'ok') throw new Error(`SQLite 完整性校验失败：${basename(path)}`)
      })
      .immediate()
    return columns.length > 0
  } finally {
    // The last one to close it also puts what lies in its write-ahead log where it belongs.
    database.close()
  }
}

function textColumnsOf(database: Database): Column[] {
  return database
    .prepare<[], Column>(`
      SELECT tables.name AS table_name, columns.name AS column_name
      FROM pragma_table_list AS tables JOIN pragma_table_info(tables.name) AS columns
      WHERE tables.schema = 'main' AND tables.type = 'table' AND tables.name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
        AND (columns.type = '' OR columns.type LIKE '%CHAR%' OR columns.type LIKE '%CLOB%'
          OR columns.type LIKE '%TEXT%' OR columns.type LIKE '%JSON%') AND columns.type NOT LIKE '%SEALED%'`)
    .all()
}

function realignColumn(
  database: Database,
  { table_name, column_name }: Column,
  mentions: readonly string[] | null,
): void {
  const column = quoteIdentifier(column_name)
  const isMeant = mentions?.map((name) => `instr(${column}, '${name.replaceAll("'", "''")}')`).join(' OR ')
  try {
    // A row whose new name another row has already stays as it is.
    database.exec(`UPDATE OR IGNORE ${quoteIdentifier(table_name)} SET ${column} = realign(${column})
      WHERE typeof(${column}) = 'text' AND (${isMeant ?? 'TRUE'}) AND realign(${column}) IS NOT NULL`)
  } catch (error) {
    // Its owner forbids every change of what was written once.
    if (codeOf(error) !== 'SQLITE_CONSTRAINT_TRIGGER') throw error
  }
}

const quoteIdentifier = (name: string) => `"${name.replaceAll('"', '""')}"`

async function isSqliteFile(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    const { buffer } = await file.read(Buffer.alloc(16), 0, 16, 0)
    return buffer.toString('latin1') === 'SQLite format 3\0'
  } finally {
    await file.close()
  }
}
