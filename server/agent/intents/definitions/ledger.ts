import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import type { SkillCapability } from '../runRequest.ts'

export const LEDGER_GUIDANCE = Object.freeze([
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
