import type { Connection, FieldPacket, ResultSetHeader } from 'mysql2'
import { codeOf } from '../../../../base/errors.ts'
import {
  collectRows,
  type DatabaseEngine,
  type OpenDatabase,
  type ResultColumn,
  type RowLimits,
  type StatementResult,
} from './engine.ts'
import { connectWithTls, type NetworkConfig, normalizeNetworkConfig, tlsOptionsOf } from './networkConfig.ts'

const LABEL = 'MySQL'
const ROWS_AHEAD = 100
/** Usually a text that is put together from many rows ends after 1024 bytes, without a word. */
const LONGEST_LIST = 2 ** 26
/** With one of these, quotation marks and backslashes mean something else than where the statement was checked. */
const OTHER_QUOTING = /^(ANSI(_QUOTES)?|NO_BACKSLASH_ESCAPES|ORACLE|MSSQL|DB2|POSTGRESQL|MAXDB)$/

export const mysql: DatabaseEngine = {
  label: LABEL,
  dialect: 'mysql',
  requiresPassword: true,
  metadataSchemas: ['information_schema', 'mysql', 'performance_schema', 'sys'],
  normalizeConfig: (config) =>
    normalizeNetworkConfig(LABEL, config, { port: 3306, schemaOf: (database) => database }),

  async open(target, { mode, timeoutMs }) {
    const open = () =>
      connectWithTls(LABEL, target, connect, (error) => codeOf(error) === 'HANDSHAKE_NO_SSL_SUPPORT')
    const connection = await open()
    const query = (sql: string) => run(connection, sql, [], { rows: 1, bytes: 1000 }, 'write')

    let isOpen = true
    const database: OpenDatabase = {
      run: (sql, values, limits) => run(connection, sql, values, limits, mode),
      async keepsParts(tables) {
        const places = tables.map((table) => table.split('.').slice(-2))
        const names = places.map((place) => (place.length > 1 ? '(?, ?)' : '(lower(database()), ?)'))
        const found = await run(
          connection,
          `SELECT 1 FROM information_schema.tables t JOIN information_schema.engines e ON e.engine = t.engine
           WHERE e.transactions <> 'YES' AND (lower(t.table_schema), lower(t.table_name)) IN (${names.join(', ')})
           LIMIT 1`,
          places.flat(),
          { rows: 1, bytes: 1000 },
          'write',
        )
        return found.rows.length > 0
      },
      async commit() {
        await query('COMMIT')
      },
      async close() {
        // The server takes back what isn't committed, and stops sending.
        if (isOpen) connection.destroy()
        isOpen = false
      },
      abort() {
        const { threadId } = connection
        void database.close()
        // It goes on with a statement whose connection has ended until it has something to send.
        open().then(
          (other) => {
            other.query(`KILL ${threadId}`, () => other.destroy())
          },
          () => {},
        )
      },
    }
    try {
      const [[modes, version] = []] = (await query('SELECT @@sql_mode, @@version')).rows
      const kept = String(modes)
        .split(',')
        .filter((name) => !OTHER_QUOTING.test(name))
      // Otherwise what doesn't fit is cut, and what is no number becomes 0.
      if (mode === 'write') kept.push('STRICT_ALL_TABLES')
      const limit = /mariadb/i.test(String(version))
        ? `max_statement_time = ${timeoutMs / 1000}`
        : `max_execution_time = ${timeoutMs}`
      // Older servers have no such setting.
      await query(`SET SESSION ${limit}`).catch(() => {})
      await query(
        `SET SESSION sql_mode = '${kept.filter(Boolean).join(',')}', group_concat_max_len = ${LONGEST_LIST}`,
      )
      await query(`START TRANSACTION ${mode === 'read' ? 'READ ONLY' : 'READ WRITE'}`)
    } catch (error) {
      await database.close()
      throw error
    }
    return database
  },
}

async function connect(
  { host, port, database, username, connectionTimeoutMs }: NetworkConfig,
  password: string,
  sslMode: NetworkConfig['sslMode'],
): Promise<Connection> {
  const { createConnection } = await import('mysql2')
  const tls = tlsOptionsOf(sslMode)
  const connection = createConnection({
    host,
    port,
    database,
    user: username,
    password,
    ...(tls && { ssl: { ...tls, verifyIdentity: sslMode === 'verify-full' } }),
    connectTimeout: connectionTimeoutMs,
    charset: 'utf8mb4',
    timezone: 'Z',
    // Dates and long numbers lose something on their way into values of ours.
    dateStrings: true,
    supportBigNumbers: true,
    jsonStrings: true,
    rowsAsArray: true,
  })
  await new Promise<void>((resolve, reject) => {
    connection.once('error', reject)
    connection.connect((error) => (error ? reject(error) : resolve()))
  }).catch((error) => {
    connection.on('error', () => {})
    connection.destroy()
    throw error
  })
  // Whoever waits for an answer hears of a broken connection.
  connection.on('error', () => {})
  return connection
}

/** Rows are taken as they come, and no more of them are asked for than have room. */
async function run(
  connection: Connection,
  sql: string,
  values: readonly unknown[],
  limits: RowLimits,
  mode: 'read' | 'write',
): Promise<StatementResult> {
  // Without values nothing is prepared: there are statements that can't be.
  const command = values.length > 0 ? connection.execute(sql, [...values] as never) : connection.query(sql)
  let fields: FieldPacket[] = []
  command.on('fields', (given: FieldPacket[]) => {
    fields = given ?? []
  })
  const collected = collectRows(limits)
  let rowCount: number | null = null
  let answered = 0
  const rows = command.stream({ highWaterMark: ROWS_AHEAD })
  // The driver tells only the connection when it breaks.
  const breakOff = (error: Error) => void rows.destroy(error)
  connection.once('error', breakOff)
  try {
    for await (const row of rows as AsyncIterable<Row>) {
      if (!Array.isArray(row)) {
        rowCount = row.affectedRows
        continue
      }
      answered++
      // What a change gives back has to be read to its end before it can be committed.
      if (!collected.add(row.map(toValue)) && mode === 'read') break
    }
  } finally {
    connection.off('error', breakOff)
  }
  const isCut = collected.isCut()
  return {
    columns: fields.map(describe),
    rows: collected.rows,
    isCut,
    rowCount: rowCount ?? (isCut ? null : answered),
  }
}

type Row = unknown[] | ResultSetHeader

function describe(field: FieldPacket): ResultColumn {
  const { name, columnType = null, orgTable, orgName, schema } = field as FieldPacket & { schema?: string }
  // A table that the statement has put together itself belongs to no schema, or to one of this name.
  const isStored = schema && schema !== '*any*'
  const origin = isStored && orgTable && orgName ? { table: orgTable, column: orgName } : null
  return { name, typeId: columnType, origin }
}

const toValue = (value: unknown) => (Buffer.isBuffer(value) ? `0x${value.toString('hex')}` : value)
