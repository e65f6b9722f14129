/** A field's value as a text to compare and to search; what holds more than one value as its JSON. */
export function valueText(value: unknown): string {
  if (value === null || value === undefined) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** The text without the blanks around it; null when nothing is left. */
export function valueTextOrNull(value: unknown): string | null {
  return valueText(value).trim() || null
}

/** A number, also when it comes as a text; null for anything else. */
export function toNumber(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  const number = Number(value)
  return Number.isNaN(number) ? null : number
}

/** How many rows were asked for, within 1 and the most; the usual number when it wasn't said as a number. */
export function clampLimit(
  asked: unknown,
  { usual, most, zeroIsUsual = false }: { usual: number; most: number; zeroIsUsual?: boolean },
): number {
  const limit = toNumber(asked)
  if (limit === null || (zeroIsUsual && limit === 0)) return usual
  return Math.min(Math.max(Math.trunc(limit), 1), most)
}
