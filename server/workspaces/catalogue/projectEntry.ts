/**
 * What is configured about one workspace. Other subsystems and newer releases keep fields of their own
 * here, and people edit the file by hand: a field is read with `textOf` and its like, and never dropped.
 */
export type ProjectEntry = Record<string, unknown>

/** Entries by workspace key, in the order in which they were added. */
export type ProjectConfig = Record<string, ProjectEntry>

export function isJsonObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** A text exactly as it is stored, a path for instance. */
export function stringOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The trimmed text, or the empty text for anything else. */
export function textOf(value: unknown): string {
  return stringOf(value).trim()
}

/** Trimmed texts, without blanks and repetitions. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.map(textOf))].filter(Boolean) : []
}

/** Whether somebody, or a creating flow, has made this folder a workspace. */
export function isConfigured(entry: ProjectEntry): boolean {
  return Boolean(entry.displayName || entry.description || entry.manuallyAdded || entry.autoCreated)
}
