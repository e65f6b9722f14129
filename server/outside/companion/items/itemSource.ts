import type { ItemKind } from '../../../../contracts/body/item.ts'
import type { PaperBlock } from '../../../../contracts/body/paper.ts'
import type { ItemFact } from './itemFact.ts'
import type { FileCandidate } from './outputFiles.ts'

export type WantedItem = Pick<ItemFact, 'key' | 'ownerUserId' | 'phase' | 'outcome' | 'owed'>

/** What the sources of one round have read already, so that it is read once for all of them. */
export interface ReadContext {
  /** Whether anybody would hear of it. What isn't wanted is not worth a look at its names. */
  isWanted(kind: ItemKind, item: WantedItem): boolean
  /** Everybody who asks for a key gets what the first has loaded; null when that has failed. */
  memo<Value>(key: string, load: () => Promise<Value>): Promise<Value | null>
  /** Whether the mirror has it closed for so long that nothing changes any more. Only full rounds ask. */
  isSettled(kind: ItemKind, key: string): boolean
}

/** The text of an item's page, as far as its source knows it. */
export interface PaperText {
  blocks: PaperBlock[]
  title?: string | null
  gist?: string | null
  followUps?: { id: string; question: string; blocks: PaperBlock[]; done: boolean }[]
}

export interface ListQuery {
  /** Null for those of everybody. */
  ownerUserId: string | null
  sinceIso: string
  /** Also what is open and hasn't changed: now and then somebody compares all of it. */
  isFull: boolean
  ctx: ReadContext
}

/** Nobody is to hear of anything now; what came of it before stays as it is. */
export class BelongsToNobody extends Error {
  constructor() {
    super('The installation belongs to nobody now')
  }
}

/** Reads the things of one kind where they are kept, and changes nothing there. */
export interface ItemSource {
  kind: ItemKind
  /** Those that have changed. Fails when they can't be read: then none of them is gone. */
  list(query: ListQuery): AsyncIterable<ItemFact>
  /** Null for one that is gone. Fails when that can't be known now. */
  read(key: string, ctx: ReadContext): Promise<ItemFact | null>
  /** What a closed one has brought; null while that isn't settled, and is to be asked again. */
  files?(key: string, ctx: ReadContext): Promise<FileCandidate[] | null>
  /** Null when there is nothing to read. */
  paper?(key: string, ctx: ReadContext): Promise<PaperText | null>
}

export function createReadContext(asked: Partial<Omit<ReadContext, 'memo'>> = {}): ReadContext {
  const known = new Map<string, Promise<unknown>>()
  return {
    isWanted: () => true,
    isSettled: () => false,
    ...asked,
    memo<Value>(key: string, load: () => Promise<Value>) {
      const value = known.get(key) ?? load().catch(() => null)
      known.set(key, value)
      return value as Promise<Value | null>
    },
  }
}
