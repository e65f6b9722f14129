import { defineIntent, toolsOf } from '../defineIntent.ts'
import { keywordPattern } from '../messagePatterns.ts'

const DIAGNOSTICS = keywordPattern([
  'mcp',
  'runtime state',
  'runtime status',
  'runtime policy',
  'runtime diagnostics',
  'agent config',
  'agent configuration',
  'agent diagnostics',
  'tool policy',
  'permission policy',
  'runtime 状态',
  'runtime状态',
  '运行时状态',
  '运行策略',
  '权限策略',
  '工具策略',
  '被策略拦',
  'agent 配置',
  'agent配置',
  '智能体配置',
  '安装运行环境',
])

/** Components and disks are mounted too, so the word counts only beside the tools. */
const MOUNTED_TOOLS = /工具(?:服务)?(?:都|还|怎么|为什么)?(?:没有?|未)?挂载|挂载[^,，。;；\n]{0,4}工具/

/** Why the agent has the tools that it has, and what it takes to get those that are missing. */
export const runtimeIntent = defineIntent({
  key: 'runtime',
  priority: 40,
  exposure: { mcpServer: 'runtime', toolPack: 'runtime', tools: toolsOf({ toolPack: 'runtime' }) },
  sources: {
    explicit: ['runtime', 'runtime_diagnostics', 'mcp', 'mcp_diagnostics', 'agent_diagnostics'],
    fast: [DIAGNOSTICS, MOUNTED_TOOLS],
  },
  ratchet: { enabled: true },
  legacy: {
    matchedByAlias: { fast_pattern: 'message_keyword' },
    reasons: {
      hint: 'runtime diagnostics were recommended by a previous run',
      fast: 'runtime, MCP, policy, or agent diagnostics keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
