import { FILES_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import { keywordPattern } from '../messagePatterns.ts'

const DIRECT_GIT_INTENT_PATTERN = keywordPattern([
  'git',
  'diff',
  'commit',
  'commits',
  'branch',
  'branches',
  'staged',
  'unstaged',
  'untracked',
  'working tree',
  'working directory',
  'repository',
  'repo',
  'version control',
  'source control',
  '提交记录',
  '最近提交',
  '分支',
  '暂存',
  '未跟踪',
  '工作区状态',
  '变更摘要',
  '代码变更',
  '版本控制',
])

/** The state and the history of a repository. */
export const gitIntent = defineIntent({
  key: 'git',
  priority: 50,
  exposure: { mcpServer: 'git', toolPack: 'git', tools: toolsOf({ toolPack: 'git' }) },
  sources: {
    explicit: ['git', 'version_control', 'source_control'],
    fast: [DIRECT_GIT_INTENT_PATTERN],
  },
  ratchet: { enabled: true },
  legacy: {
    matchedByAlias: { fast_pattern: 'message_keyword' },
    reasons: {
      hint: 'git tool pack was recommended by a previous run',
      fast: 'git or version-control keyword found in user message',
    },
    projection: { field: 'view' },
  },
})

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

/** Protection points. The assistant's own workspace spans all others and has none. */
export const snapshotIntent = defineIntent({
  key: 'snapshot',
  exposure: { mcpServer: 'snapshot', toolPack: 'snapshot', tools: toolsOf({ toolPack: 'snapshot' }) },
  sources: { actor: { except: ['mivo'] } },
  legacy: { reasons: { actor: 'workspace sessions keep protection points resident' } },
})

/** The databases that are connected to the workspace, with as many tools as their connectors allow. */
export const databaseIntent = defineIntent({
  key: 'database',
  exposure: {
    mcpServer: 'database',
    toolPack: 'database',
    tools({ snapshot }, { tools }) {
      const allowed = snapshot?.runtimeExposure?.tools?.database ?? []
      const names =
        allowed.length > 0
          ? allowed
          : tools
              .listSystemTools({ toolPack: 'database' })
              .filter((tool) => tool.readOnly)
              .map((tool) => tool.name)
      return names.map((name) => (name.startsWith('mcp__') ? name : `mcp__database__${name}`))
    },
  },
  sources: {
    snapshot: (snapshot) =>
      snapshot?.runtimeExposure?.mcpServers?.database === true
        ? {
            matchedBy: 'snapshot_database_exposure',
            reason: 'workspace capability snapshot exposes database connectors',
          }
        : null,
  },
})

const FILE_ASK_UNAVAILABLE_REASON = 'no_files'

const FILE_ASK_PATTERN =
  /定稿|终稿|哪一?版|改过几[次版]|最新版|上一版|第\s*[\d一二两三四五六七八九十]+\s*版|文件的?版本/

export const FILE_ASK_GUIDANCE = Object.freeze([
  '文件的说法:用户问"定稿了吗 / 发出去的是哪版 / 改过几次":用 describe_file 查,按 state 与 responsible 回答——定稿要说谁、什么时候、第几版;草稿要说第几版、谁产出;发出过要说发给谁、哪一版;回答里原样粘贴 cite。',
  '用户说"定稿 / 就这版":用 finalize_file(预览后由用户确认),你不能替用户定稿,也不能在回执说已定稿之前就口头说定稿了;定稿之后再改是新的草稿,要提醒用户。',
  '表格文件(xlsx)是文件,与组织的表是两回事;不说对象、指纹、保护点编号之类的内部词。',
])

/** Which version of a file is final, and which was sent. */
export const fileAskIntent = defineIntent({
  key: 'file-ask',
  exposure: {
    mcpServer: 'workspace-files',
    toolPack: 'workspace-files',
    tools: () => ['mcp__workspace-files__describe_file', 'mcp__workspace-files__finalize_file'],
    excludeActors: ['mivo'],
  },
  sources: { fast: [FILE_ASK_PATTERN] },
  ratchet: { enabled: true },
  // Declaring a version final is a person's signature, which no outsider may ask for.
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate(FILES_PRESENT_GATE),
  unavailableReason: FILE_ASK_UNAVAILABLE_REASON,
  guidance: whenPresent(FILE_ASK_GUIDANCE),
  legacy: {
    reasons: {
      hint: 'file tools were recommended by a previous run',
      fast: 'file keyword found in user message',
    },
    projection: { field: 'view' },
  },
})

const DEFAULT_TASK_INTENT = 'general_development'

/** The coarse kind of task: as the caller names it, else guessed. It brings no tools. */
export const taskIntent = defineIntent({
  key: 'task',
  priority: 0,
  sources: {
    explicit: '*',
    fast: [{ pattern: /pdf|excel|xls|csv|tsv|发票|报关|数据处理|导入|导出/, value: 'data_processing' }],
  },
  legacy: {
    fastText: 'raw_lowercase',
    view: 'value',
    defaultValue: DEFAULT_TASK_INTENT,
    projection: { fieldName: 'taskIntent', field: ({ view }) => view, reason: 'view' },
  },
})

const DELIVERY_ENTRY_TOOL = 'mcp__artifact__create_artifact'

/** Handing over a finished file must not depend on how it was asked for. The assistant has the whole pack anyway. */
export const deliveryIntent = defineIntent({
  key: 'delivery',
  exposure: { mcpServer: 'artifact', toolPack: 'artifact', tools: () => [DELIVERY_ENTRY_TOOL] },
  sources: { actor: { except: ['mivo'] } },
  trust: { untrustedChannel: 'deny' },
  legacy: { reasons: { actor: 'formal delivery entry stays reachable in trusted workspace sessions' } },
})
