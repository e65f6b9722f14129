import type { SqlDialect } from '../sql/readSql.ts'

/** Where a database is, as its connector keeps it: never with a password. */
export interface DatabaseConfig {
  host?: string
  port?: number
  database?: string
  username?: string
  sslMode?: SslMode
  /** Of an engine whose database is a file. */
  filePath?: string
  defaultSchema: string
  connectionTimeoutMs?: number
  statementTimeoutMs?: number
}

export const SSL_MODES = ['disable', 'prefer', 'require', 'verify-ca', 'verify-full'] as const
export type SslMode = (typeof SSL_MODES)[number]

export interface DatabaseTarget {
  config: DatabaseConfig
  password: string | null
}

export interface ResultColumn {
  name: string
  /** How the engine calls its type. */
  typeId: number | string | null
  /** The column of a table that it shows; null for everything that was worked out, or that nobody has asked for. */
  origin: { table: string; column: string } | null
}

export interface StatementResult {
  columns: ResultColumn[]
  rows: unknown[][]
  /** Whether there were more rows than were asked for. */
  isCut: boolean
  /** How many rows the statement has changed or answered; null when nobody has counted them. */
  rowCount: number | null
}

export interface RowLimits {
  rows: number
  bytes: number
}

export interface Wanted extends RowLimits {
  /** Whether somebody has to know where the columns come from: some databases are asked once more for that. */
  origins: boolean
}

/** A connection within one transaction. */
export interface OpenDatabase {
  /** Of these functions one that does something which no transaction holds or takes back; absent where there is none. */
  findUnheldFunction?(names: readonly string[]): Promise<string | null>
  run(sql: string, values: readonly unknown[], wanted: Wanted): Promise<StatementResult>
  /** Whether one of these tables keeps what a change has done to it so far when the rest fails; absent where none does. */
  keepsParts?(tables: readonly string[]): Promise<boolean>
  commit(): Promise<void>
  /** Ends the connection, and takes back whatever wasn't committed. Never fails, nor waits for ever. */
  close(): Promise<void>
  /** Ends what is running right now, in the database itself. */
  abort(): void
}

export interface DatabaseEngine {
  label: string
  dialect: SqlDialect
  requiresPassword: boolean
  /** What describes the database rather than what it is about. */
  metadataSchemas: readonly string[]
  /** Fails when something is missing without which nothing can be reached. */
  normalizeConfig(config: Record<string, unknown>): DatabaseConfig
  /** In a transaction that only reads, nothing can be changed, whatever a statement calls. */
  open(
    target: DatabaseTarget,
    transaction: { mode: 'read' | 'write'; timeoutMs: number },
  ): Promise<OpenDatabase>
}

/** Takes rows as long as there is room for them. */
export function collectRows({ rows: most, bytes: room }: RowLimits) {
  const rows: unknown[][] = []
  let bytes = 0
  let isCut = false
  return {
    rows,
    /** Whether the next one would be taken as well, as far as is known. */
    add(row: unknown[]): boolean {
      for (const value of row) bytes += typeof value === 'string' ? value.length : 8
      isCut ||= rows.length >= most || (bytes > room && rows.length > 0)
      if (!isCut) rows.push(row)
      return !isCut
    },
    isCut: () => isCut,
  }
}

/** A whole number as a number, as long as none of its digits is lost. */
export function wholeNumber(text: string): number | string {
  const number = Number(text)
  return Number.isSafeInteger(number) ? number : text
}
