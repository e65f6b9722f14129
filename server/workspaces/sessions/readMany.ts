import { setImmediate as nextTurn } from 'node:timers/promises'
import { mapInOrder } from '../../base/async/mapInOrder.ts'

/** For so long the answers are awaited on the spot, before others have their turn. */
const PATIENCE_MS = 10
/** Fewer within that time come from the disk. */
const FROM_MEMORY = 100
/** So many are left to other threads then, until the next look at how quick it is. */
const FROM_DISK = 1000
const FILES_AT_ONCE = 16

/**
 * Asks the system about many files. While it knows the answers, handing a question to another thread takes longer than
 * the answer; when it has to ask the disk, nobody else may wait for it.
 */
export async function readMany<Item, Result>(
  items: readonly Item[],
  read: (item: Item, options: { onTheSpot: boolean }) => Result | Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  while (results.length < items.length) {
    const before = results.length
    const deadline = performance.now() + PATIENCE_MS
    while (results.length < items.length && performance.now() < deadline) {
      const result = read(items[results.length]!, { onTheSpot: true })
      results.push(result instanceof Promise ? await result : result)
    }
    if (results.length === items.length) break
    const isFromDisk = results.length - before < FROM_MEMORY
    const next = isFromDisk ? items.slice(results.length, results.length + FROM_DISK) : []
    results.push(...(await mapInOrder(next, FILES_AT_ONCE, async (item) => read(item, { onTheSpot: false }))))
    await nextTurn()
  }
  return results
}
