import { connect as connectSocket } from 'node:net'
import type { Client, CustomTypesConfig, FieldDef } from 'pg'
import { AppError, messageOf } from '../../../../base/errors.ts'
import { RUNS_TEXT } from '../sql/calledFunctions.ts'
import {
  collectRows,
  type DatabaseEngine,
  type OpenDatabase,
  type ResultColumn,
  wholeNumber,
} from './engine.ts'
import { connectWithTls, normalizeNetworkConfig, tlsOptionsOf } from './networkConfig.ts'

const LABEL = 'PostgreSQL'
/** Few: nobody knows yet how large they are. */
const FIRST_ROWS = 50
/** Far more than is ever kept of a result. */
const MOST_RECEIVED_BYTES = 100 * 1024 * 1024
const CLOSING_LIMIT_MS = 5000

/**
 * The database's own functions, and those of its extensions, that answer differently each time or do something: they
 * end other connections, hold locks, write files. What a company has written itself, a reading transaction holds. Those
 * with an internal argument can't be called, and have names such as that of a sampling method.
 */
const UNHELD = `
  SELECT proname::text FROM pg_catalog.pg_proc p
  WHERE proname = ANY ($1) AND provolatile = 'v' AND 'internal'::regtype::oid <> ALL (proargtypes)
    AND (pronamespace = 'pg_catalog'::regnamespace OR EXISTS (
      SELECT FROM pg_catalog.pg_depend
      WHERE classid = 'pg_catalog.pg_proc'::regclass AND objid = p.oid AND deptype = 'e'))
  LIMIT 1`
/** Of these the ones that just tell. Whatever comes with a new version or extension is closed until it is named. */
const ONLY_TELLS = namesLike(String.raw`
  random\w* normal_rand array_sample array_shuffle gen_random_\w+ gen_salt uuidv\d uuid_generate_v\w+
  clock_timestamp timeofday currval lastval current_query
  pg_\w+_size pg_partition_\w+ pg_sequence_last_value pg_xact_\w+ txid_status
  pg_is_in_recovery pg_current_wal_\w+ pg_last_\w+ pg_lock_status pg_blocking_pids pg_stat_get_\w+
  time_bucket_gapfill locf interpolate st_generatepoints`)
function namesLike(patterns: string): RegExp {
  return new RegExp(`^(${patterns.trim().split(/\s+/).join('|')})$`)
}

export const postgresql: DatabaseEngine = {
  label: LABEL,
  dialect: 'postgresql',
  requiresPassword: true,
  metadataSchemas: ['information_schema', 'pg_catalog'],
  normalizeConfig: (config) =>
    normalizeNetworkConfig(LABEL, config, { port: 5432, schemaOf: () => 'public' }),

  async open(target, { mode, timeoutMs }) {
    const { default: pg } = await import('pg')
    const { default: Cursor } = await import('pg-cursor')
    const client = await connectWithTls(
      LABEL,
      target,
      async ({ host, port, database, username, connectionTimeoutMs }, password, sslMode) => {
        const tls = tlsOptionsOf(sslMode)
        const client = new pg.Client({
          host,
          port,
          database,
          user: username,
          password,
          ssl: tls
            ? { ...tls, ...(sslMode === 'verify-ca' && { checkServerIdentity: () => undefined }) }
            : false,
          connectionTimeoutMillis: connectionTimeoutMs,
          application_name: 'kavro-tembry-database-connector',
        })
        // Without a listener a broken connection would end the server. Whoever waits for an answer hears of it.
        client.on('error', () => {})
        try {
          await client.connect()
          return client
        } catch (error) {
          void client.end().catch(() => {})
          throw error
        }
      },
      (error) => /does not support ssl|ssl connections|ssl off|ssl is not enabled/i.test(messageOf(error)),
    )

    let isOpen = true
    const database: OpenDatabase = {
      async run(sql, values, limits) {
        const collected = collectRows(limits)
        const cursor = new Cursor(sql, [...values], { rowMode: 'array', types: VALUES } as object)
        // The statement and the first read are six messages, each of which would wake the database by itself.
        const { stream } = client.connection
        stream.cork()
        process.nextTick(() => stream.uncork())
        client.query(cursor)
        const unguard = mode === 'read' ? endWhenFlooded(client) : () => {}
        for (let atOnce = FIRST_ROWS; ; atOnce *= 20) {
          atOnce = Math.min(atOnce, Math.max(1, limits.rows + 1 - collected.rows.length))
          const { rows, result } = await new Promise<Batch>((resolve, reject) =>
            cursor.read(atOnce, (error: Error | undefined, rows: unknown[][], result: Batch['result']) =>
              error ? reject(error) : resolve({ rows, result }),
            ),
          )
          for (const row of rows) collected.add(row)
          const isDone = rows.length < atOnce
          // What a change gives back is read to its end, where it says how many rows there were.
          if (!isDone && (mode === 'write' || !collected.isCut())) continue
          unguard()
          void cursor.close().catch(() => {})
          const columns = await describe(client, result.fields, limits.origins)
          const rowCount = isDone ? result.rowCount : null
          return { columns, rows: collected.rows, isCut: collected.isCut(), rowCount }
        }
      },
      async findUnheldFunction(names) {
        const wanted = names.filter((name) => !ONLY_TELLS.test(name) && !RUNS_TEXT.test(name))
        if (wanted.length === 0) return null
        const { rows } = await client.query<[string]>({ text: UNHELD, values: [wanted], rowMode: 'array' })
        return rows[0]?.[0] ?? null
      },
      async commit() {
        await client.query('COMMIT')
      },
      async close() {
        if (!isOpen) return
        isOpen = false
        // In the middle of something this ends the connection at once.
        const patience = setTimeout(() => void client.end().catch(() => {}), CLOSING_LIMIT_MS)
        // A server behind a pool would otherwise be thrown away with the transaction.
        await client.query('ROLLBACK').catch(() => {})
        clearTimeout(patience)
        await client.end().catch(() => {})
      },
      abort() {
        isOpen = false
        cancel(client)
      },
    }
    try {
      // Pools refuse settings that come with the connection, and pass on those of the transaction.
      await client.query(
        `BEGIN ${mode === 'read' ? 'READ ONLY' : 'READ WRITE'};
         SET LOCAL statement_timeout = ${timeoutMs};
         SET LOCAL standard_conforming_strings = on`,
      )
    } catch (error) {
      await database.close()
      throw error
    }
    return database
  },
}

/**
 * The driver hands over several rows at once, and whole: a few with long texts or files in them could fill the memory
 * of everybody.
 */
function endWhenFlooded({ connection: { stream } }: Client): () => void {
  let received = 0
  const count = (chunk: Buffer) => {
    received += chunk.length
    if (received <= MOST_RECEIVED_BYTES) return
    const message = '查询结果的行太大，已中止。请只选择需要的列，或在 SQL 里截短长字段。'
    stream.destroy(new AppError('DATABASE_RESULT_TOO_LARGE', message, { statusCode: 400 }))
  }
  stream.on('data', count)
  return () => void stream.off('data', count)
}

interface Batch {
  rows: unknown[][]
  result: { fields: FieldDef[]; rowCount: number | null }
}

/** Names the columns of tables behind the columns of a result. */
async function describe(
  client: Client,
  fields: readonly FieldDef[],
  withOrigins: boolean,
): Promise<ResultColumn[]> {
  const tables = [...new Set(fields.map(({ tableID }) => tableID))].filter((id) => withOrigins && id > 0)
  const names = new Map<string, ResultColumn['origin']>()
  if (tables.length > 0) {
    const { rows } = await client.query<[number, number, string, string]>({
      text: `SELECT attrelid::int8, attnum::int4, relname::text, attname::text
             FROM pg_catalog.pg_attribute JOIN pg_catalog.pg_class c ON c.oid = attrelid
             WHERE attrelid = ANY ($1::oid[])`,
      values: [tables],
      rowMode: 'array',
    })
    for (const [id, number, table, column] of rows) names.set(`${id}.${number}`, { table, column })
  }
  return fields.map(({ name, dataTypeID, tableID, columnID }) => ({
    name,
    typeId: dataTypeID,
    origin: names.get(`${tableID}.${columnID}`) ?? null,
  }))
}

/** The server goes on with a statement whose connection has ended; this ends it. */
function cancel(client: Client): void {
  const { processID, secretKey, host, port } = client as Client & { processID: number; secretKey: number }
  const request = Buffer.alloc(16)
  for (const [index, value] of [16, 80_877_102, processID, secretKey].entries()) {
    request.writeInt32BE(value, index * 4)
  }
  const socket = connectSocket({ host, port })
  socket.on('error', () => {})
  socket.setTimeout(5000, () => socket.destroy())
  socket.end(request)
  void client.end().catch(() => {})
}

const BOOLEAN = 16
const WHOLE_NUMBERS = [20, 21, 23, 26]
const FRACTIONS = [700, 701]

/** Everything else stays as the server writes it: a date has no time zone to lose, and a sum no digits. */
const VALUES: CustomTypesConfig = {
  getTypeParser(typeId: number) {
    if (typeId === BOOLEAN) return (text: string) => text === 't'
    if (WHOLE_NUMBERS.includes(typeId)) return wholeNumber
    if (FRACTIONS.includes(typeId))
      return (text: string) => (Number.isFinite(Number(text)) ? Number(text) : text)
    return (text: string) => text
  },
} as CustomTypesConfig
