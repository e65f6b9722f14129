/**
 * As many of the newest texts as fit, in their order. The first that doesn't fit ends it: a gap in the
 * middle would make the rest misleading.
 */
export function keepNewest<Item extends { text: string }>(
  items: readonly Item[],
  budget: number,
  separator: string,
): Item[] {
  let left = budget
  let first = items.length
  while (first > 0) {
    const needed = items[first - 1]!.text.length + separator.length
    if (needed > left) break
    left -= needed
    first--
  }
  return items.slice(first)
}
