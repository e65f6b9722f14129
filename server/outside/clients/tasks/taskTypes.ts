/** What a program may ask for; nothing more is known than its words. */
export const BUILTIN_TASK_TYPES: readonly string[] = ['task']

/** Null for a type that doesn't exist. */
export function normalizeTaskType(type: unknown): string | null {
  if (type === undefined || type === null || type === '') return BUILTIN_TASK_TYPES[0]!
  return BUILTIN_TASK_TYPES.find((known) => known === type) ?? null
}
