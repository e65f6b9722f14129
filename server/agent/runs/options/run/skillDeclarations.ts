/*
 * Reads from a run's skills what they declare about their work: the deliveries they promise and
 * the stages they pass through. Deliveries come with the capability itself, whereas stages have to
 * be read from the SKILL.md in the skill's folder, which depends on the skill's scope. Both
 * results carry the skill's name beside each contract.
 */
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { type ProgressContract, validateProgressContract } from '../../../progress/skills/progressContract.ts'
import type { SkillCapability } from '../../../tools/capabilities/skills.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'
import type { SkillDeliveryContract } from '../../types.ts'
import type { PickedSkill } from '../prompt/pickedSkills.ts'

export interface SkillDeclarationsNeeds {
  skills: { parseSkillMd(folder: string): { frontmatter: Readonly<Record<string, unknown>> } | null }
}

/** What the run's skills promise to deliver. */
export function deliveryContractsOf(skills: readonly SkillCapability[]): SkillDeliveryContract[] {
  return skills.flatMap(({ name, deliveryContracts = [] }) =>
    deliveryContracts.map((declared) => {
      const contract = declared as SkillDeliveryContract['contract']
      // A delivery is required unless it says `required: false`; leaving the field out gives true.
      // The spread makes a copy, so the capability's own declaration stays as it was.
      return { skillName: name, contract: { ...contract, required: contract.required !== false } }
    }),
  )
}

/** The stages by which they work, for those that say so. */
export function progressContractsOf(
  { paths }: Pick<Environment, 'paths'>,
  needs: SkillDeclarationsNeeds,
  skills: readonly SkillCapability[],
  { workingDir, pickedSkills }: { workingDir: string; pickedSkills: readonly PickedSkill[] },
): { skillName: string; contract: ProgressContract }[] {
  return skills.flatMap(({ name, scope, missing }) => {
    if (missing) return []
    const picked = pickedSkills.find((skill) => skill.name === name)
    // An invocation skill that isn't among the picked ones falls through to the system folder,
    // like any scope other than 'workspace'.
    const folder =
      scope === 'invocation' && picked
        ? picked.baseDir
        : scope === 'workspace'
          ? join(workingDir, '.claude', 'skills', name)
          : join(paths.getSystemSkillsDir(), name)
    const declaration = fieldsOf(needs.skills.parseSkillMd(folder)?.frontmatter.metadata).progress
    const { contract } = validateProgressContract(declaration)
    return contract ? [{ skillName: name, contract }] : []
  })
}
