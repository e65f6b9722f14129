/*
 * Active skills can declare that their work has to produce certain artifacts, and such a
 * declaration is enough to bring the artifact tools, whatever the message says. The snapshot
 * source passes the skills to `summarizeSkillArtifactContracts`, whose `matched` decides and whose
 * other fields become the evidence. A miss supplies the same three fields as empty lists, so
 * readers of the view find one shape either way.
 */
import { defineIntent, toolsOf } from '../defineIntent.ts'
import type { BasicView } from '../ladder/legacyView.ts'
import type { SkillArtifactContract, SkillCapability } from '../runRequest.ts'

export const SKILL_ARTIFACT_CONTRACT_INTENT_KEY = 'skill-artifact-contract'

export interface SkillContracts {
  contracts: SkillArtifactContract[]
  artifactTypes: string[]
  skillNames: string[]
}

export type SkillContractView = BasicView & SkillContracts

/** Skills that state which artifacts their work has to produce. */
export const skillArtifactContractIntent = defineIntent({
  key: SKILL_ARTIFACT_CONTRACT_INTENT_KEY,
  priority: 65,
  exposure: {
    mcpServer: 'artifact',
    toolPack: 'artifact',
    tools: toolsOf({ toolPack: 'artifact' }),
    // Lets the artifact intent tell where the tools come from.
    alsoEnables: ['artifact'],
  },
  sources: {
    snapshot(snapshot) {
      // `matched` is split off so that the evidence holds just the fields of `SkillContracts`.
      // Without a snapshot the list is empty, which ends as a miss.
      const { matched, ...evidence } = summarizeSkillArtifactContracts(snapshot?.capabilities?.skills ?? [])
      if (!matched) return null
      return {
        matchedBy: 'skill_artifact_contract',
        reason: 'active skill declares structured artifact contract',
        evidence,
      }
    },
  },
  legacy: {
    view: 'snapshot',
    missEvidence: () => ({ contracts: [], artifactTypes: [], skillNames: [] }),
    projection: { reasonPrefix: 'artifact' },
  },
})

export function summarizeSkillArtifactContracts(
  skills: readonly SkillCapability[],
): SkillContracts & { matched: boolean } {
  // A contract counts only if `enabled` is exactly true; a missing contract or another truthy
  // value is dropped by the empty array.
  const contracts = skills.flatMap(({ artifactContract }) =>
    artifactContract?.enabled === true ? [artifactContract] : [],
  )
  // Types and names are deduplicated in order of first appearance, the contracts are not: two
  // contracts with types [a, b] and [b] give two contracts but [a, b]. An empty skill name is left
  // out.
  return {
    matched: contracts.length > 0,
    contracts,
    artifactTypes: [...new Set(contracts.flatMap(({ artifactTypes }) => artifactTypes ?? []))],
    skillNames: [...new Set(contracts.flatMap(({ skillName }) => skillName || []))],
  }
}
