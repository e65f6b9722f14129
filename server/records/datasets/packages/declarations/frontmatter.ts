import { isJsonObject } from '../../../../base/jsonValues.ts'

/** The head of a skill's `SKILL.md`, as its author wrote it. */
export type Frontmatter = Readonly<Record<string, unknown>>

export function isMapping(value: unknown): value is Record<string, unknown> {
  return isJsonObject(value)
}

/** What stands under a key of the skill's metadata, which goes before the same key on top. */
export function readStatement(frontmatter: Frontmatter, key: 'datasets' | 'ledger'): unknown {
  const { metadata } = frontmatter
  return (isMapping(metadata) ? metadata[key] : null) ?? frontmatter[key]
}

/** A single value as its trimmed text: YAML reads an unquoted `1.2` as a number. Empty for anything else. */
export function readText(value: unknown): string {
  return value === null || value === undefined || typeof value === 'object' ? '' : String(value).trim()
}

/** The one order of names in which it is decided whose declaration counts. */
export const byName = (a: string, b: string) => a.localeCompare(b)
