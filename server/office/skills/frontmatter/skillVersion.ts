import { type Mapping, mappingOf, scalarText } from './mapping.ts'

const VERSION = /^v?(\d+)(?:\.(\d+)(?:\.(\d+))?)?/

/**
 * What the skill says itself goes before what the organisation's cloud noted when it placed the skill. There is no
 * default version.
 */
export function resolveSkillVersion(
  frontmatter: Mapping | null,
  cloudManifest?: { version?: unknown } | null,
): string | null {
  const own = mappingOf(frontmatter)
  const stated = [own.version, mappingOf(own.metadata).version, cloudManifest?.version]
  return stated.map(scalarText).find((version) => version !== '') ?? null
}

/** -1 when the left one is older. Null when the two can't be compared; then nobody may speak of an update. */
export function compareSkillVersions(left: unknown, right: unknown): -1 | 0 | 1 | null {
  const a = numbersOf(left)
  const b = numbersOf(right)
  if (!a || !b) return null
  const differing = a.findIndex((number, index) => number !== b[index])
  if (differing === -1) return 0
  return a[differing]! < b[differing]! ? -1 : 1
}

/** Major, minor and patch; whatever follows them doesn't count. */
function numbersOf(version: unknown): number[] | null {
  const found = VERSION.exec(scalarText(version))
  return found ? found.slice(1).map((digits) => Number(digits ?? 0)) : null
}
