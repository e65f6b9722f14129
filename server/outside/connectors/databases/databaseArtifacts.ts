/*
 * Turns the results of database tools into artifacts: a result table, a map of the schema, a
 * workbook for a query and a report on a change. Each builder describes its own title, nodes, data
 * and actions, and buildDatabaseArtifact wraps that description in a common envelope with an id,
 * defaults and timestamps. The nodes do not hold the figures themselves but point into the
 * artifact's data by paths such as /rowCount, so a path and its key in data must change together.
 * A finished artifact can afterwards be relieved of data that is kept elsewhere.
 */
import { randomUUID } from 'node:crypto'
import { queryReference } from '../../../../contracts/queryReference.ts'
import type { QueryResult } from '../store/queryResults.ts'
import {
  type ActionKind,
  actionBar,
  dataGrid,
  metrics,
  type RenderNode,
  renderTree,
} from './artifactRenderer.ts'
import type { TableColumn, TableName } from './catalogue.ts'

export const DATABASE_ARTIFACT_TYPES = [
  'database.table-result',
  'database.schema-map',
  'database.query-workbook',
  'database.mutation-report',
]

/**
 * The kind decides which of the optional fields are filled: a connector_tool names its toolName,
 * an assistant_mention brings a promptTemplate, a navigation has a target, and an artifact names
 * the artifactType to open.
 */
export interface ArtifactAction {
  id: string
  label: string
  kind: ActionKind
  /** Drawn by the page itself. */
  ui?: 'built-in'
  exportFormat?: string
  createsArtifactType?: string
  promptTemplate?: string
  toolName?: string
  connectorInstanceId?: string
  queryId?: string
  artifactType?: string
  target?: string
}

/**
 * In a result table the purpose follows the tier: gallery makes it a deliverable, attached makes
 * it diagnostic.
 */
type DisplayTier = 'gallery' | 'attached'
type Purpose = 'deliverable' | 'diagnostic'

/**
 * Wishes of the caller, which not every builder reads in full. The id, the actor and the audit are
 * applied by the envelope and therefore work for all of them.
 */
export interface ArtifactOptions {
  title?: string | undefined
  summary?: string | undefined
  type?: string | undefined
  displayTier?: DisplayTier | undefined
  purpose?: Purpose | undefined
  artifactId?: string | undefined
  actor?: object | undefined
  audit?: object | undefined
}

/**
 * Names the fields that code relies on. The envelope writes more, such as protocol, renderer and
 * policy, and the index signature lets them through as unknown.
 */
export interface DatabaseArtifact {
  id: string
  type: string
  artifactType: string
  displayTier: DisplayTier
  purpose: Purpose
  data: Record<string, unknown>
  dataRef?: string
  meta: Record<string, unknown>
  [field: string]: unknown
}

/**
 * What a builder hands to the envelope. Tier and purpose may be missing, and the envelope then
 * takes gallery and deliverable.
 */
interface Kind {
  type: string
  artifactType: string
  title: string
  summary: string
  displayTier?: DisplayTier
  purpose?: Purpose
  nodes: RenderNode[]
  spec: object
  data: Record<string, unknown>
  dataRef?: string
  actions: ArtifactAction[]
  source: object
  policy: object
  meta: object
}

/** The envelope that every artifact of a database comes in. */
function buildDatabaseArtifact(kind: Kind, { artifactId, actor, audit }: ArtifactOptions): DatabaseArtifact {
  // Taken out by name are the parts that the envelope transforms, merges or has to place itself.
  // The rest, such as title, summary, spec, data and source, is copied as it is.
  const { type, artifactType, nodes, actions, dataRef, policy, meta, ...fields } = kind
  // Read once, so that createdAt and updatedAt are equal in a new artifact.
  const now = new Date().toISOString()
  // Order matters in this object. The fields of the kind come after gallery and deliverable and
  // replace them, and even a key that is present but undefined would do so, which is why builders
  // settle these values first. Policy and meta are likewise spread over their defaults. A missing
  // id is made from the type: database.table-result gives artifact_database_table_result_ and a
  // UUID. An audit given by the caller replaces the one with the actor.
  return {
    protocol: 'mivo-artifact',
    protocolVersion: '1',
    id: artifactId ?? `artifact_${artifactType.replace(/\W+/g, '_')}_${randomUUID()}`,
    type,
    artifactType,
    domain: 'database',
    status: 'ready',
    saveState: 'temporary',
    displayTier: 'gallery',
    purpose: 'deliverable',
    ...fields,
    renderer: renderTree([actionBar(actions), ...nodes]),
    ...(dataRef && { dataRef }),
    actions,
    policy: {
      exportable: true,
      shareable: false,
      refreshable: false,
      editable: false,
      sensitive: false,
      maskedFields: [],
      requiredPermissions: [],
      ...policy,
    },
    audit: audit ?? { actor: actor ?? null },
    meta: {
      connectorType: 'database',
      connectorFamily: 'database',
      artifactType,
      domain: 'database',
      ...meta,
    },
    createdAt: now,
    updatedAt: now,
  }
}

const yesOrNo = (value: boolean) => (value ? '是' : '否')
/** From here on a table is worth a place of its own. */
const LARGE_TABLE = { rows: 20, columns: 8 }

/**
 * The part that the result table and the workbook have in common, so that both report the same
 * source, policy and figures for one query.
 */
function describeResult(result: QueryResult) {
  const { queryId, connectorInstanceId, databaseEngine, connectorName, sql, executionTimeMs, maskedFields } =
    result
  const { rowCount, truncated } = result
  // A result can be refreshed only if both its connector and its SQL are known, since running it
  // again needs the two. One masked field is enough to mark it as sensitive. The figures carry
  // finished labels beside the raw values, because the metrics show text such as 35ms by its path.
  return {
    source: { toolName: 'query_database', connectorInstanceId, databaseEngine, queryId },
    policy: {
      refreshable: Boolean(connectorInstanceId && sql),
      sensitive: maskedFields.length > 0,
      maskedFields,
      requiredPermissions: ['connector.query'],
    },
    meta: {
      databaseEngine,
      connectorInstanceId,
      connectorName,
      queryId,
      rowCount,
      executionTimeMs,
      sqlSummary: sql,
    },
    figures: {
      rowCount,
      columnCount: result.columns.length,
      truncated,
      truncatedLabel: yesOrNo(truncated),
      executionTimeMs,
      executionTimeLabel: `${executionTimeMs}ms`,
    },
  }
}

export function createDatabaseTableResultArtifact(
  result: QueryResult,
  options: ArtifactOptions = {},
): DatabaseArtifact {
  // The purpose taken from the result is what the query was asked for. It serves as a title and
  // goes into meta, and is not the purpose of the artifact, which is deliverable or diagnostic.
  const { queryId, connectorInstanceId, databaseEngine, sql, params, rows, columns } = result
  const { rowCount, truncated, executionTimeMs, purpose, maskedFields } = result
  const { source, policy, meta, figures } = describeResult(result)
  // The limits themselves still count as small: 20 rows with 8 columns stay attached, while 21
  // rows or 9 columns go to the gallery. A truncated result is large however few rows it has.
  const isLarge = truncated || rowCount > LARGE_TABLE.rows || columns.length > LARGE_TABLE.columns
  // Settled before the envelope is built because the purpose depends on it. A caller who asks for
  // gallery with three rows therefore also gets a deliverable, unless a purpose is given too.
  const displayTier = options.displayTier ?? (isLarge ? 'gallery' : 'attached')
  // A time of 0 is left out of the summary. With 21 rows in 35 ms it reads 返回 21 行数据 · 35ms.
  const time = executionTimeMs === 0 ? '' : ` · ${executionTimeMs}ms`
  // An empty title, summary or type falls back like a missing one, while tier and purpose fall
  // back only when absent. The figures lie at the top level of data here, so the paths are
  // /rowCount and /truncatedLabel; the workbook nests them under metrics. The count and the
  // warning are drawn only for a truncated result.
  return buildDatabaseArtifact(
    {
      type: options.type || 'table',
      artifactType: 'database.table-result',
      title: options.title || purpose || '数据库查询结果',
      summary: options.summary || `返回 ${rowCount} 行数据${time}${truncated ? '，结果已截断' : ''}`,
      displayTier,
      purpose: options.purpose ?? (displayTier === 'gallery' ? 'deliverable' : 'diagnostic'),
      nodes: [
        ...(truncated
          ? [metrics(['行数', '/rowCount', 'info'], ['截断', '/truncatedLabel', 'warning'])]
          : []),
        dataGrid('grid', {
          queryIdPath: '/queryId',
          artifactId: options.artifactId,
          enableSearch: true,
          enableExport: true,
          enableColumnResize: true,
          maxHeight: 560,
        }),
      ],
      spec: {
        columns,
        source: 'database-query',
        queryId,
        rowCount,
        truncated,
        databaseEngine,
        sqlSummary: sql,
        capabilities: ['sort', 'filter', 'copy', 'export', 'chart', 'followup'],
      },
      data: { rows, columns, queryId, ...figures, sql, params, connectorInstanceId, databaseEngine },
      dataRef: queryReference(queryId),
      actions: [
        { id: 'filter', label: '筛选', kind: 'local', ui: 'built-in' },
        { id: 'copy_json', label: '复制 JSON', kind: 'local' },
        { id: 'export_csv', label: '导出 CSV', kind: 'local', exportFormat: 'csv' },
        { id: 'create_chart', label: '生成图表', kind: 'local', createsArtifactType: 'chart' },
        {
          id: 'ask_followup',
          label: '继续追问',
          kind: 'assistant_mention',
          promptTemplate: `基于数据库查询结果 ${queryId} 继续分析：`,
        },
        {
          id: 'rerun_query',
          label: '重新运行',
          kind: 'connector_tool',
          toolName: 'query_database',
          connectorInstanceId,
          queryId,
        },
      ],
      source,
      policy,
      meta: { ...meta, truncated, purpose, sensitiveFieldsApplied: maskedFields.length > 0 },
    },
    options,
  )
}

/**
 * The same tables twice: as a flat list, from which tables and columns are counted, and grouped by
 * schema, which is what the explorer shows.
 */
export interface SchemaResult {
  connectionId: string
  databaseEngine: string
  schemas: string[]
  tables: (TableName & { columns: TableColumn[] })[]
  schemaGroups: { schema: string; tables: SchemaResult['tables'] }[]
}

export function createDatabaseSchemaMapArtifact(
  { connectionId, databaseEngine, schemas, tables, schemaGroups }: SchemaResult,
  options: ArtifactOptions = {},
): DatabaseArtifact {
  // Counts the groups and not the list of schemas, so the number agrees with what the explorer
  // draws.
  const schemaCount = schemaGroups.length
  const tableCount = tables.length
  // Two tables with 3 and 5 columns give 8; no tables give 0.
  const columnCount = tables.reduce((sum, { columns }) => sum + columns.length, 0)
  // Spread into data, where the metrics find them by path, and into meta.
  const counts = { schemaCount, tableCount, columnCount }
  // The connection's id appears as connectorInstanceId throughout the artifact, the name that the
  // other artifacts use as well.
  return buildDatabaseArtifact(
    {
      type: 'json',
      artifactType: 'database.schema-map',
      title: options.title || '数据库结构图谱',
      summary: options.summary || `发现 ${schemaCount} 个命名空间、${tableCount} 张表、${columnCount} 个字段`,
      displayTier: options.displayTier ?? 'attached',
      purpose: options.purpose ?? 'diagnostic',
      nodes: [
        metrics(
          ['命名空间', '/schemaCount', 'info'],
          ['表', '/tableCount', 'neutral'],
          ['字段', '/columnCount', 'success'],
        ),
        {
          key: 'schema',
          type: 'SchemaExplorer',
          props: { schemasPath: '/schemaGroups', connectorInstanceId: connectionId },
        },
      ],
      spec: {
        source: 'database-schema',
        connectorInstanceId: connectionId,
        databaseEngine,
        schemas,
        tableCount,
        columnCount,
        capabilities: ['preview_table', 'generate_sql', 'edit_scope'],
      },
      data: { schemaGroups, tables, ...counts, connectorInstanceId: connectionId },
      actions: [
        { id: 'preview_table', label: '预览表', kind: 'connector_tool', toolName: 'preview_table' },
        {
          id: 'generate_sql',
          label: '生成 SQL',
          kind: 'assistant_mention',
          promptTemplate: '请基于这个数据库结构生成查询 SQL：',
        },
        { id: 'edit_scope', label: '调整授权范围', kind: 'navigation', target: 'connector_policy' },
        {
          id: 'ask_followup',
          label: '继续追问',
          kind: 'assistant_mention',
          promptTemplate: '请基于这个数据库结构继续分析：',
        },
      ],
      source: { toolName: 'inspect_database_schema', connectorInstanceId: connectionId, databaseEngine },
      policy: { refreshable: true, requiredPermissions: ['connector.schema.inspect'] },
      meta: { databaseEngine, connectorInstanceId: connectionId, ...counts },
    },
    options,
  )
}

/**
 * Limits the rows that the workbook carries, not the count that it reports.
 */
const PREVIEW_ROWS = 20

/** A query that is worth keeping, with everything that is needed to ask it again. */
export function createDatabaseQueryWorkbookArtifact(
  result: QueryResult,
  options: ArtifactOptions = {},
): DatabaseArtifact {
  const { queryId, connectorInstanceId, connectorName, databaseEngine, sql, params, rows, columns } = result
  // With 300 rows these figures say 300 although the preview below holds 20.
  const { source, policy, meta, figures } = describeResult(result)
  // Settled up front since it stands both in the envelope and as the heading of the Markdown.
  const title = options.title || result.purpose || '数据库查询工作簿'
  // A text version of the workbook for readers without the renderer's nodes. Missing details
  // become a dash so that the list keeps its lines, and the SQL stands in a fence of its own.
  const markdown = [
    `# ${title}`,
    '',
    `- 连接：${connectorName || connectorInstanceId || '-'}`,
    `- 数据库类型：${databaseEngine || '-'}`,
    `- Query ID：${queryId || '-'}`,
    `- 行数：${figures.rowCount}${figures.truncated ? '（已截断）' : ''}`,
    `- 执行耗时：${figures.executionTimeLabel}`,
    '',
    '## SQL',
    '```sql',
    sql,
    '```',
  ].join('\n')
  // No tier or purpose is set, so the envelope's gallery and deliverable apply. The figures are
  // stored under metrics, hence paths such as /metrics/rowCount. The SQL and its params are kept
  // side by side, as the statement alone would not repeat a query with parameters.
  return buildDatabaseArtifact(
    {
      type: 'report',
      artifactType: 'database.query-workbook',
      title,
      summary: options.summary || `保存 SQL、参数、结果摘要与执行上下文，返回 ${figures.rowCount} 行`,
      nodes: [
        metrics(
          ['行数', '/metrics/rowCount', 'info'],
          ['列数', '/metrics/columnCount', 'neutral'],
          ['耗时', '/metrics/executionTimeLabel', 'success'],
          ['截断', '/metrics/truncatedLabel', 'warning'],
        ),
        { key: 'sql', type: 'SqlBlock', props: { sqlPath: '/sql', title: 'SQL' } },
        dataGrid('preview', {
          title: '结果预览',
          rowsPath: '/rowsPreview',
          queryIdPath: '/queryId',
          enableSearch: true,
          maxHeight: 460,
        }),
      ],
      spec: {
        source: 'database-query-workbook',
        queryId,
        databaseEngine,
        connectorInstanceId,
        columns,
        rowPreviewLimit: PREVIEW_ROWS,
      },
      data: {
        markdown,
        sql,
        params,
        rowsPreview: rows.slice(0, PREVIEW_ROWS),
        columns,
        queryId,
        connectorInstanceId,
        metrics: figures,
      },
      actions: [
        {
          id: 'rerun_query',
          label: '重新运行查询',
          kind: 'connector_tool',
          toolName: 'query_database',
          connectorInstanceId,
          queryId,
        },
        {
          id: 'create_table_artifact',
          label: '打开结果表',
          kind: 'artifact',
          artifactType: 'database.table-result',
          queryId,
        },
        { id: 'create_chart', label: '生成图表', kind: 'local', createsArtifactType: 'chart' },
        { id: 'copy_sql', label: '复制 SQL', kind: 'local' },
        {
          id: 'ask_followup',
          label: '继续追问',
          kind: 'assistant_mention',
          queryId,
          promptTemplate: '请基于这次数据库查询继续分析：',
        },
      ],
      source,
      policy,
      meta,
    },
    options,
  )
}

/**
 * Comes either fresh from a change that has just run or rebuilt from the audit trail by
 * requireMutation. In the second case some texts can be empty.
 */
export interface MutationResult {
  mutationId: string
  connectorInstanceId: string
  databaseEngine: string
  kind: string
  dryRun: boolean
  /** Absent where nobody has counted. */
  affectedRows?: number
  purpose: string
  expectedEffect: string
  sqlSummary: string
  executionTimeMs: number
}

export function createMutationReportArtifact(
  result: MutationResult,
  options: ArtifactOptions = {},
): DatabaseArtifact {
  const { mutationId, connectorInstanceId, databaseEngine, dryRun, affectedRows } = result
  const { sqlSummary, executionTimeMs } = result
  // Empty values become a dash, so the report has the same five lines for every change.
  const rows = [
    ['操作类型', result.kind || 'mutation'],
    ['数据库类型', databaseEngine],
    ['操作目的', result.purpose],
    ['预期影响', result.expectedEffect],
    ['SQL 摘要', sqlSummary],
  ].map(([label, value]) => ({ label, value: value || '-' }))
  // The keys have to match the fields of the rows above, label and value.
  const columns = [
    { key: 'label', label: '项目' },
    { key: 'value', label: '值' },
  ]
  // A dry run leaves out the metric of affected rows, because nothing was changed that could be
  // counted, and is marked as not destructive. The as const keeps that entry a tuple of three,
  // which the type of metrics asks for. The labels are worked out in data, where the paths of the
  // metrics find them.
  return buildDatabaseArtifact(
    {
      type: 'table',
      artifactType: 'database.mutation-report',
      title: options.title || '数据库写操作报告',
      summary: dryRun ? 'Dry Run 完成，没有任何改动' : `写操作完成，影响 ${affectedRows ?? 0} 行`,
      nodes: [
        metrics(
          ...(dryRun ? [] : [['影响行数', '/affectedRows', 'warning'] as const]),
          ['Dry Run', '/dryRunLabel', 'info'],
          ['耗时', '/executionTimeLabel', 'success'],
        ),
        dataGrid('grid', { title: '写操作报告', enableSearch: false, maxHeight: 420 }),
      ],
      spec: {
        columns,
        source: 'database-mutation',
        mutationId,
        databaseEngine,
        destructive: !dryRun,
      },
      data: {
        rows,
        columns,
        affectedRows,
        dryRun,
        dryRunLabel: yesOrNo(dryRun),
        executionTimeMs,
        executionTimeLabel: `${executionTimeMs}ms`,
      },
      actions: [
        { id: 'copy_json', label: '复制 JSON', kind: 'local' },
        { id: 'export_json', label: '导出 JSON', kind: 'local', exportFormat: 'json' },
        {
          id: 'ask_followup',
          label: '继续追问',
          kind: 'assistant_mention',
          promptTemplate: '请基于这次数据库写操作报告继续分析：',
        },
      ],
      source: { toolName: 'execute_database_mutation', connectorInstanceId, databaseEngine, mutationId },
      policy: { requiredPermissions: ['connector.mutation'] },
      meta: {
        databaseEngine,
        connectorInstanceId,
        mutationId,
        affectedRows,
        dryRun,
        sqlSummary,
        executionTimeMs,
      },
    },
    options,
  )
}

/** Empties what stands beside the artifact already, and says so. */
export function omitArtifactDataKeys(artifact: DatabaseArtifact, keys: readonly string[]): DatabaseArtifact {
  // Keys that are absent or already null are passed over, so omittedDataKeys names only what was
  // really taken away.
  const omittedDataKeys = keys.filter(
    (key) => artifact.data[key] !== undefined && artifact.data[key] !== null,
  )
  // Nothing to empty returns the very same object, not a copy.
  if (omittedDataKeys.length === 0) return artifact
  // A list becomes an empty list and anything else null, so code that goes through rows keeps
  // working. Keys rows and chart on an artifact without a chart give rows: [] and the note
  // ['rows'].
  const emptied = omittedDataKeys.map((key) => [key, Array.isArray(artifact.data[key]) ? [] : null])
  // The given artifact stays as it was; data and meta are new objects.
  return {
    ...artifact,
    data: { ...artifact.data, ...Object.fromEntries(emptied) },
    meta: { ...artifact.meta, omittedDataKeys },
  }
}
