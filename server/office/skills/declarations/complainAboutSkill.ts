/*
 * Runs the checks of effort, delivery, progress and sub-agents on one skill and joins their
 * complaints in that order. No check depends on the result of another, so an author sees all
 * faults at once, and an empty list means that none was found.
 */
import { validateProgressContract } from '../../../agent/progress/skills/progressContract.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { validateSkillAgentDefinitions } from '../agents/agentDefinitions.ts'
import type { Mapping } from '../frontmatter/yaml.ts'
import type { DeliveryRules } from './deliveryShape.ts'
import { validateSkillDelivery } from './skillDelivery.ts'
import { validateSkillEffort } from './skillEffort.ts'

/** Everything that is wrong with what a skill declares; one that installs has no such faults. */
export function complainAboutSkill(rules: DeliveryRules, folder: string, frontmatter: Mapping): string[] {
  const declared = recordOf(frontmatter.metadata)
  return [
    validateSkillEffort(frontmatter),
    validateSkillDelivery(rules, frontmatter),
    validateProgressContract(declared.progress),
    validateSkillAgentDefinitions(folder),
  ].flatMap(({ errors }) => errors)
}
