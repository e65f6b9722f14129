/**
 * As a value of its own: texts with such digits are in nearly every file, and to look at each value takes ten times as
 * long. One that is found inside a text does no harm.
 */
const LONG_INTEGER = /(?:^|[:[,])\s*-?\d{16}/

/**
 * Parses JSON with records. An integer with more digits than JavaScript's numbers can hold, such as that of an identity
 * card, becomes a text: rounded, it would be somebody else's.
 */
export function parseRowsJson(text: string): unknown {
  return LONG_INTEGER.test(text) ? JSON.parse(text, keepDigits) : JSON.parse(text)
}

function keepDigits(_key: string, value: unknown, { source }: { source?: string } = {}): unknown {
  const isRounded = Number.isInteger(value) && !Number.isSafeInteger(value)
  return isRounded && source && /^-?\d+$/.test(source) ? source : value
}
