interface Timed {
  timestamp?: unknown
}

/**
 * Puts the entries of a conversation in the order of their times, in place; equal times keep their order, and
 * entries without a time come first.
 */
export function sortByTime<Entry extends Timed>(entries: Entry[]): Entry[] {
  return entries.sort(({ timestamp: a }, { timestamp: b }) => {
    // There may be tens of thousands, nearly always in order already: to compare texts takes a tenth of the time.
    if (isUsualTime(a) && isUsualTime(b)) return a > b ? 1 : a < b ? -1 : 0
    return timeOf(a) - timeOf(b)
  })
}

/** Whether it is written as `toISOString` does, so that earlier texts are earlier times. */
const isUsualTime = (timestamp: unknown): timestamp is string =>
  typeof timestamp === 'string' && timestamp.length === 24 && timestamp[10] === 'T' && timestamp[23] === 'Z'

const timeOf = (timestamp: unknown): number => new Date(timestamp as string | number).getTime() || 0
