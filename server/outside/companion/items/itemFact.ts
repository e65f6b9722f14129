import {
  ATTENTIONS,
  type Attention,
  type ItemKind,
  type ItemOutcome,
  type ItemPhase,
  OUTCOMES,
  PHASES,
  WAITING_FOR,
  type WaitingFor,
} from '../../../../contracts/body/item.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { listOf, parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { AttentionRow, ItemRow } from '../store/index.ts'

/** Whoever reports an item; what can't be read has no name. */
export interface Speaker {
  workspaceId: string | null
  workspace: string | null
  employee: string | null
}

/** A notice that is owed to the owner once: on whichever device serves best, or where they have asked. */
export interface Owed {
  kind: NonNullable<AttentionRow['owed_kind']>
  target: { type: 'primary' } | { type: 'origin'; inboundId: string }
}

/** What a source knows of one thing that concerns its owner. */
export interface ItemFact {
  /** Names it within its kind. */
  key: string
  ownerUserId: string
  /** `conversationIds` are those whose opening on the page counts as seeing the item. */
  sourceRef: Record<string, unknown>
  title: string
  speaker: Speaker
  phase: ItemPhase
  /** Of a closed item, and of no other. */
  outcome: ItemOutcome | null
  waitingFor: WaitingFor | null
  attention: Attention
  /** Has to reach its owner. */
  must: boolean
  gist: string | null
  brief: string[]
  decideBy: { at: string; ifNot: string } | null
  page: { mode: 'native' | 'web' | 'none' }
  brakes: string[]
  openedAt: string
  closedAt: string | null
  owed?: Owed
  /** From 2 on: there is more to see, although nothing else has changed. */
  edition?: number
}

const TITLE_MAX = 200
const OWED_KINDS: readonly unknown[] = ['promised', 'upgraded', 'asked', 'delegated', 'requested']
const INBOUND_ID = /^in_[0-9a-f]{4,64}$/
const PAGE_MODES = ['native', 'web', 'none'] as const

/** The fact in its one form, in which its fingerprints are taken; null for one that contradicts itself. */
export function normalizeFact(fact: ItemFact): ItemFact | null {
  const { phase, outcome = null, waitingFor = null, attention, decideBy, edition } = fact
  const isListed = (list: readonly unknown[], value: unknown) => list.includes(value)
  const isValid =
    Boolean(stringOf(fact.key) && fact.ownerUserId) &&
    isListed(PHASES, phase) &&
    isListed(ATTENTIONS, attention) &&
    (outcome === null || isListed(OUTCOMES, outcome)) &&
    (waitingFor === null || isListed(WAITING_FOR, waitingFor)) &&
    (phase === 'closed') === (outcome !== null) &&
    Boolean(stringOf(fact.openedAt))
  if (!isValid) return null
  const owed = normalizeOwed(fact.owed)
  return {
    key: fact.key,
    ownerUserId: String(fact.ownerUserId),
    sourceRef: recordOf(fact.sourceRef),
    title: firstCharacters(stringOf(fact.title), TITLE_MAX),
    speaker: speakerOf(fact.speaker),
    phase,
    outcome,
    waitingFor: phase === 'waiting' ? waitingFor : null,
    attention,
    must: fact.must === true,
    gist: fact.gist || null,
    brief: listOf(fact.brief).map(String),
    decideBy: decideBy ? { at: String(decideBy.at), ifNot: stringOf(decideBy.ifNot) } : null,
    page: { mode: PAGE_MODES.find((mode) => mode === fact.page?.mode) ?? 'none' },
    brakes: listOf(fact.brakes).map(String),
    openedAt: fact.openedAt,
    closedAt: phase === 'closed' ? fact.closedAt || fact.openedAt : null,
    ...(owed && { owed }),
    ...(isEdition(edition) && { edition }),
  }
}

const isEdition = (edition: unknown): edition is number => Number.isInteger(edition) && Number(edition) >= 2

/** Nothing of it may name a device: who gets the notice is decided when it is due. */
export function normalizeOwed(given: unknown): Owed | null {
  const { kind, target } = recordOf(given)
  if (!OWED_KINDS.includes(kind)) return null
  const { type, inboundId } = recordOf(target)
  if (type === 'primary') return { kind: kind as Owed['kind'], target: { type } }
  if (type !== 'origin' || !INBOUND_ID.test(stringOf(inboundId))) return null
  return { kind: kind as Owed['kind'], target: { type, inboundId: stringOf(inboundId) } }
}

function speakerOf(given: unknown): Speaker {
  const { workspaceId, workspace, employee } = recordOf(given)
  return {
    workspaceId: stringOf(workspaceId) || null,
    workspace: stringOf(workspace) || null,
    employee: stringOf(employee) || null,
  }
}

/** As long as it is the same, nothing is written. */
export const sourceVersionOf = (fact: ItemFact): string => contentHash(fact)

/** A new one makes a new revision, of which the owner may have to hear. What is owed to them isn't part of it. */
export function meaningOf({ phase, outcome, waitingFor, attention, edition }: ItemFact): string {
  return contentHash({ phase, outcome, waitingFor, attention, ...(edition && { edition }) })
}

export const itemIdOf = (kind: ItemKind, key: string): string => `${kind}:${key}`

type StoredItem = Omit<ItemRow, 'source_version' | 'seq' | 'updated_at'>

/** How the mirror keeps a fact. */
export function factToRow(kind: ItemKind, fact: ItemFact): StoredItem {
  const { decideBy } = fact
  return {
    item_id: itemIdOf(kind, fact.key),
    kind,
    owner_user_id: fact.ownerUserId,
    source_ref: JSON.stringify(fact.sourceRef),
    title: fact.title,
    speaker: JSON.stringify(fact.speaker),
    phase: fact.phase,
    outcome: fact.outcome,
    waiting_for: fact.waitingFor,
    attention: fact.attention,
    must: fact.must ? 1 : 0,
    gist: fact.gist,
    brief: JSON.stringify(fact.brief),
    decide_by: decideBy && JSON.stringify(decideBy),
    page: JSON.stringify(fact.page),
    brakes: JSON.stringify(fact.brakes),
    opened_at: fact.openedAt,
    closed_at: fact.closedAt,
  }
}

const jsonIn = (text: string | null) => parseJson(text ?? '')

/** The fact as the mirror has it; without what is owed, which stands with the item's attention. */
export function rowToFact(row: StoredItem): ItemFact {
  const decideBy = recordOf(jsonIn(row.decide_by))
  const page = recordOf(jsonIn(row.page))
  return {
    key: row.item_id.slice(row.kind.length + 1),
    ownerUserId: row.owner_user_id,
    sourceRef: recordOf(jsonIn(row.source_ref)),
    title: row.title ?? '',
    speaker: speakerOf(jsonIn(row.speaker)),
    phase: row.phase as ItemPhase,
    outcome: row.outcome as ItemOutcome | null,
    waitingFor: row.waiting_for as WaitingFor | null,
    attention: row.attention as Attention,
    must: row.must === 1,
    gist: row.gist,
    brief: listOf(jsonIn(row.brief)).map(String),
    decideBy: decideBy.at ? { at: stringOf(decideBy.at), ifNot: stringOf(decideBy.ifNot) } : null,
    page: { mode: PAGE_MODES.find((mode) => mode === page.mode) ?? 'none' },
    brakes: listOf(jsonIn(row.brakes)).map(String),
    openedAt: row.opened_at,
    closedAt: row.closed_at,
  }
}
