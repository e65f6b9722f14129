import { recordOf } from '../../../base/data/jsonValues.ts'
import { type Mapping, scalarText } from '../frontmatter/yaml.ts'

/** The enterprise connectors on which the skill's instructions rely, by their keys. Only a hint, never a permission. */
export function readSkillConnectorRequirements(frontmatter: Mapping): string[] {
  const { connectors } = recordOf(frontmatter.requires)
  const declared: unknown[] = Array.isArray(connectors) ? connectors : [connectors]
  return [...new Set(declared.map(scalarText))].filter((key) => key !== '')
}

/** Which skills rely on each connector, in the order in which they name them. */
export function groupByConnector(
  skills: readonly { name: string; frontmatter: Mapping }[],
): Map<string, string[]> {
  const dependents = new Map<string, string[]>()
  for (const { name, frontmatter } of skills) {
    for (const key of readSkillConnectorRequirements(frontmatter)) {
      const names = dependents.get(key) ?? []
      if (!names.includes(name)) dependents.set(key, [...names, name])
    }
  }
  return dependents
}
