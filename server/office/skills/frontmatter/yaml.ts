import { createRequire } from 'node:module'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'

const require = createRequire(import.meta.url)

/** The YAML library: seventy modules that a start can do without. `require` keeps its users synchronous. */
export const loadYaml = () => require('yaml') as typeof import('yaml')

/** Keys with values, as the author of a file wrote them. */
export type Mapping = Readonly<Record<string, unknown>>

/** A trimmed text, also one that YAML takes for a number, such as a version without quotes. */
export function scalarText(value: unknown): string {
  return Number.isFinite(value) ? String(value) : textOf(value)
}

/** Many times more than anybody writes; the library's time grows with the square, to minutes for a megabyte. */
const MOST_CHARACTERS = 64 * 1024

/** Nothing at all is an empty mapping; a list or a single value is none. Fails when the text is no YAML. */
export function parseYamlMapping(source: string, mostCharacters = MOST_CHARACTERS): Mapping | null {
  if (source.length > mostCharacters) throw new Error('The YAML is too long')
  const value: unknown = loadYaml().parse(source, { logLevel: 'error' }) ?? {}
  // An alias inside its own anchor makes a ring, on which whoever serialises the mapping later would fail.
  JSON.stringify(value)
  return isJsonObject(value) ? value : null
}
