import { MEMORY_GOVERNANCE_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf } from '../defineIntent.ts'
import type { IntentDefinition } from '../intentDefinition.ts'

/** What the assistant manages the installation with. These tools follow the session and no word of a message. */
export const MIVO_SYSTEM_DEFINITIONS: readonly IntentDefinition[] = Object.freeze([
  // The first pack speaks for all: whatever a message says, the assistant's tools are these because of who it is.
  managementPack('workspace-admin', { priority: Number.POSITIVE_INFINITY, reason: 'mivo_system_management' }),
  managementPack('knowledge'),
  managementPack('system-monitor'),
  managementPack('employee-admin'),
  managementPack('skill-admin'),
])

function managementPack(name: string, projection?: { priority: number; reason: string }): IntentDefinition {
  return defineIntent({
    key: name,
    priority: projection?.priority ?? null,
    exposure: { mcpServer: name, toolPack: name, tools: toolsOf({ server: name, actor: 'mivo' }) },
    sources: { actor: ['mivo'] },
    legacy: {
      reasons: { actor: 'mivo system console keeps system management tools resident' },
      projection: { exposureToolsKey: false, ...(projection && { reason: projection.reason }) },
    },
  })
}

/** A lesson may be finished in any later session, so each can report it. */
export const academyIntent = defineIntent({
  key: 'academy',
  exposure: {
    mcpServer: 'academy',
    toolPack: 'academy',
    tools: ({ actorType }, { tools }) =>
      tools.listSystemMcpToolNames({
        toolPack: 'academy',
        actor: actorType === 'mivo' ? 'mivo' : 'workspace_agent',
      }),
  },
  sources: { actor: '*' },
  legacy: {
    reasons: { actor: 'every session keeps academy progress reporting resident' },
    projection: { exposureToolsKey: false },
  },
})

/** Enterprise connectors that the user may activate. Without any, the tools would only cost words. */
export const connectorActivationIntent = defineIntent({
  key: 'connector-activation',
  exposure: {
    mcpServer: 'connector-activation',
    toolPack: 'connector-activation',
    tools: toolsOf({ toolPack: 'connector-activation' }),
  },
  sources: {
    snapshot(_snapshot, { connectorActivation }) {
      const { available, unactivated, mountKeys, enforced } = connectorActivation ?? {}
      if (!Array.isArray(available) || available.length === 0) return null
      return {
        matchedBy: 'enterprise_connectors_available',
        reason: 'this instance has enterprise connectors to activate',
        evidence: {
          enforced: enforced === true,
          available: available.length,
          mounted: mountKeys?.size ?? 0,
          unactivated: Array.isArray(unactivated) ? unactivated.map(({ key }) => key) : [],
        },
      }
    },
  },
  legacy: {
    projection: {
      fieldName: 'connectorActivation',
      field: ({ match }) => (match.matched ? match.evidence : null),
    },
  },
})

const MEMORY_ASK_PATTERNS = [
  // 你还记得我的习惯吗, but not 你记得把发票附上.
  /你[^,，。;；\n]{0,4}记[得住了]了?(?:我|关于|些?什么|哪些|多少|几)/,
  /(?:你的|[这那]条|哪些|什么|对我的)记忆/,
  // 别把附件忘掉 asks for the opposite.
  /(?<!(?:别|不要)(?:把[^,，。;；\n]{0,10})?)(?<!我)忘掉|忘了吧/,
  // 别 also ends words such as 特别 and 分别, and 别记录日志 or 别记错 is about the work.
  /(?:(?<![特分区级识类个性鉴辨差告离])别|不要|不用)再?记(?!录(?!我)|[错得账])/,
]

export const MEMORY_ASK_GUIDANCE = Object.freeze([
  '用户问你记了什么、记得他什么:用 recall_memories 查了再说,按类型用人话讲;没有就说没有,读不到就说暂时读不到,不要凭对话猜。',
  '用户要你忘掉或别再记某件事:先用 recall_memories 找到那一条,和用户对清楚是哪一条,再用 forget_memory 停用它,reason 写用户的原话;停用之后不再使用,用户可以在设置·记忆里撤销,不要说成彻底删除了。',
])

export const MEMORY_ASK_DISABLED_GUIDANCE = Object.freeze([
  '这个组织没有开启记忆:用户问你记了什么、或者要你忘掉什么时,如实说记忆没有开启,所以现在查不了、也停用不了;不要说已经忘掉了。',
])

/** What the agent remembers about the user, and what it is to forget. */
export const memoryAskIntent = defineIntent({
  key: 'memory-ask',
  exposure: {
    mcpServer: 'employee-memory',
    toolPack: 'employee-memory',
    tools: () => ['mcp__employee-memory__recall_memories', 'mcp__employee-memory__forget_memory'],
    excludeActors: ['mivo'],
  },
  sources: { fast: MEMORY_ASK_PATTERNS },
  ratchet: { enabled: true },
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate(MEMORY_GOVERNANCE_GATE),
  unavailableReason: 'memory_disabled',
  guidance: ({ present, unavailableReason }) =>
    present ? MEMORY_ASK_GUIDANCE : unavailableReason && MEMORY_ASK_DISABLED_GUIDANCE,
  legacy: {
    reasons: {
      hint: 'memory tools were recommended by a previous run',
      fast: 'memory keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
