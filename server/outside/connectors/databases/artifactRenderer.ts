/*
 * Builds the plain objects from which a page draws an artifact. Callers make nodes with metrics,
 * dataGrid and actionBar and pass them to renderTree, which hangs them under one root. Rows and
 * columns are referred to by path and aren't copied in.
 */
import type { ArtifactAction } from './databaseArtifacts.ts'

/** Who carries an action out: the page, the assistant, a tool, another artifact or a settings page. */
export type ActionKind = 'local' | 'assistant_mention' | 'connector_tool' | 'artifact' | 'navigation'

export interface RenderNode {
  key: string
  /** A component of the page. */
  type: string
  /** Paths lead into the artifact's data. */
  props: Record<string, unknown>
}

type Metric = readonly [label: string, valuePath: string, tone: 'info' | 'neutral' | 'success' | 'warning']

/** The nodes one below the other, as the page draws them. */
export function renderTree(nodes: readonly RenderNode[]) {
  const root = { key: 'root', type: 'Container', props: { className: 'space-y-4' } }
  // Elements are stored flat by key, and only the root lists children. Keys must therefore differ:
  // of two nodes called 'actions' the later replaces the earlier, and the root lists it twice.
  // 'root' itself is taken.
  const elements = [
    { ...root, children: nodes.map(({ key }) => key) },
    ...nodes.map((node) => ({ ...node, children: [] })),
  ]
  return {
    type: 'json-render',
    tree: { root: root.key, elements: Object.fromEntries(elements.map((node) => [node.key, node])) },
  }
}

export const metrics = (...list: readonly Metric[]): RenderNode => ({
  key: 'metrics',
  type: 'MetricStrip',
  props: { metrics: list.map(([label, valuePath, tone]) => ({ label, valuePath, tone })) },
})

/**
 * The caller's props come last and can override the defaults, for example with another rowsPath.
 */
export const dataGrid = (key: string, props: Record<string, unknown>): RenderNode => ({
  key,
  type: 'DataGrid',
  props: { rowsPath: '/rows', columnsPath: '/columns', virtualized: true, ...props },
})

/**
 * Built-in actions get no button. An id that PAGE_ACTIONS doesn't know goes out under its own
 * name, with empty params.
 */
export const actionBar = (actions: readonly ArtifactAction[]): RenderNode => ({
  key: 'actions',
  type: 'ArtifactActionBar',
  props: {
    actions: actions
      .filter(({ ui }) => ui !== 'built-in')
      .map((action) => ({
        id: action.id,
        label: action.label,
        variant: action.id === 'rerun_query' ? 'primary' : 'default',
        name: PAGE_ACTIONS[action.id] ?? action.id,
        params: paramsOf(action),
      })),
  },
})

/** Under which name the page knows an action. */
const PAGE_ACTIONS: Readonly<Record<string, string>> = {
  copy_json: 'copyJson',
  export_json: 'exportJson',
  export_csv: 'exportCsv',
  copy_sql: 'copySql',
  ask_followup: 'askFollowup',
  rerun_query: 'rerunQuery',
  preview_table: 'previewTable',
  create_chart: 'createChart',
  create_table_artifact: 'createTableArtifact',
  generate_sql: 'askFollowup',
  edit_scope: 'copyText',
}

/**
 * An object such as { path: '/rows' } points into the data, while queryId and connectorInstanceId
 * are passed as plain values. Absent ids become empty texts, so the params keep their keys.
 */
function paramsOf(action: ArtifactAction): object {
  const { id, queryId = '', connectorInstanceId = '' } = action
  switch (id) {
    case 'export_csv':
      return { rows: { path: '/rows' }, columns: { path: '/columns' } }
    case 'copy_json':
    case 'export_json':
      return { path: '/' }
    case 'copy_sql':
      return { sql: { path: '/sql' } }
    case 'ask_followup':
    case 'generate_sql':
      return { promptTemplate: action.promptTemplate ?? '请基于这个 Artifact 继续分析：', queryId }
    case 'rerun_query':
      return { connectorInstanceId, queryId }
    case 'create_table_artifact':
      return { queryId }
    case 'edit_scope':
      return { text: action.target ?? 'connector_policy' }
    default:
      return {}
  }
}
