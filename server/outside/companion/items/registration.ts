import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { WantedItem } from './itemSource.ts'

export interface PresenceView {
  state: 'present' | 'unsure' | 'away'
  /** When it became unsure, in milliseconds. */
  unsureSince: number | null
}

interface Moment {
  presence(): PresenceView
  graceMs: number
  nowMs: number
}

/** Whether something becomes an item of its owner. Once it is one, it stays one wherever they are. */
export function shouldRegister(
  kind: ItemKind,
  fact: Pick<WantedItem, 'phase' | 'outcome' | 'owed'>,
  { presence, graceMs, nowMs }: Moment,
): boolean {
  switch (kind) {
    case 'work':
    case 'answer':
      return true
    case 'routine':
      return (
        fact.phase === 'waiting' ||
        (fact.outcome !== null && ['done', 'done_review', 'failed'].includes(fact.outcome))
      )
    case 'turn': {
      if (fact.owed) return true
      if (fact.phase !== 'doing') return false
      const { state, unsureSince } = presence()
      return (
        state === 'away' || (state === 'unsure' && unsureSince !== null && nowMs - unsureSince >= graceMs)
      )
    }
    case 'decision':
      return fact.phase === 'waiting' && presence().state !== 'present'
  }
}
