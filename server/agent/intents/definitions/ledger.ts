import { LEDGER_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import type { SkillCapability } from '../runRequest.ts'

const LEDGER_GUIDANCE = Object.freeze([
  '台账的说法:台账里的一条,就是一条已确认的记录。向用户说清谁在什么时候确认了什么,不说工具里的字段名、类型名和编号。',
  '提到某一条时原样粘贴工具返回的 cite,每一条都要带;不要只写编号或名字,不要放进反引号或代码块,也不要自己拼链接。',
])

/** Skills that work with the ledger of confirmed facts. */
export const ledgerIntent = defineIntent({
  key: 'ledger',
  exposure: {
    mcpServer: 'ledger',
    toolPack: 'ledger',
    tools: toolsOf({ toolPack: 'ledger' }),
    excludeActors: ['mivo'],
  },
  sources: {
    snapshot(snapshot) {
      const skills = (snapshot?.capabilities?.skills ?? []).filter((skill) => skill.requiresLedger === true)
      if (skills.length === 0) return null
      return {
        matchedBy: 'skill_ledger_requirement',
        reason: 'an active skill declares requires.ledger',
        evidence: { skillNames: skills.map(({ name }) => name), factTypes: factTypesOf(skills) },
      }
    },
  },
  guidance: whenPresent(LEDGER_GUIDANCE),
  legacy: {
    view: 'snapshot',
    missEvidence: () => ({ skillNames: [], factTypes: [] }),
    projection: { field: 'view' },
  },
})

/**
 * A fact type is registered by its first write and stays so. Of two skills that declare the same one, the first by
 * name therefore always wins, in whatever order the skills were found.
 */
function factTypesOf(skills: readonly SkillCapability[]): object[] {
  const byType = new Map<string, object>()
  for (const { name, ledgerFactTypes } of skills.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    for (const factType of ledgerFactTypes ?? []) {
      if (!byType.has(factType.type)) byType.set(factType.type, { ...factType, declaredBy: name })
    }
  }
  return [...byType.values()]
}

const LEDGER_ASK_UNAVAILABLE_REASON = 'no_confirmed_records'

const LEDGER_ASK_PATTERN =
  /台账|算数吗|算不算数|确认过(?:没|了?吗)|谁确认的|盖过章|有(?:没有)?(?:确认|签字)记录/

export const LEDGER_ASK_GUIDANCE = Object.freeze([
  '用户问台账 / 有没有确认记录:用 query_ledger 查,按 subjectKey 精确查是否已确认过;回答说清谁在什么时候确认的,原样粘贴 cite。',
  '用户随口一问时只读不写:记入台账只在技能规定的核验流程里发生,不要因为用户一句话就承诺替他记入。',
])

/** Questions to the ledger. Only skills write to it, so asking brings no tool that does. */
export const ledgerAskIntent = defineIntent({
  key: 'ledger-ask',
  exposure: {
    mcpServer: 'ledger',
    toolPack: 'ledger',
    tools: () => ['mcp__ledger__query_ledger'],
    excludeActors: ['mivo'],
  },
  sources: { fast: [LEDGER_ASK_PATTERN] },
  ratchet: { enabled: true },
  availability: (readGate) => readGate(LEDGER_PRESENT_GATE),
  unavailableReason: LEDGER_ASK_UNAVAILABLE_REASON,
  guidance: whenPresent(LEDGER_ASK_GUIDANCE),
  legacy: {
    reasons: {
      hint: 'ledger read tool was recommended by a previous run',
      fast: 'ledger keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
