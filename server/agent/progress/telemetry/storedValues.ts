/** What callers hand over goes into typed columns: what doesn't fit is stored as unknown, never as a guess. */

export function toText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value)
}

export function toNumber(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  const number = Number(value)
  return Number.isFinite(number) ? number : null
}

export function toWholeNumber(value: unknown): number | null {
  const number = toNumber(value)
  return number === null ? null : Math.round(number)
}

export function toJson(value: unknown): string | null {
  return value === null || value === undefined ? null : JSON.stringify(value)
}

/** A damaged column must not hide the row that it belongs to. */
export function parseJson(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : null
  } catch {
    return null
  }
}

/** How many rows are read: between 1 and the most, whatever was asked for. */
export function toLimit(value: unknown, { fallback, most }: { fallback: number; most: number }): number {
  return Math.min(most, Math.max(1, toWholeNumber(value) ?? fallback))
}
