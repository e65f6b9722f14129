import { textOf } from '../../base/jsonValues.ts'

export { isJsonObject } from '../../base/jsonValues.ts'

/**
 * What is configured about one workspace. Other subsystems and newer releases keep fields of their own
 * here, and people edit the file by hand: a field is read with `textOf` and its like, and never dropped.
 */
export type ProjectEntry = Record<string, unknown>

/** Entries by workspace key, in the order in which they were added. */
export type ProjectConfig = Record<string, ProjectEntry>

/** A text exactly as it is stored, a path for instance. */
export function stringOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** Trimmed texts, without blanks and repetitions. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.map(textOf))].filter(Boolean) : []
}

/** Whether somebody, or a creating flow, has made this folder a workspace. */
export function isConfigured(entry: ProjectEntry): boolean {
  return Boolean(entry.displayName || entry.description || entry.manuallyAdded || entry.autoCreated)
}
