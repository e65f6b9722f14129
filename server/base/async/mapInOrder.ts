/** Like `Promise.all` over a map, but with only so many items in hand at a time. */
export async function mapInOrder<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = new Array(items.length)
  let next = 0
  const worker = async () => {
    while (next < items.length) {
      const index = next++
      try {
        results[index] = await work(items[index]!)
      } catch (error) {
        // Nobody wants the rest any more.
        next = items.length
        throw error
      }
    }
  }
  const workers = Array.from({ length: Math.min(atOnce, items.length) }, worker)
  // After a failure, too, nothing goes on behind the caller's back.
  await Promise.allSettled(workers)
  await Promise.all(workers)
  return results
}
