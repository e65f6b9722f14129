import { isJsonObject } from '../../../base/jsonValues.ts'
import { loadYaml } from './yaml.ts'

/** Keys with values, as the author of a file wrote them. */
export type Mapping = Readonly<Record<string, unknown>>

export function isMapping(value: unknown): value is Mapping {
  return isJsonObject(value)
}

/** The keys below a key; none when something else stands there. */
export function mappingOf(value: unknown): Mapping {
  return isMapping(value) ? value : {}
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The same, trimmed, also for a text that YAML takes for a number, such as a version without quotes. */
export function scalarText(value: unknown): string {
  return (Number.isFinite(value) ? String(value) : textOf(value)).trim()
}

/** Nothing at all is an empty mapping; a list or a single value is none. Fails when the text is no YAML. */
export function parseYamlMapping(source: string): Mapping | null {
  const value: unknown = loadYaml().parse(source, { logLevel: 'error' }) ?? {}
  // An alias inside its own anchor makes a ring, on which whoever serialises the mapping later would fail.
  JSON.stringify(value)
  return isMapping(value) ? value : null
}
