/*
 * Works out what a permission card says about a call: what it does and what it does it to. The
 * action comes from the tool's name, through a fixed table first and the MCP labels later, while
 * the target is read mainly from the input, from the most specific field to a mere label. Neither
 * function keeps state; what depends on connectors or MCP tools is asked of the `needs` passed in.
 */
import type { Variables } from '../../../../base/processes/processes.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import {
  commandOf,
  firstText,
  getToolInputText,
  toToolInput,
} from '../../../permissions/approval/toolInput.ts'
import { isMcpTool } from '../../../permissions/approval/toolLists.ts'
import {
  CONNECTOR_ACTIVATION_TOOL,
  type ConfirmationPlan,
} from '../../../permissions/confirmation/confirmationPlan.ts'
import type { createMcpCardLabels } from '../../../permissions/index.ts'
import { filePathOf } from '../../../permissions/paths/pathScope.ts'

/** What a call does, on its permission card. */
export interface CardAction {
  kind: 'execute' | 'write' | 'read' | 'network' | 'mcp' | 'unknown'
  summary: string
}

/** What it does it to. */
export interface CardTarget {
  kind: 'command' | 'search-query' | 'directory' | 'file' | 'url' | 'mcp' | 'unknown'
  label: string
  command?: string
  query?: string
  path?: string
  url?: string
  domain?: string
}

export interface CardSubjectNeeds {
  permissions: ReturnType<typeof createMcpCardLabels>
  connectors: {
    /** For how long a connector is activated when the call doesn't say. */
    resolveDefaultActivationScope(variables: Variables): 'session' | 'workspace'
    /** A connected database, as people know it apart from the others; null for one that isn't there. */
    describeDatabase(connectorInstanceId: unknown): string | null
  }
}

/** Its statement is shown whole, or it isn't made. */
export const DATABASE_CHANGE_TOOL = 'mcp__database__execute_database_mutation'

type Plan = ConfirmationPlan | null

/** Whoever wants to read a script to its end finds it whole beside the label. */
const COMMAND_LABEL_CHARS = 1000

const ACTIONS: Readonly<Record<string, CardAction>> = {
  Bash: { kind: 'execute', summary: '运行 Bash 命令' },
  ...forEach(['Write', 'Edit', 'MultiEdit'], { kind: 'write', summary: '修改工作区文件' }),
  ...forEach(['Read', 'LS', 'Glob', 'Grep'], { kind: 'read', summary: '读取或搜索工作区内容' }),
  WebFetch: { kind: 'network', summary: '访问网页内容' },
  WebSearch: { kind: 'network', summary: '搜索网络资源' },
}

/**
 * The tools listed together share one action object, so it must not be changed after it was looked
 * up.
 */
function forEach(tools: readonly string[], action: CardAction): Record<string, CardAction> {
  return Object.fromEntries(tools.map((tool) => [tool, action]))
}

export function inferPermissionAction(
  needs: CardSubjectNeeds,
  variables: Variables,
  call: { toolName: string; input: unknown; plan: Plan },
): CardAction {
  const { toolName, input, plan } = call
  // Looks at own keys only: a tool named `constructor` would otherwise find what the table
  // inherits from `Object`.
  if (Object.hasOwn(ACTIONS, toolName)) return ACTIONS[toolName]!
  // Must come before the general MCP case, whose label wouldn't say how long the connector stays
  // on.
  if (toolName === CONNECTOR_ACTIVATION_TOOL) {
    return { kind: 'mcp', summary: activationSummary(needs, variables, toToolInput(input)) }
  }
  if (isMcpTool(toolName)) return needs.permissions.describeMcpPermissionAction(toolName, input, plan)
  return { kind: 'unknown', summary: `使用工具 ${toolName}` }
}

/** The user learns before agreeing whether the connector stays on. */
function activationSummary(
  { connectors }: CardSubjectNeeds,
  variables: Variables,
  input: Readonly<Record<string, unknown>>,
): string {
  const key = String(input.key ?? '').trim()
  const wanted = String(input.scope ?? '')
    .trim()
    .toLowerCase()
  // Any other scope counts as not given, so a misspelt one gets the default and the card names
  // what that default is.
  const isNamed = wanted === 'session' || wanted === 'workspace'
  const scope = isNamed ? wanted : connectors.resolveDefaultActivationScope(variables)
  const lasting = '（对该工作空间后续所有会话持续生效，可在工作空间设置里随时关闭）'
  return `启用企业连接器${key && ` ${key}`}${scope === 'session' ? '（仅本次会话有效）' : lasting}`
}

/**
 * The order of the cases matters, as an input can fit several. An MCP call with `path: 'a.txt'` is
 * shown as that file, and only one without database, path and URL gets the general MCP label.
 */
export function inferPermissionTarget(
  needs: CardSubjectNeeds,
  call: { toolName: string; input: unknown; plan: Plan },
): CardTarget {
  const { toolName, plan } = call
  const input = toToolInput(call.input)
  if (toolName === 'Bash') {
    const command = commandOf(input)
    // A command of 1,500 characters gives a label of the first 1,000 and a `command` of all 1,500.
    // An empty one gets a fixed label and no `command` field.
    const label = firstCharacters(command, COMMAND_LABEL_CHARS) || 'Bash 命令'
    return { kind: 'command', label, ...(command && { command }) }
  }
  if (toolName === 'WebSearch') {
    const query = firstText(input, ['query', 'search', 'pattern']).trim()
    return { kind: 'search-query', label: query || '网络搜索查询', ...(query && { query }) }
  }
  // False for other tools and null for an unknown database; both fall through to the cases below.
  const database =
    toolName === DATABASE_CHANGE_TOOL && needs.connectors.describeDatabase(input.connectorInstanceId)
  if (database) return { kind: 'mcp', label: database }
  const path = filePathOf(input)
  if (path) return { kind: toolName === 'LS' ? 'directory' : 'file', label: String(path), path: String(path) }
  const url = firstText(input, ['url', 'uri', 'href'])
  if (url) {
    // `URL.parse` gives null for text that is no URL instead of throwing, so the card then shows
    // the text without a domain.
    const domain = URL.parse(url)?.hostname
    return { kind: 'url', label: url, url, ...(domain && { domain }) }
  }
  if (isMcpTool(toolName)) return needs.permissions.describeMcpPermissionTarget(toolName, input, plan)
  return { kind: 'unknown', label: getToolInputText(toolName, input) || toolName }
}
