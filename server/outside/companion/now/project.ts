import type { BodyItem, ItemKind } from '../../../../contracts/body/item.ts'
import type { EffectiveDeclaration } from '../bodies/kinds.ts'
import type { ItemFact } from '../items/itemFact.ts'
import type { AttentionRow } from '../store/index.ts'
import type { PromiseReading } from './promises.ts'

export interface ProjectedItem extends ItemFact {
  itemId: string
  kind: ItemKind
  revision: number
  seq: number
}

export interface ProjectedAttention {
  seenRevision: AttentionRow['seen_revision']
  seenAt: AttentionRow['seen_at']
  /** The device. */
  seenOn: AttentionRow['seen_on']
  ozaLine: string | null
}

type Line = Pick<
  BodyItem,
  | 'itemId'
  | 'kind'
  | 'revision'
  | 'seq'
  | 'title'
  | 'phase'
  | 'outcome'
  | 'waitingFor'
  | 'attention'
  | 'gist'
  | 'ozaLine'
>

const STATES = { doing: 'working', waiting: 'needs_you', closed: 'handled' } as const

type Place = Partial<Pick<EffectiveDeclaration, 'density' | 'venue'>>

/** What one device may receive of an item: on a device that others see, only that there is something. */
export function project(
  item: ProjectedItem,
  attention: ProjectedAttention,
  promise: PromiseReading | null,
  { density = 'card', venue = 'private' }: Place = {},
): { state: (typeof STATES)[keyof typeof STATES] } | Line | BodyItem {
  if (venue === 'public' || density === 'state') return { state: STATES[item.phase] }
  return density === 'line' ? lineOfItem(item, attention, promise) : cardOfItem(item, attention, promise)
}

function lineOfItem(
  item: ProjectedItem,
  { ozaLine }: ProjectedAttention,
  promise: PromiseReading | null,
): Line {
  const { itemId, kind, revision, seq, title, phase, outcome, waitingFor, attention, gist } = item
  const lateLine = unseenLateLine(promise)
  return {
    itemId,
    kind,
    revision,
    seq,
    title,
    phase,
    outcome,
    // Devices know of no other wait. What its owner has paused goes on when they say so, and asks nobody to.
    waitingFor: phase === 'waiting' ? (waitingFor ?? 'decision') : null,
    gist,
    attention: lateLine ? 'needed' : attention,
    ozaLine: lateLine ?? ozaLine,
  }
}

/** For devices that show a whole card. */
export function cardOfItem(
  item: ProjectedItem,
  attention: ProjectedAttention,
  promise: PromiseReading | null,
): BodyItem {
  const { speaker, brief, decideBy, page, openedAt, closedAt } = item
  const { seenRevision, seenAt, seenOn } = attention
  const isSeen = seenRevision !== null && seenRevision >= item.revision
  const isBroken = unseenLateLine(promise) !== null && promise?.lateKind === 'broken'
  return {
    ...lineOfItem(item, attention, promise),
    speaker: { workspace: speaker.workspace, employee: speaker.employee },
    must: item.must || isBroken,
    brief: brief.slice(0, 3),
    promise: promise?.view ?? null,
    decideBy,
    page,
    brakes: item.brakes as BodyItem['brakes'],
    seen: isSeen && seenAt && seenOn ? { at: seenAt, on: seenOn } : null,
    openedAt,
    closedAt,
  }
}

/** That something takes longer is worth a look, although the item itself hasn't changed. */
const unseenLateLine = (promise: PromiseReading | null) => (promise?.unseenLate ? promise.lateLine : null)
