import { mapInOrder } from '../../base/async/mapInOrder.ts'

const AT_ONCE = 8

/** Several at a time. After a failure nothing new is begun, and nothing still runs when it is raised. */
export async function eachOf<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  const failures: unknown[] = []
  await mapInOrder(items, AT_ONCE, async (item) => {
    if (failures.length > 0) return
    await work(item).catch((error) => failures.push(error))
  })
  if (failures.length > 0) throw failures[0]
}
