/*
 * Serves reading calls on connected databases: queries, table previews, schema listings,
 * connection tests and saved results, with the changing calls spread in from
 * createDatabaseMutations. Work on one saved connector starts at openConnector, which hands over
 * the connector, its engine, a read wrapper, an audit writer and a timer. Previews end in
 * queryDatabase, so both take one path: check the statement, bind its values, find the sensitive
 * names, run, mask, save, audit. The two connection tests go through tryOut instead, and a
 * configuration can be tested before any connector exists. The connector's policy supplies the
 * limits and the lists of what may be shown.
 */
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { ConnectorAccess } from '../bindings/connectorAccess.ts'
import { refusal } from '../refusal.ts'
import {
  type ConnectorActor,
  type DatabaseConnector,
  isMailbox,
  newId,
  normalizeDatabaseEngine,
} from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import { engineNameOf } from '../store/databaseRecords.ts'
import type { QueryResult } from '../store/queryResults.ts'
import { type ConnectorInput, passwordGoesTo, passwordOf } from '../store/recordChanges.ts'
import { buildPreviewSql, createCatalogueReader, toIdentifier } from './catalogue.ts'
import {
  createDatabaseSchemaMapArtifact,
  createDatabaseTableResultArtifact,
  omitArtifactDataKeys,
} from './databaseArtifacts.ts'
import { createDatabaseMutations } from './databaseMutations.ts'
import { clamp, normalizePolicy } from './databasePolicy.ts'
import type { DatabaseEngine, DatabaseTarget } from './engines/engine.ts'
import { maskRows } from './maskRows.ts'
import { createOpenConnector, wantedOf, withoutValues } from './openConnector.ts'
import { findSensitiveNames } from './sensitiveNames.ts'
import { bindParameters } from './sql/bindParameters.ts'
import { calledFunctions } from './sql/calledFunctions.ts'
import { summarizeForAudit, validateReadSql } from './sql/sqlGuard.ts'
import { useDatabase } from './useDatabase.ts'

const PREVIEW_ROWS = 20

interface QueryInput {
  sql: string
  /** A list for the engine's own placeholders, or values by the names that stand in the statement as ":name". */
  params?: unknown
  purpose?: string | undefined
  /**
   * Absent or 0 means the policy's autoLimit; policy.maxInlineRows is the upper bound.
   */
  limit?: number | undefined
}

/**
 * When both are given, schemas wins over schema. As a string it is split at commas.
 */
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
  const openConnector = createOpenConnector(store, access, getDatabaseEngine)

  /** Signs in and looks around. */
  const tryOut = (engine: DatabaseEngine, target: DatabaseTarget, timeoutMs: number) =>
    useDatabase(engine, target, { mode: 'read', timeoutMs }, async (database) => {
      // One reader serves all three lookups within a single read transaction. A failure in any of
      // them fails the whole test, even for testDatabaseConnection, which keeps nothing but the
      // connection.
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
    // This stands before the try, so a refused statement is thrown as it is and doesn't pass
    // through the failure branch below. What follows works with the checked statement, not with
    // input.sql.
    const statement = validateReadSql(input.sql, policy, { dialect, metadataSchemas })
    const most = clamp(input.limit || policy.autoLimit, policy.autoLimit, 1, policy.maxInlineRows)
    const { params = [], purpose = '' } = input
    const about = { sqlSummary: summarizeForAudit(statement) }
    // Kept outside the try because the catch needs it too. Until the names are looked up inside
    // the transaction, the policy's own list stands in, so a failure in binding is still cleaned
    // with something.
    let sensitiveFields: readonly string[] = policy.sensitiveFields
    try {
      const { sql, values } = bindParameters(statement, params)
      const found = await read(async (database) => {
        // Has to come before run: what such a function does, no rollback would undo. An engine
        // without this check yields undefined, and the statement goes on.
        const unheld = await database.findUnheldFunction?.(calledFunctions(statement))
        if (unheld) throw refusal(`query_database does not allow ${unheld}`)
        // Replaces the policy's list with the names found for this very statement; the masking and
        // the catch below both read the new value.
        sensitiveFields = await findSensitiveNames(engine, database, statement, policy.sensitiveFields)
        return database.run(sql, values, wantedOf(policy, most))
      })
      // From here on only the masked rows are used: the saved result, the artifact and the answer
      // are all built from them.
      const shown = maskRows(found, statement, sensitiveFields)
      // Compared with the automatic limit to tell whether the result is truncated. With an
      // automatic limit of 100, 100 rows count as truncated even if the table holds no more; 99 do
      // not, unless the engine itself reports a cut.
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
      // Built from the whole result, then sent without its rows, since data in the same answer
      // already carries them.
      const artifact = createDatabaseTableResultArtifact(result, { actor })
      // Takes the workspace and the session out of what goes back; the saved result keeps them,
      // and requireQueryResult compares the workspace later.
      const { workspacePath: _, sessionId: __, ...data } = result
      return {
        ok: true as const,
        data,
        artifact: omitArtifactDataKeys(artifact, ['rows']),
        meta: { queryId, executionTimeMs },
      }
    } catch (error) {
      // The audit entry and the caller both get this version of the error, never the raw one.
      // Unlike after a success, the audit is awaited before the error is thrown.
      const failure = withoutValues(error, statement, sensitiveFields)
      await audit('database.query', false, { ...about, error: failure.message, metadata: { purpose } })
      throw failure
    }
  }

  return {
    queryDatabase,
    ...createDatabaseMutations(store, access, openConnector),

    /** Those that the actor may read. */
    async listDatabaseConnections(actor: ConnectorActor) {
      const { workspacePath = '' } = actor
      const connectors = (await store.listPublicInstances({ workspacePath, effective: true })).filter(
        (connector) => !isMailbox(connector),
      )
      // The decisions keep the order of the connectors, and the filter below pairs them by
      // position. So nothing may sort or drop connectors in between: with allowed, denied,
      // allowed, the first and the third remain. One rejected decision fails the whole list.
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
      // A result saved without a workspace passes for every workspace; the access check below
      // still applies to it. A missing result and one of another workspace get the same 404, so
      // the answer doesn't tell them apart.
      const isHere = result && (!result.workspacePath || result.workspacePath === actor.workspacePath)
      if (!isHere) throw refusal('Query result not found', 404)
      const { connectorInstanceId } = result
      await access.assertConnectorAccess({ connectorInstanceId, toolName: 'create_table_artifact', actor })
      return result
    },

    /** A configuration that may not be saved yet. What isn't given comes from the saved connector that it names. */
    async testDatabaseConfig(input: ConnectorInput) {
      const id = textOf(input.connectorInstanceId)
      const saved = id ? await store.getInstance(id) : null
      const given = passwordOf(input)
      // A connector that is gone matters only when its password would be needed; with a password
      // given, the input is tested on its own.
      if (id && !saved && !given) {
        throw refusal('连接记录不存在或已被删除，请刷新连接列表后重新添加。', 404)
      }
      // A mailbox under this id counts as no saved connector: none of its settings are mixed in.
      const connector = saved && !isMailbox(saved) ? saved : null
      const databaseEngine = normalizeDatabaseEngine(engineNameOf(input) ?? connector?.databaseEngine)
      const engine = getDatabaseEngine(databaseEngine)
      // Given settings lie over the saved ones: saved host "a" and port 5432 with a given port
      // 5433 make host "a", port 5433. Without a config object the saved settings stand alone, and
      // without a saved connector the input itself is read as the settings.
      const config = engine.normalizeConfig({
        ...connector?.config,
        ...(isJsonObject(input.config) ? input.config : connector ? {} : input),
      })
      // A saved password is for the saved server and user, whoever asks.
      const isSamePlace =
        connector && passwordGoesTo({ connectorType: 'database', config }) === passwordGoesTo(connector)
      // A password given now wins. Otherwise the saved one is fetched only for the same place, so
      // changing the host without typing a password ends in null, and the next line refuses if the
      // engine needs one.
      const password = given || (isSamePlace && (await store.getSecret(connector))) || null
      if (engine.requiresPassword && !password) throw refusal(`${engine.label} password is required`)
      const policy = normalizePolicy({
        ...connector?.policy,
        ...(isJsonObject(input.policy) && input.policy),
      })
      // Timed by hand, because no connector is opened here that would bring its own timer. Nothing
      // is saved or audited either.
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
        // The status is stored before the error goes on to the caller, so the connector shows the
        // failure afterwards as well.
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
      // The configured schema comes first, then the first one found, then "main".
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
        // Falls through in order: every schema listed, the ones named or prescribed, the
        // configured default, "main". A MySQL connector with default "shop" and nothing named
        // looks at "shop" alone.
        const asked = all.length > 0 ? all : (wanted ?? [connector.config.defaultSchema || 'main'])
        // A schema that was named but isn't allowed drops out silently instead of failing the
        // call.
        const schemas = asked.filter(mayShow)
        const tables = await catalogue.listTables(schemas, maxTables)
        return { schemas, tables, columns: await catalogue.listColumns(tables) }
      })
      // An entry of the allowed list may be a bare or a qualified name; a bare one admits the
      // tables of that name in every schema shown.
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
      // Records what was asked for, not what the defaults and the policy made of it.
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
      // Opened here under the tool name "preview_table"; queryDatabase then opens it once more
      // under "query_database", so a preview has to get through both.
      const { connector, engine } = await openConnector(id, 'preview_table', actor)
      if (!options.table) throw refusal('Table is required')
      const limit = clamp(options.limit || PREVIEW_ROWS, PREVIEW_ROWS, 1, 100)
      const { sql, schema, table } = buildPreviewSql(engine, connector.config, { ...options, limit })
      // The limit stands in the built statement and is passed along as the query's own limit too.
      // Without a purpose, the audit reads for example "Preview public.orders".
      return queryDatabase(
        id,
        { sql, limit, purpose: options.purpose || `Preview ${schema}.${table}` },
        actor,
      )
    },
  }
}

const answer = <Data>(data: Data, executionTimeMs: number) => ({
  ok: true as const,
  data,
  meta: { executionTimeMs },
})

/** Null when nobody names any, and none is prescribed. */
function schemasOf({ schemas, schema }: SchemaOptions, { policy }: DatabaseConnector): string[] | null {
  const asked = typeof schemas === 'string' ? schemas.split(',') : (schemas ?? (schema ? [schema] : []))
  // Quotation marks, blanks and empty pieces go: '"Sales", hr,,Sales' becomes Sales, hr, Sales,
  // and the Set below leaves Sales, hr. If nothing remains, the policy's allowed schemas take
  // over.
  const named = asked.map((name) => name.replace(/["`]/g, '').trim()).filter(Boolean)
  const chosen = named.length > 0 ? named : policy.allowedSchemas
  return chosen.length > 0 ? [...new Set(chosen)].map((name) => toIdentifier(name, 'schema')) : null
}

/** An empty list allows everything. */
const isListed = (allowed: readonly string[]) => {
  // Case doesn't count: with "Sales" allowed, "SALES" passes and "hr" doesn't.
  const names = new Set(allowed.map((name) => name.toLowerCase()))
  return (name: string) => names.size === 0 || names.has(name.toLowerCase())
}

/**
 * Keeps the order of the schemas; one without tables still gets its group, with an empty list.
 */
const groupBySchema = <Table extends { schema: string }>(
  schemas: readonly string[],
  tables: readonly Table[],
) => schemas.map((schema) => ({ schema, tables: tables.filter((table) => table.schema === schema) }))
