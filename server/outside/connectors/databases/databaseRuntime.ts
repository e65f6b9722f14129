import { createHash } from 'node:crypto'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { ConnectorAccess } from '../bindings/connectorAccess.ts'
import { refusal } from '../refusal.ts'
import {
  type ConnectorActor,
  type DatabaseConnector,
  isMailbox,
  newId,
  normalizeDatabaseEngine,
} from '../store/connectorInstance.ts'
import {
  type ConnectorInput,
  type ConnectorStore,
  engineNameOf,
  passwordGoesTo,
  passwordOf,
} from '../store/connectorStore.ts'
import type { QueryResult } from '../store/queryResults.ts'
import { buildPreviewSql, createCatalogueReader, toIdentifier } from './catalogue.ts'
import {
  createDatabaseSchemaMapArtifact,
  createDatabaseTableResultArtifact,
  createMutationReportArtifact,
  type MutationResult,
  omitArtifactDataKeys,
} from './databaseArtifacts.ts'
import { clamp, normalizePolicy } from './databasePolicy.ts'
import type { DatabaseEngine, DatabaseTarget, OpenDatabase, Wanted } from './engines/engine.ts'
import { maskFailure, maskRows } from './maskRows.ts'
import { findSensitiveNames } from './sensitiveNames.ts'
import { bindParameters } from './sql/bindParameters.ts'
import { calledFunctions } from './sql/calledFunctions.ts'
import {
  type ChangeStatement,
  type GuardedStatement,
  summarizeForAudit,
  summarizeSql,
  validateMutationSql,
  validateReadSql,
} from './sql/sqlGuard.ts'
import { useDatabase } from './useDatabase.ts'

/** Of one result; the rest is cut off as if it were more rows. */
const RESULT_BYTES = 4_000_000
const PREVIEW_ROWS = 20

interface QueryInput {
  sql: string
  /** A list for the engine's own placeholders, or values by the names that stand in the statement as ":name". */
  params?: unknown
  purpose?: string | undefined
  limit?: number | undefined
}

interface MutationInput {
  sql: string
  params?: unknown
  purpose?: string | undefined
  expectedEffect?: string | undefined
  dryRun?: boolean | undefined
  confirmationToken?: string | undefined
}

interface SchemaOptions {
  schema?: string | undefined
  schemas?: string | readonly string[] | undefined
  maxTables?: number | undefined
}

export type DatabaseRuntime = ReturnType<typeof createDatabaseRuntime>

/** Carries out what somebody wants of a connected database: each time asked for anew, guarded, and written down. */
export function createDatabaseRuntime(
  store: ConnectorStore,
  access: ConnectorAccess,
  getDatabaseEngine: (name: string) => DatabaseEngine,
) {
  /** The connector that an actor may use for this, with everything to reach its database. */
  async function openConnector(id: string, toolName: string, actor: ConnectorActor, operation = 'read') {
    const connector = await access.assertConnectorAccess({
      connectorInstanceId: id,
      operation,
      toolName,
      actor,
    })
    if (isMailbox(connector)) throw refusal('Only database connectors are supported by this runtime')
    const engine = getDatabaseEngine(connector.databaseEngine)
    const target = { config: connector.config, password: await store.getSecret(connector) }
    const { queryTimeoutMs, mutationTimeoutMs } = connector.policy
    const read = <Result>(work: (database: OpenDatabase) => Promise<Result>) =>
      useDatabase(engine, target, { mode: 'read', timeoutMs: queryTimeoutMs }, work)
    const startedAt = Date.now()
    const audit = (action: string, ok: boolean, more: object) =>
      store.appendAuditEvent({
        action,
        connectorInstanceId: id,
        connectorFamily: 'database',
        actor,
        ok,
        databaseEngine: connector.databaseEngine,
        durationMs: Date.now() - startedAt,
        ...more,
      })
    return {
      connector,
      engine,
      target,
      read,
      audit,
      mutationTimeoutMs,
      elapsed: () => Date.now() - startedAt,
    }
  }

  /** Signs in and looks around. */
  const tryOut = (engine: DatabaseEngine, target: DatabaseTarget, timeoutMs: number) =>
    useDatabase(engine, target, { mode: 'read', timeoutMs }, async (database) => {
      const catalogue = createCatalogueReader(engine, database)
      const connection = await catalogue.describeConnection()
      const schemas = await catalogue.listSchemas()
      const tables = await catalogue.listTables(schemas)
      const { defaultSchema } = target.config
      return { connection, defaultSchema, schemas, tables, schemaGroups: groupBySchema(schemas, tables) }
    })

  async function queryDatabase(id: string, input: QueryInput, actor: ConnectorActor) {
    const { connector, engine, read, audit, elapsed } = await openConnector(id, 'query_database', actor)
    const { policy, databaseEngine } = connector
    const { dialect, metadataSchemas } = engine
    const statement = validateReadSql(input.sql, policy, { dialect, metadataSchemas })
    const most = clamp(input.limit || policy.autoLimit, policy.autoLimit, 1, policy.maxInlineRows)
    const { params = [], purpose = '' } = input
    const about = { sqlSummary: summarizeForAudit(statement) }
    let sensitiveFields: readonly string[] = policy.sensitiveFields
    try {
      const { sql, values } = bindParameters(statement, params)
      const found = await read(async (database) => {
        const unheld = await database.findUnheldFunction?.(calledFunctions(statement))
        if (unheld) throw refusal(`query_database does not allow ${unheld}`)
        sensitiveFields = await findSensitiveNames(engine, database, statement, policy.sensitiveFields)
        return database.run(sql, values, wantedOf(policy, most))
      })
      const shown = maskRows(found, statement, sensitiveFields)
      const rowCount = shown.rows.length
      const result: QueryResult = {
        queryId: newId('qry'),
        connectorInstanceId: id,
        databaseEngine,
        connectorName: connector.name,
        workspacePath: actor.workspacePath ?? '',
        sessionId: actor.sessionId ?? '',
        sql: statement.sql,
        params,
        purpose,
        ...shown,
        rowCount,
        // Behind a limit that was filled there may be more.
        truncated: found.isCut || rowCount === statement.automaticLimit,
        maskedFields: policy.sensitiveFields,
        createdAt: new Date().toISOString(),
        executionTimeMs: elapsed(),
      }
      const { queryId, executionTimeMs } = result
      // Whoever has removed the connector meanwhile wants nothing of it any more.
      if (!(await store.getInstance(id))) throw refusal('Connector instance not found', 404)
      store.saveQueryResult(result)
      // The answer doesn't wait for the disk.
      void audit('database.query', true, { ...about, queryId, metadata: { rowCount, purpose } })
      const artifact = createDatabaseTableResultArtifact(result, { actor })
      const { workspacePath: _, sessionId: __, ...data } = result
      return {
        ok: true as const,
        data,
        artifact: omitArtifactDataKeys(artifact, ['rows']),
        meta: { queryId, executionTimeMs },
      }
    } catch (error) {
      const failure = withoutValues(error, statement, sensitiveFields)
      await audit('database.query', false, { ...about, error: failure.message, metadata: { purpose } })
      throw failure
    }
  }

  return {
    queryDatabase,

    /** Those that the actor may read. */
    async listDatabaseConnections(actor: ConnectorActor) {
      const { workspacePath = '' } = actor
      const connectors = (await store.listPublicInstances({ workspacePath, effective: true })).filter(
        (connector) => !isMailbox(connector),
      )
      const decisions = await Promise.all(
        connectors.map(({ id }) => access.decideConnectorAccess({ connectorInstanceId: id, actor })),
      )
      return connectors
        .filter((_, at) => decisions[at]!.allowed)
        .map(({ id, name, databaseEngine, status, config, policy }) => ({
          connectorInstanceId: id,
          name,
          databaseEngine,
          status,
          mode: policy.mode,
          database: config.database ?? config.filePath ?? null,
          defaultSchema: config.defaultSchema,
        }))
    },

    /** A result that was saved for the actor's workspace. */
    async requireQueryResult(queryId: string, actor: ConnectorActor): Promise<QueryResult> {
      const result = await store.getQueryResult(queryId)
      const isHere = result && (!result.workspacePath || result.workspacePath === actor.workspacePath)
      if (!isHere) throw refusal('Query result not found', 404)
      const { connectorInstanceId } = result
      await access.assertConnectorAccess({ connectorInstanceId, toolName: 'create_table_artifact', actor })
      return result
    },

    /** A change that was made or planned, as it stands in the audit trail. */
    async requireMutation(mutationId: string, actor: ConnectorActor): Promise<MutationResult> {
      const line = (await store.listAuditEvents({ limit: 1000 })).find(
        (each) => each.mutationId === mutationId,
      )
      const connectorInstanceId = textOf(line?.connectorInstanceId)
      if (!line || !connectorInstanceId) throw refusal('Mutation not found', 404)
      await access.assertConnectorAccess({ connectorInstanceId, actor })
      const { affectedRows, purpose, expectedEffect } = isJsonObject(line.metadata) ? line.metadata : {}
      const sqlSummary = textOf(line.sqlSummary)
      return {
        mutationId,
        connectorInstanceId,
        databaseEngine: textOf(line.databaseEngine),
        sqlSummary,
        kind: /^\w+/.exec(sqlSummary)?.[0].toLowerCase() ?? '',
        dryRun: line.action === 'database.mutation.dry_run',
        ...(typeof affectedRows === 'number' && { affectedRows }),
        purpose: textOf(purpose),
        expectedEffect: textOf(expectedEffect),
        executionTimeMs: Number(line.durationMs) || 0,
      }
    },

    /** A configuration that may not be saved yet. What isn't given comes from the saved connector that it names. */
    async testDatabaseConfig(input: ConnectorInput) {
      const id = textOf(input.connectorInstanceId)
      const saved = id ? await store.getInstance(id) : null
      const given = passwordOf(input)
      if (id && !saved && !given) {
        throw refusal('连接记录不存在或已被删除，请刷新连接列表后重新添加。', 404)
      }
      const connector = saved && !isMailbox(saved) ? saved : null
      const databaseEngine = normalizeDatabaseEngine(engineNameOf(input) ?? connector?.databaseEngine)
      const engine = getDatabaseEngine(databaseEngine)
      const config = engine.normalizeConfig({
        ...connector?.config,
        ...(isJsonObject(input.config) ? input.config : connector ? {} : input),
      })
      // A saved password is for the saved server and user, whoever asks.
      const isSamePlace =
        connector && passwordGoesTo({ connectorType: 'database', config }) === passwordGoesTo(connector)
      const password = given || (isSamePlace && (await store.getSecret(connector))) || null
      if (engine.requiresPassword && !password) throw refusal(`${engine.label} password is required`)
      const policy = normalizePolicy({
        ...connector?.policy,
        ...(isJsonObject(input.policy) && input.policy),
      })
      const startedAt = Date.now()
      const found = await tryOut(engine, { config, password }, policy.queryTimeoutMs)
      return answer({ databaseEngine, ...found }, Date.now() - startedAt)
    },

    async testDatabaseConnection(id: string, actor: ConnectorActor) {
      const opened = await openConnector(id, 'test_database_connection', actor)
      const { connector, engine, target, audit, elapsed } = opened
      try {
        const { connection } = await tryOut(engine, target, connector.policy.queryTimeoutMs)
        await store.setStatus(id, 'connected')
        await audit('connector.test', true, {})
        return answer({ databaseEngine: connector.databaseEngine, connection }, elapsed())
      } catch (error) {
        await store.setStatus(id, 'error', messageOf(error))
        await audit('connector.test', false, { error: messageOf(error) })
        throw error
      }
    },

    async listDatabaseSchemas(id: string, actor: ConnectorActor) {
      const { connector, engine, read, audit, elapsed } = await openConnector(
        id,
        'list_database_schemas',
        actor,
      )
      const found = await read((database) => createCatalogueReader(engine, database).listSchemas())
      const schemas = found.filter(isListed(connector.policy.allowedSchemas))
      await audit('database.schemas.list', true, { metadata: { schemaCount: schemas.length } })
      const { databaseEngine, config } = connector
      const defaultSchema = config.defaultSchema || found[0] || 'main'
      return answer({ connectionId: id, databaseEngine, defaultSchema, schemas }, elapsed())
    },

    async inspectDatabaseSchema(id: string, options: SchemaOptions, actor: ConnectorActor) {
      const { connector, engine, read, audit, elapsed } = await openConnector(
        id,
        'inspect_database_schema',
        actor,
      )
      const { databaseEngine, policy } = connector
      const wanted = schemasOf(options, connector)
      const maxTables = clamp(options.maxTables || 50, 50, 1, 500)
      const mayShow = isListed(policy.allowedSchemas)
      const isListedTable = isListed(policy.allowedTables)
      const found = await read(async (database) => {
        const catalogue = createCatalogueReader(engine, database)
        // Only one engine keeps the tables of a database in several schemas.
        const isOpen = wanted === null && databaseEngine === 'postgresql'
        const all = isOpen ? await catalogue.listSchemas() : []
        const asked = all.length > 0 ? all : (wanted ?? [connector.config.defaultSchema || 'main'])
        const schemas = asked.filter(mayShow)
        const tables = await catalogue.listTables(schemas, maxTables)
        return { schemas, tables, columns: await catalogue.listColumns(tables) }
      })
      const tables = found.tables
        .filter(({ name, qualifiedName }) => isListedTable(name) || isListedTable(qualifiedName))
        .map((table) => ({
          ...table,
          columns: (found.columns.get(table.qualifiedName) ?? []).map((column) => ({
            ...column,
            sensitive: policy.sensitiveFields.includes(column.name),
          })),
        }))
      const { schemas } = found
      const schemaGroups = groupBySchema(schemas, tables)
      const data = {
        connectionId: id,
        databaseEngine,
        schema: schemas[0] ?? null,
        schemas,
        tables,
        schemaGroups,
      }
      const metadata = {
        schemas: options.schemas ?? options.schema ?? null,
        maxTables: options.maxTables ?? null,
      }
      await audit('database.schema.inspect', true, { metadata })
      const artifact = createDatabaseSchemaMapArtifact(data, { actor })
      return {
        ...answer(data, elapsed()),
        artifact: omitArtifactDataKeys(artifact, ['schemaGroups', 'tables']),
      }
    },

    async previewDatabaseTable(
      id: string,
      options: {
        schema?: string | undefined
        table: string
        limit?: number | undefined
        purpose?: string | undefined
      },
      actor: ConnectorActor,
    ) {
      const { connector, engine } = await openConnector(id, 'preview_table', actor)
      if (!options.table) throw refusal('Table is required')
      const limit = clamp(options.limit || PREVIEW_ROWS, PREVIEW_ROWS, 1, 100)
      const { sql, schema, table } = buildPreviewSql(engine, connector.config, { ...options, limit })
      return queryDatabase(
        id,
        { sql, limit, purpose: options.purpose || `Preview ${schema}.${table}` },
        actor,
      )
    },

    async executeDatabaseMutation(id: string, input: MutationInput, actor: ConnectorActor) {
      const opened = await openConnector(id, 'execute_database_mutation', actor, 'write')
      const { connector, engine, target, audit, mutationTimeoutMs, elapsed } = opened
      const statement = validateMutationSql(input.sql, connector.policy, engine)
      const { purpose = '', expectedEffect = '', params = [] } = input
      const dryRun = input.dryRun === true
      const { kind } = statement
      const sqlSummary = summarizeSql(statement)
      const audited = { sqlSummary: summarizeForAudit(statement) }
      const { databaseEngine } = connector
      const mutationId = newId('mut')
      const about = {
        mutationId,
        connectorInstanceId: id,
        databaseEngine,
        sqlSummary,
        kind,
        purpose,
        expectedEffect,
      }
      if (!mayExecute(connector, statement, input)) {
        const confirmationToken = confirmationTokenOf(connector, statement, input)
        const error = { code: 'CONFIRMATION_REQUIRED', message: 'Mutation requires explicit confirmation' }
        return { ok: false as const, requiresConfirmation: true, confirmationToken, data: about, error }
      }

      const action = dryRun ? 'database.mutation.dry_run' : 'database.mutation'
      const { sql, values } = bindParameters(statement, params)
      const wanted = wantedOf(connector.policy, connector.policy.maxInlineRows)
      let sensitiveFields: readonly string[] = connector.policy.sensitiveFields
      try {
        const changes = statement.tables.references
        const transaction = { mode: 'write' as const, timeoutMs: mutationTimeoutMs, dryRun, changes }
        const explain = databaseEngine === 'sqlite' ? 'EXPLAIN QUERY PLAN' : 'EXPLAIN'
        const found = await useDatabase(engine, target, transaction, async (database) => {
          sensitiveFields = await findSensitiveNames(engine, database, statement, sensitiveFields)
          return database.run(dryRun ? `${explain} ${sql}` : sql, values, wanted)
        })
        // A plan has none of the stored values.
        const { rows } = maskRows(found, statement, dryRun ? [] : sensitiveFields)
        const affectedRows = found.rowCount ?? 0
        const result = {
          ...about,
          ...(dryRun ? { dryRun: true, plan: rows } : { dryRun: false, affectedRows, rows }),
          createdAt: new Date().toISOString(),
          executionTimeMs: elapsed(),
        }
        const metadata = { ...(!dryRun && { affectedRows }), purpose, expectedEffect }
        await audit(action, true, { ...audited, mutationId, metadata })
        const { executionTimeMs } = result
        return {
          ok: true as const,
          data: result,
          artifact: createMutationReportArtifact(result, { actor }),
          meta: { mutationId, executionTimeMs },
        }
      } catch (error) {
        const failure = withoutValues(error, statement, sensitiveFields)
        await audit(action, false, { ...audited, error: failure.message, metadata: { purpose } })
        throw failure
      }
    },

    /** So that people tell the real one from the one for trials: both may have the same tables. */
    describeDatabase(id: unknown): string | null {
      const connector = store.peekInstance(textOf(id))
      if (!connector || isMailbox(connector)) return null
      const { name, config } = connector
      return `「${name}」的数据库 ${config.database ?? config.filePath}${config.host ? `（${config.host}）` : ''}`
    },

    /**
     * Whether a call with this input would change something, so that a person has to be asked. In doubt it would:
     * nobody can be waited for here.
     */
    canMutationExecute(input: unknown): boolean {
      const { connectorInstanceId, ...call } = (isJsonObject(input) ? input : {}) as Partial<
        MutationInput & { connectorInstanceId: string }
      >
      if (call.dryRun === true) return false
      const connector = store.peekInstance(textOf(connectorInstanceId))
      if (!connector || isMailbox(connector)) return true
      try {
        const engine = getDatabaseEngine(connector.databaseEngine)
        const statement = validateMutationSql(textOf(call.sql), connector.policy, engine)
        return mayExecute(connector, statement, call)
      } catch {
        // It will be refused.
        return false
      }
    },
  }
}

/** The driver's own error goes, too: it tells more than its message. */
function withoutValues(
  error: unknown,
  statement: GuardedStatement,
  sensitiveFields: readonly string[],
): Error {
  const message = maskFailure(messageOf(error), statement, sensitiveFields)
  if (error instanceof Error && message === error.message) return error
  return new AppError(codeOf(error) ?? 'DATABASE_ERROR', message, { statusCode: 400 })
}

const wantedOf = ({ sensitiveFields }: DatabaseConnector['policy'], rows: number): Wanted => ({
  rows,
  bytes: RESULT_BYTES,
  origins: sensitiveFields.length > 0,
})

type Confirmation = Pick<MutationInput, 'purpose' | 'params' | 'dryRun' | 'confirmationToken'>

function mayExecute(
  connector: DatabaseConnector,
  statement: ChangeStatement,
  input: Partial<Confirmation>,
): boolean {
  if (input.dryRun === true || !statement.requiresConfirmation) return true
  return input.confirmationToken === confirmationTokenOf(connector, statement, input)
}

/** Stands for exactly one change of one database: whoever repeats it has seen what it says. */
function confirmationTokenOf(
  { id, movedAt }: DatabaseConnector,
  { sql }: ChangeStatement,
  { purpose = '', params }: Partial<Confirmation>,
): string {
  const hasParams = Array.isArray(params) ? params.length > 0 : isJsonObject(params)
  const more = [hasParams && canonicalJson([params]), movedAt].filter((part) => typeof part === 'string')
  const parts = [id, sql, purpose, ...more]
  return createHash('sha256').update(parts.join(':')).digest('hex').slice(0, 24)
}

const answer = <Data>(data: Data, executionTimeMs: number) => ({
  ok: true as const,
  data,
  meta: { executionTimeMs },
})

/** Null when nobody names any, and none is prescribed. */
function schemasOf({ schemas, schema }: SchemaOptions, { policy }: DatabaseConnector): string[] | null {
  const asked = typeof schemas === 'string' ? schemas.split(',') : (schemas ?? (schema ? [schema] : []))
  const named = asked.map((name) => name.replace(/["`]/g, '').trim()).filter(Boolean)
  const chosen = named.length > 0 ? named : policy.allowedSchemas
  return chosen.length > 0 ? [...new Set(chosen)].map((name) => toIdentifier(name, 'schema')) : null
}

/** An empty list allows everything. */
const isListed = (allowed: readonly string[]) => {
  const names = new Set(allowed.map((name) => name.toLowerCase()))
  return (name: string) => names.size === 0 || names.has(name.toLowerCase())
}

const groupBySchema = <Table extends { schema: string }>(
  schemas: readonly string[],
  tables: readonly Table[],
) => schemas.map((schema) => ({ schema, tables: tables.filter((table) => table.schema === schema) }))
