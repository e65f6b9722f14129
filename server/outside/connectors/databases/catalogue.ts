/*
 * Reads the make-up of a PostgreSQL, MySQL or SQLite database from its own catalogue: connection,
 * schemas, tables, columns and views. A set of statements per dialect selects its columns in one
 * common order, so the same row readers serve all three. The lists build on one another: schemas
 * narrow the tables, and the tables found narrow the columns. The reader works on a database that
 * its caller has already opened. Apart from it, a preview statement is built from cleaned names,
 * since a table's name cannot be bound as a value.
 */
import { refusal } from '../refusal.ts'
import type { DatabaseConfig, DatabaseEngine, OpenDatabase } from './engines/engine.ts'
import type { SqlDialect } from './sql/readSql.ts'

export interface TableName {
  schema: string
  name: string
  qualifiedName: string
}

/**
 * The type and the default are the database's own text, so they differ between engines.
 */
export interface TableColumn {
  name: string
  type: string
  nullable: boolean
  defaultValue?: string
}

/**
 * Statements with gaps into which createCatalogueReader puts lists of placeholders. Rows are taken
 * apart by position, so a new dialect must select its columns in the same order as the others.
 */
interface CatalogueSql {
  /** Who asks whom: database, user and version. */
  connection: string
  schemas: string
  /** Before the list of schemas, and behind it. */
  tables: [string, string]
  /** The same, with a list of tables in between. */
  columns: [string, string, string]
  /** Schema, name, definition and the names of the columns, a line each; before a list of names in lower case. */
  views: string
}

/**
 * PostgreSQL and MySQL both offer information_schema and can share these two.
 */
const STANDARD: Omit<CatalogueSql, 'connection' | 'schemas' | 'views'> = {
  tables: [
    `SELECT table_schema, table_name FROM information_schema.tables
     WHERE table_type = 'BASE TABLE' AND table_schema IN`,
    'ORDER BY table_schema, table_name',
  ],
  columns: [
    `SELECT table_schema, table_name, column_name, data_type, is_nullable, column_default
     FROM information_schema.columns WHERE table_schema IN`,
    'AND table_name IN',
    'ORDER BY table_schema, table_name, ordinal_position',
  ],
}

/**
 * SQLite has no information_schema, so its statements imitate those columns: the schema is the
 * constant 'main', and 'main' IN (…) uses up the schema placeholders and gives no rows when main
 * was not asked for. The backslash keeps _ from matching any character, and SQLite needs ESCAPE
 * for it because its LIKE has no escape character by default.
 */
const SQL: Readonly<Record<SqlDialect, CatalogueSql>> = {
  postgresql: {
    ...STANDARD,
    connection: 'SELECT current_database(), current_user, version()',
    schemas: `SELECT schema_name FROM information_schema.schemata
              WHERE schema_name NOT LIKE 'pg\\_%' AND schema_name <> 'information_schema' ORDER BY schema_name`,
    // The standard's own lists show definitions to nobody but the owners, and no views that are stored.
    views: `SELECT n.nspname, relname, pg_get_viewdef(c.oid), (
              SELECT string_agg(attname, chr(10)) FROM pg_attribute WHERE attrelid = c.oid AND attnum > 0)
            FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace
            WHERE relkind IN ('v', 'm') AND n.nspname NOT IN ('pg_catalog', 'information_schema')
              AND lower(relname) IN`,
  },
  mysql: {
    ...STANDARD,
    connection: 'SELECT database(), current_user(), version()',
    schemas: `SELECT schema_name FROM information_schema.schemata
              WHERE schema_name NOT IN ('information_schema', 'mysql', 'performance_schema', 'sys')
              ORDER BY schema_name`,
    views: `SELECT table_schema, table_name, view_definition, (
              SELECT group_concat(column_name SEPARATOR '\\n') FROM information_schema.columns c
              WHERE c.table_schema = v.table_schema AND c.table_name = v.table_name)
            FROM information_schema.views v WHERE lower(table_name) IN`,
  },
  sqlite: {
    connection: "SELECT 'main', '', 'SQLite ' || sqlite_version()",
    schemas: "SELECT 'main'",
    tables: [
      `SELECT 'main', name FROM sqlite_schema
       WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND 'main' IN`,
      'ORDER BY name',
    ],
    columns: [
      `SELECT 'main', t.name, c.name, c.type, iif(c."notnull", 'NO', 'YES'), c.dflt_value
       FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE 'main' IN`,
      'AND t.name IN',
      'ORDER BY t.name, c.cid',
    ],
    views: `SELECT 'main', name, sql, (SELECT group_concat(name, char(10)) FROM pragma_table_info(v.name))
            FROM sqlite_schema v WHERE type = 'view' AND lower(name) IN`,
  },
}

const MOST_TABLES = 500
const ROOM = { rows: 50_000, bytes: 16_000_000, origins: false }

/** Reads what a database consists of. */
export function createCatalogueReader({ dialect }: Pick<DatabaseEngine, 'dialect'>, database: OpenDatabase) {
  const sql = SQL[dialect]
  // Turns every cell into text or null, whatever the driver delivers, so that the readers below
  // can compare with words such as YES.
  const read = async (text: string, values: readonly string[] = []) =>
    (await database.run(text, values, ROOM)).rows.map((row) =>
      row.map((value) => (value === null ? null : String(value))),
    )
  // PostgreSQL numbers its placeholders, so a second list has to start behind the first: two
  // schemas give ($1, $2), and names from 3 on give ($3, $4). The others count question marks,
  // which makes the order of the values decisive.
  const list = (values: readonly string[], from = 1) =>
    `(${values.map((_, at) => (dialect === 'postgresql' ? `$${at + from}` : '?')).join(', ')})`

  return {
    async describeConnection() {
      // The inner default stands in for a missing row, which then gives three empty texts instead
      // of an error.
      const [[name, user, version] = []] = await read(sql.connection)
      return { database: name ?? '', user: user ?? '', version: version ?? '' }
    },

    listSchemas: async (): Promise<string[]> => (await read(sql.schemas)).map(([name]) => name!),

    async listTables(schemas: readonly string[], most = MOST_TABLES): Promise<TableName[]> {
      // An empty list would leave IN () behind, which PostgreSQL and MySQL reject.
      if (schemas.length === 0) return []
      const [before, behind] = sql.tables
      const rows = await read(`${before} ${list(schemas)} ${behind} LIMIT ${most}`, schemas)
      return rows.map(([schema, name]) => ({
        schema: schema!,
        name: name!,
        qualifiedName: `${schema}.${name}`,
      }))
    },

    /** The views of these names, in whatever schema. A definition is empty where the connector's user may not see it. */
    async listViews(names: readonly string[]) {
      // The statements compare names in lower case, so the given names have to be in lower case
      // too.
      const rows = await read(`${sql.views} ${list(names)}`, names)
      return rows.map(([schema, name, definition, columns]) => ({
        schema: schema!,
        name: name!,
        qualifiedName: `${schema}.${name}`,
        definition: definition ?? '',
        columns: (columns ?? '').split('\n'),
      }))
    },

    /** By the qualified names of the tables. */
    async listColumns(tables: readonly TableName[]): Promise<Map<string, TableColumn[]>> {
      if (tables.length === 0) return new Map()
      // Tables share schemas, so each schema and name is bound once.
      const schemas = [...new Set(tables.map(({ schema }) => schema))]
      const names = [...new Set(tables.map(({ name }) => name))]
      const [before, between, behind] = sql.columns
      // The two lists are matched independently: for a.x and b.y the result also holds a.y and b.x
      // if they exist. Look tables up by their key rather than counting the entries.
      const rows = await read(
        `${before} ${list(schemas)} ${between} ${list(names, schemas.length + 1)} ${behind}`,
        [...schemas, ...names],
      )
      const columns = new Map<string, TableColumn[]>()
      for (const [schema, table, name, type, nullable, defaultValue] of rows) {
        // Has the same form as qualifiedName in listTables, which is what lets callers find their
        // tables here.
        const key = `${schema}.${table}`
        const column = { name: name!, type: type!, nullable: nullable === 'YES' }
        // Rows come sorted by position, so appending keeps the columns in the table's order. A
        // default that is null, empty or the word NULL is left out altogether.
        columns.set(key, [
          ...(columns.get(key) ?? []),
          { ...column, ...(defaultValue && defaultValue !== 'NULL' && { defaultValue }) },
        ])
      }
      return columns
    },
  }
}

/** The statement that shows the first rows of a table. */
export function buildPreviewSql(
  { dialect }: Pick<DatabaseEngine, 'dialect'>,
  config: DatabaseConfig,
  { schema = '', table, limit }: { schema?: string | undefined; table: string; limit: number },
) {
  const quote = dialect === 'mysql' ? '`' : '"'
  // An empty schema falls back to the connector's default schema. The cleaned names are returned
  // next to the statement.
  const names = {
    schema: toIdentifier(schema || config.defaultSchema, 'schema'),
    table: toIdentifier(table, 'table'),
  }
  const source = `${quote}${names.schema}${quote}.${quote}${names.table}${quote}`
  // The limit goes into the text as it is, so it has to be a number by now.
  return { ...names, sql: `SELECT * FROM ${source} LIMIT ${limit}` }
}

/** A name that can stand between quotation marks without ending them. */
export function toIdentifier(given: string, kind: 'schema' | 'table'): string {
  // Quotation marks are dropped, not refused: "orders" in quotes becomes orders. Semicolons,
  // backslashes, apostrophes, square brackets and control characters are refused. A dot passes but
  // does not separate anything, so sales.orders is a single name here.
  const name = given.replace(/["`]/g, '').trim()
  if (name !== '' && name.length <= 128 && !/[\0-\x1f\\;'[\]]/.test(name)) return name
  throw refusal(`Invalid ${kind} name`)
}
