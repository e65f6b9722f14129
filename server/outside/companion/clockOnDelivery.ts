import { parseJson } from '../../base/data/jsonValues.ts'
import { createReadContext, type ItemSource } from './items/itemSource.ts'
import type { ItemClock } from './now/decisionClock.ts'
import type { KnownItem } from './telling/itemsToTell.ts'

/**
 * The time for a decision begins when its owner hears of it. The notice tells the time that runs from then on; where it
 * doesn't arrive, the clock stands still again.
 */
export function createClockOnDelivery(clock: ItemClock, decisions: Pick<ItemSource, 'read'>) {
  return async ({ item_id: itemId, kind, phase, source_ref }: KnownItem) => {
    if (kind !== 'decision' || phase !== 'waiting') return null
    const sourceRef = parseJson(source_ref)
    const started = clock.start(sourceRef)
    if (!started.ok) return null
    const fact = await decisions.read(itemId.slice(kind.length + 1), createReadContext()).catch(() => null)
    const undo = () => void (started.changed && clock.revert(sourceRef))
    return { decideBy: fact?.decideBy ?? null, undo }
  }
}
