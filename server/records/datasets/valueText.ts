/** A field's value as a text to compare and to search; what holds more than one value as its JSON. */
export function textOf(value: unknown): string {
  if (value === null || value === undefined) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** The text without the blanks around it; null when nothing is left. */
export function textOrNull(value: unknown): string | null {
  return textOf(value).trim() || null
}
